/*
 * Measures JSON on a list of 1000 device records: reading it into typed records, reading it into a
 * generic tree, and writing the records back. The three benchmarks start from the same kind of
 * text and report its bytes per second, which makes their rates comparable.
 */
#include <benchmark/benchmark.h>

#include "base/json.hpp"

namespace zelto {
namespace {

struct Device {
  Uuid id;
  std::uint32_t connection_id = 0;
  std::string name;
  std::optional<std::string> note;
};
// Ties each key to its member. A member added to Device takes part only once it has a field here.
constexpr auto json_record(json::Tag<Device>) {
  return json::record(json::field("id", &Device::id), json::field("connection_id", &Device::connection_id),
                      json::field("name", &Device::name), json::field("note", &Device::note));
}

SecretText device_list() {
  std::vector<Device> devices(1000);
  for (Device& device : devices) device = {Uuid::random(), 123'456'789, "A computer in the office", "first floor"};
  return json::write(devices);
}

void read_records(benchmark::State& state) {
  const SecretText text = device_list();
  for (auto _ : state) benchmark::DoNotOptimize(json::read<std::vector<Device>>(text));
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(read_records);

void read_tree(benchmark::State& state) {
  const SecretText text = device_list();
  for (auto _ : state) benchmark::DoNotOptimize(json::read<json::Value>(text));
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(read_tree);

void write_records(benchmark::State& state) {
  const SecretText text = device_list();
  // Reads the records from the text, so that what is written corresponds to the size reported.
  const auto devices = json::read<std::vector<Device>>(text);
  for (auto _ : state) benchmark::DoNotOptimize(json::write(devices));
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(write_records);

}  // namespace
}  // namespace zelto

BENCHMARK_MAIN();
