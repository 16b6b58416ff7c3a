/*
 * Turns clipboard content into one flat run of bytes and back. A text travels as its bare bytes,
 * while pictures and files stand behind a zero byte and a kind byte. Encoding visits the variant
 * three times: encoded_size gives the exact length, can_cross applies the limits of that kind, and
 * write emits the bytes. Decoding branches on the first byte and reads files one after another
 * through a single ByteReader, so the order of reads must mirror the order of writes.
 */
#include "wire/clipboard_payload.hpp"

#include <algorithm>
#include <utility>

#include "base/text.hpp"
#include "wire/clipboard_record.hpp"
#include "wire/received_file_name.hpp"

namespace zelto::wire {
namespace {

// A text never begins with a zero byte; everything else does.
constexpr std::uint8_t no_text = 0;
constexpr std::uint8_t picture_kind = 1;
constexpr std::uint8_t files_kind = 2;

constexpr std::size_t min_picture_size = 9;
// The count travels in one byte, so a limit above 255 would lose bits in the cast in write.
constexpr std::size_t max_files = 64;

bool can_cross(const clipboard::File& file) {
  // The bound on the contents also keeps their 32-bit length in write exact.
  return file.contents.size() <= max_clipboard_size && is_valid_utf8(file.name) &&
         is_safe_received_file_name(file.name);
}

std::size_t encoded_size(const clipboard::Text& text) {
  return text.text.size();
}
std::size_t encoded_size(const clipboard::Picture& picture) {
  return 2 + picture.image.size();
}
std::size_t encoded_size(const clipboard::Files& files) {
  // Zero byte, kind and count make 3; each file adds a 2-byte name length and a 4-byte content
  // length. "a.txt" with 2 bytes and "b" with none give 3 + 13 + 7 = 23.
  std::size_t size = 3;
  for (const clipboard::File& file : files.files) size += 2 + file.name.size() + 4 + file.contents.size();
  return size;
}

bool can_cross(const clipboard::Text& text) {
  return !text_is_unsafe_for_clipboard(text.text);
}
bool can_cross(const clipboard::Picture& picture) {
  return picture.image.size() >= min_picture_size;
}
bool can_cross(const clipboard::Files& files) {
  return !files.files.empty() && files.files.size() <= max_files &&
         std::ranges::all_of(files.files, [](const clipboard::File& file) { return can_cross(file); });
}

void write(ByteWriter<SecretBytes>& out, const clipboard::Text& text) {
  out.text(text.text);
}
void write(ByteWriter<SecretBytes>& out, const clipboard::Picture& picture) {
  out.u8(no_text).u8(picture_kind).bytes(picture.image);
}
void write(ByteWriter<SecretBytes>& out, const clipboard::Files& files) {
  out.u8(no_text).u8(files_kind).u8(static_cast<std::uint8_t>(files.files.size()));
  for (const clipboard::File& file : files.files) {
    out.u16(static_cast<std::uint16_t>(file.name.size())).text(file.name);
    out.u32(static_cast<std::uint32_t>(file.contents.size())).bytes(file.contents);
  }
}

std::optional<clipboard::File> read_file(ByteReader& in) {
  const auto name_size = in.u16();
  const auto name = name_size ? in.take(*name_size) : std::nullopt;
  if (!name || !is_valid_utf8(as_text(*name)) || !is_safe_received_file_name(as_text(*name))) return std::nullopt;
  const auto size = in.u32();
  const auto contents = size ? in.take(*size) : std::nullopt;
  if (!contents) return std::nullopt;
  return clipboard::File{std::string(as_text(*name)), SecretBytes(contents->begin(), contents->end())};
}

std::optional<ClipboardPayload> read_files(ByteReader& in) {
  // A missing count reads as 0 and is refused below like a real 0.
  const std::size_t count = in.u8().value_or(0);
  if (count < 1 || count > max_files) return std::nullopt;
  clipboard::Files files;
  for (std::size_t i = 0; i < count; ++i) {
    auto file = read_file(in);
    const auto has_its_name = [&](const clipboard::File& earlier) {
      return equal_ignoring_ascii_case(earlier.name, file->name);
    };
    // The test for a missing file must come first, because has_its_name dereferences file.
    if (!file || std::ranges::any_of(files.files, has_its_name)) return std::nullopt;
    files.files.push_back(std::move(*file));
  }
  // Bytes behind the last file refuse the whole payload; dropping them would make a re-encoded
  // payload differ from its input.
  if (!in.at_end()) return std::nullopt;
  return files;
}

}  // namespace

bool text_is_unsafe_for_clipboard(std::string_view text) {
  return text.size() > max_clipboard_text || text.find('\0') != std::string_view::npos;
}

std::optional<SecretBytes> encode_clipboard_payload(const ClipboardPayload& payload) {
  const std::size_t size = std::visit([](const auto& content) { return encoded_size(content); }, payload);
  const bool sound = std::visit([](const auto& content) { return can_cross(content); }, payload);
  // The limit includes the framing, so a picture may hold at most 33,554,430 bytes. Size 0 can
  // only be an empty text, which decode_clipboard_payload refuses too.
  if (!sound || size == 0 || size > max_clipboard_size) return std::nullopt;
  SecretBytes bytes;
  bytes.reserve(size);
  ByteWriter out(bytes);
  std::visit([&](const auto& content) { write(out, content); }, payload);
  return bytes;
}

std::optional<SecretText> decode_clipboard_text(BytesView bytes) {
  const std::string_view text = as_text(bytes);
  if (text_is_unsafe_for_clipboard(text) || !is_valid_utf8(text)) return std::nullopt;
  return SecretText(text);
}

std::optional<ClipboardPayload> decode_clipboard_payload(BytesView bytes) {
  if (bytes.empty() || bytes.size() > max_clipboard_size) return std::nullopt;
  if (bytes[0] != no_text) {
    auto text = decode_clipboard_text(bytes);
    if (!text) return std::nullopt;
    return clipboard::Text{std::move(*text)};
  }
  ByteReader in(bytes.subspan(1));
  // A lone zero byte has no kind; it becomes 0 here, which no case matches.
  switch (in.u8().value_or(0)) {
    case picture_kind:
      if (in.remaining() < min_picture_size) return std::nullopt;
      return clipboard::Picture{SecretBytes(in.rest().begin(), in.rest().end())};
    case files_kind:
      return read_files(in);
    default:
      return std::nullopt;
  }
}

}  // namespace zelto::wire
