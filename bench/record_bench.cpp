#include <benchmark/benchmark.h>

#include <vector>

#include "wire/input_packet.hpp"
#include "wire/record_channel.hpp"
#include "wire/server_message.hpp"

namespace zelto::wire {
namespace {

const SecretArray<32> key(random_array<32>());

void set_rate(benchmark::State& state) {
  state.SetItemsProcessed(state.iterations());
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

void seal(benchmark::State& state) {
  RecordCipher cipher(RecordCipher::Use::seal, key, {});
  const Bytes plaintext(static_cast<std::size_t>(state.range(0)));
  Bytes record;
  for (auto _ : state) {
    cipher.seal(plaintext, record);
    benchmark::DoNotOptimize(record.data());
  }
  set_rate(state);
}
BENCHMARK(seal)->Arg(16)->Arg(1024)->Arg(4096);

/// Each record opens once, so a batch is sealed outside the measured time.
void open(benchmark::State& state) {
  RecordCipher sealing(RecordCipher::Use::seal, key, {});
  RecordCipher opening(RecordCipher::Use::open, key, {});
  const Bytes plaintext(static_cast<std::size_t>(state.range(0)));
  std::vector<Bytes> records(1024);
  SecretBytes opened;
  std::size_t next = records.size();
  for (auto _ : state) {
    if (next == records.size()) {
      state.PauseTiming();
      for (Bytes& record : records) sealing.seal(plaintext, record);
      next = 0;
      state.ResumeTiming();
    }
    opening.open(records[next++], opened);
    benchmark::DoNotOptimize(opened.data());
  }
  set_rate(state);
}
BENCHMARK(open)->Arg(16)->Arg(1024)->Arg(4096);

void pointer_packet(benchmark::State& state) {
  for (auto _ : state) {
    const auto packet = encode_input_packet(input::Pointer{0, 30'000, 40'000});
    benchmark::DoNotOptimize(decode_input_packet(*packet));
  }
}
BENCHMARK(pointer_packet);

void accepted_message(benchmark::State& state) {
  const DeviceTicket ticket{.signature = Bytes(64, 200)};
  const SecretText text = json::write(ServerMessage(server::Accepted{{}, {}, ticket, ticket}));
  for (auto _ : state) benchmark::DoNotOptimize(parse_server_message_text(text));
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(accepted_message);

}  // namespace
}  // namespace zelto::wire

BENCHMARK_MAIN();
