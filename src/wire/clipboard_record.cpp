/*
 * Parses and builds single records: four magic bytes, a kind byte, a 64-bit transaction number and
 * a body whose layout depends on the kind. Both directions choose their helpers by overload, where
 * the templates serve bodies without fields and the plain functions win for Begin and Chunk.
 * Parsing and encoding apply the same limits, so whatever one accepts, the other does too.
 */
#include "wire/clipboard_record.hpp"

#include <string_view>

namespace zelto::wire {
namespace {

constexpr std::string_view magic = "ZCB1";
constexpr std::size_t header_size = 13;

bool is_within_limits(const clipboard::Begin& begin) {
  return begin.size <= max_clipboard_size;
}
// The data size is checked before it is subtracted, so the subtraction can't wrap. Two bytes at
// offset 33,554,431 would end one past the limit and are refused, while one byte there just fits.
bool is_within_limits(const clipboard::Chunk& chunk) {
  return !chunk.data.empty() && chunk.data.size() <= max_clipboard_chunk &&
         chunk.offset <= max_clipboard_size - chunk.data.size();
}
template <class Body>
bool is_within_limits(const Body&) {
  return true;
}

bool read(ByteReader& in, clipboard::Begin& begin) {
  const auto size = in.u32();
  const auto digest = in.array<32>();
  if (!size || !digest) return false;
  begin = {*size, *digest};
  return true;
}
bool read(ByteReader& in, clipboard::Chunk& chunk) {
  const auto offset = in.u32();
  if (!offset) return false;
  chunk = {*offset, *in.take(in.remaining())};
  return true;
}
template <class Body>
bool read(ByteReader&, Body&) {
  return true;
}

void write(ByteWriter<SecretBytes>& out, const clipboard::Begin& begin) {
  out.u32(begin.size).bytes(begin.digest);
}
void write(ByteWriter<SecretBytes>& out, const clipboard::Chunk& chunk) {
  out.u32(chunk.offset).bytes(chunk.data);
}
template <class Body>
void write(ByteWriter<SecretBytes>&, const Body&) {}

// Turns the runtime kind into a variant index by trying 0, 1, 2 and so on; a number past the last
// alternative ends in false.
template <std::size_t kind = 0>
bool read_body(ByteReader& in, std::size_t wanted, decltype(ClipboardRecord::body)& body) {
  if constexpr (kind < std::variant_size_v<decltype(ClipboardRecord::body)>) {
    if (kind != wanted) return read_body<kind + 1>(in, wanted, body);
    auto& value = body.template emplace<kind>();
    return read(in, value) && in.at_end() && is_within_limits(value);
  }
  return false;
}

}  // namespace

std::optional<ClipboardRecord> clipboard_record_parse(BytesView bytes) {
  if (bytes.size() < header_size || !as_text(bytes).starts_with(magic)) return std::nullopt;
  ByteReader in(bytes.subspan(magic.size()));
  // The size check above guarantees the 9 bytes that this read and the next one dereference.
  const std::uint8_t kind = *in.u8();
  ClipboardRecord record{.transaction = *in.u64(), .body = {}};
  if (record.transaction == 0 || !read_body(in, kind, record.body)) return std::nullopt;
  return record;
}

std::optional<SecretBytes> clipboard_record_encode(const ClipboardRecord& record) {
  const bool fits = std::visit([](const auto& body) { return is_within_limits(body); }, record.body);
  if (record.transaction == 0 || !fits) return std::nullopt;
  SecretBytes bytes;
  const auto* chunk = std::get_if<clipboard::Chunk>(&record.body);
  // 36 is the body of a Begin, 4 bytes of size and 32 of digest; kinds without a body reserve more
  // than they fill.
  bytes.reserve(header_size + (chunk ? sizeof(chunk->offset) + chunk->data.size() : 36));
  ByteWriter out(bytes);
  out.text(magic).u8(static_cast<std::uint8_t>(record.body.index())).u64(record.transaction);
  std::visit([&](const auto& body) { write(out, body); }, record.body);
  return bytes;
}

}  // namespace zelto::wire
