/*
 * Feeds arbitrary bytes to the JSON code and checks rules that must hold for any input. The input
 * is walked by `skip`, by `hold` and by reading a tree, and the verdicts are compared; then it is
 * decoded as three types and written back. An Error is a normal verdict on a bad text, while a
 * broken rule aborts, which the fuzzer reports as a crash.
 */
#include <cstdio>
#include <cstdlib>

#include "base/json.hpp"

namespace zelto {
namespace {

struct Leaf {
  std::optional<Uuid> id;
  std::vector<std::uint8_t> bytes;
  float level = 0;
};
constexpr auto json_record(json::Tag<Leaf>) {
  return json::strict_record(json::field("id", &Leaf::id), json::field("bytes", &Leaf::bytes, json::defaulted),
                             json::field("level", &Leaf::level, json::defaulted));
}

struct Branch {
  std::map<std::string, bool> flags;
  std::vector<Leaf> leaves;
  json::Value any;
};
constexpr auto json_record(json::Tag<Branch>) {
  return json::record(json::field("flags", &Branch::flags, json::defaulted), json::field("leaves", &Branch::leaves),
                      json::field("any", &Branch::any, json::defaulted));
}

using Message = std::variant<Leaf, Branch>;
constexpr auto json_tagged(json::Tag<Message>) {
  return json::tagged("kind", json::alternative<Leaf>("leaf"), json::alternative<Branch>("branch"));
}

void expect(bool holds, const char* rule) {
  if (holds) return;
  std::fprintf(stderr, "broken rule: %s\n", rule);
  std::abort();
}

template <class Walk>
bool passes(BytesView text, Walk walk) {
  try {
    json::Reader reader(text);
    walk(reader);
    // Without this, a text with something behind its first value would pass.
    reader.finish();
    return true;
  } catch (const json::Error&) {
    return false;
  }
}

template <class T>
void expect_stable(BytesView text) {
  const auto value = json::try_read<T>(text);
  if (!value) return;
  const SecretText written = json::write(*value);
  const auto again = json::try_read<T>(written.view());
  // Compares the two written texts, not the input, which may differ in white space or in the order
  // of keys.
  expect(again && json::write(*again) == written, "what was written reads back the same");
  expect(json::try_read<T>(json::write(*value, json::Layout::pretty).view()).has_value(), "both layouts are readable");
}

}  // namespace
}  // namespace zelto

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto;
  const BytesView text(data, size);
  const bool skipped = passes(text, [](json::Reader& reader) { reader.skip(); });
  const bool held = passes(text, [](json::Reader& reader) { reader.hold(); });
  const bool read = passes(text, [](json::Reader& reader) { json::read_value(reader); });
  expect(held == read, "a held value is checked like one that is read");
  // Holds in one direction only: `skip` leaves UTF-8, surrogate pairs, the range of numbers and
  // the depth unchecked, so it accepts texts that reading refuses.
  expect(skipped || !read, "what can be read can be skipped");
  expect_stable<json::Value>(text);
  expect_stable<Branch>(text);
  expect_stable<Message>(text);
  return 0;
}
