/*
 * Translates the records of a file transfer to and from bytes and decides which file names may
 * travel. A record is a fixed beginning, a kind, the id of the transfer and a body that depends on
 * the kind. Reading picks the body's reader from a table by the kind, then insists that nothing is
 * left over; writing first checks the record and then uses the position of the message in its
 * variant as the kind. Offers go through the same check of the name in both directions.
 */
#include "wire/file_record.hpp"

#include <algorithm>
#include <array>

#include "base/overloaded.hpp"
#include "base/text.hpp"

namespace zelto::wire {
namespace {

constexpr std::string_view magic = "ZFB1";
// The highest reason accepted on reading; 0 to 4 pass.
constexpr std::uint8_t last_decline_reason = 4;

// One function for each kind reads what follows the header. Whatever is left unread makes the record invalid.

std::optional<std::uint64_t> read_size(ByteReader& in) {
  const auto size = in.u64();
  return size && *size <= largest_transferred_file ? size : std::nullopt;
}

bool fits(std::uint64_t position, std::size_t size) {
  // Subtracts instead of adding position and size, since that sum could wrap for a position near
  // the top of 64 bits and then look small.
  return size >= 1 && size <= largest_file_chunk && position <= largest_transferred_file - size;
}

using Message = std::optional<file::Message>;

Message read_offer(ByteReader& in) {
  const auto size = read_size(in);
  const auto length = in.u16();
  if (!size || !length) return std::nullopt;
  const auto name = in.take(*length);
  // The length counts bytes, not characters. The text must be sound UTF-8 before the name is
  // looked at character by character.
  if (!name || !is_valid_utf8(as_text(*name)) || !file_name_is_transferable(as_text(*name))) return std::nullopt;
  return file::Offer{*size, as_text(*name)};
}

Message read_accept(ByteReader& in) {
  const auto offset = read_size(in);
  const auto prefix = in.array<32>();
  if (!offset || !prefix) return std::nullopt;
  return file::Accept{*offset, *prefix};
}

Message read_data(ByteReader& in) {
  const auto position = in.u64();
  // A data record carries no length of its own: whatever follows the position is the chunk. An
  // empty chunk is refused by fits.
  if (!position || !fits(*position, in.remaining())) return std::nullopt;
  return file::Data{*position, *in.take(in.remaining())};
}

// Serves the two kinds whose body is nothing but 32 bytes; the type alone tells them apart.
template <class Kind>
Message read_digest(ByteReader& in) {
  const auto digest = in.array<32>();
  if (!digest) return std::nullopt;
  return Kind{*digest};
}

Message read_ack(ByteReader& in) {
  const auto stored = read_size(in);
  if (!stored) return std::nullopt;
  return file::Ack{*stored};
}

Message read_decline(ByteReader& in) {
  const auto reason = in.u8();
  if (!reason || *reason > last_decline_reason) return std::nullopt;
  return file::Decline{*reason};
}

// Reads nothing, so a cancel with bytes behind its header fails the test for leftovers in
// decode_file_record.
Message read_cancel(ByteReader&) {
  return file::Cancel{};
}

// The place in this table is the kind on the wire and must match the order of the variant, because
// encode_file_record writes the variant's index. The assertion below compares only the counts, so
// two swapped entries would go unnoticed by it.
constexpr std::array readers = {read_offer, read_accept,  read_data,   read_digest<file::Digest>,
                                read_ack,   read_decline, read_cancel, read_digest<file::Confirm>};
static_assert(readers.size() == std::variant_size_v<file::Message>);

// Tested before anything is written, so a record with a nil transfer or a size past the limit
// yields no bytes at all.
bool may_be_sent(const FileRecord& record) {
  if (record.transfer.is_nil()) return false;
  return std::visit(Overloaded{
                        [](const file::Offer& offer) {
                          return offer.size <= largest_transferred_file && file_name_is_transferable(offer.name);
                        },
                        [](const file::Accept& accept) { return accept.offset <= largest_transferred_file; },
                        [](const file::Data& data) { return fits(data.position, data.chunk.size()); },
                        [](const file::Ack& ack) { return ack.stored <= largest_transferred_file; },
                        [](const auto&) { return true; },
                    },
                    record.message);
}

/// Names that one of the systems keeps for devices, with any ending.
bool names_a_device(std::string_view stem) {
  constexpr std::string_view devices[] = {"con", "prn", "aux", "nul"};
  constexpr std::string_view numbers[] = {"1", "2", "3", "4", "5", "6", "7", "8", "9", "\u00b9", "\u00b2", "\u00b3"};
  const std::string lower = to_ascii_lower(stem);
  if (std::ranges::find(devices, lower) != std::end(devices)) return true;
  // What follows the three letters must be exactly one of the numbers: "com1" is a device, while
  // "com" and "com10" are ordinary names. The prefix test also makes sure that there are three
  // characters to skip.
  return (lower.starts_with("com") || lower.starts_with("lpt")) &&
         std::ranges::find(numbers, std::string_view(lower).substr(3)) != std::end(numbers);
}

/// Those that turn the direction of a text, so that a name reads as another one.
bool changes_direction(char32_t character) {
  return character == 0x200e || character == 0x200f || (character >= 0x202a && character <= 0x202e) ||
         (character >= 0x2066 && character <= 0x2069);
}

}  // namespace

std::optional<FileRecord> decode_file_record(BytesView bytes) {
  if (bytes.size() > largest_file_record) return std::nullopt;
  ByteReader in(bytes);
  const auto beginning = in.take(magic.size());
  const auto kind = in.u8();
  const auto transfer = in.array<16>();
  // Testing the id is enough for all three reads: its 16 bytes can be there only if the shorter
  // reads before it found theirs. The kind must be below the table's size before it serves as an
  // index.
  if (!transfer || as_text(*beginning) != magic || *kind >= readers.size()) return std::nullopt;
  const Uuid id{*transfer};
  auto message = readers[*kind](in);
  // Bytes left over after the body refuse the whole record, so a longer body cannot pass for a
  // shorter one.
  if (id.is_nil() || !message || !in.at_end()) return std::nullopt;
  return FileRecord{id, *message};
}

std::optional<SecretBytes> encode_file_record(const FileRecord& record) {
  if (!may_be_sent(record)) return std::nullopt;
  SecretBytes bytes;
  bytes.reserve(largest_file_record);
  ByteWriter out(bytes);
  // The header takes 4 + 1 + 16 = 21 bytes, in the order in which decode_file_record reads it.
  out.text(magic).u8(static_cast<std::uint8_t>(record.message.index())).bytes(record.transfer.bytes);
  std::visit(Overloaded{
                 [&](const file::Offer& offer) {
                   // The cast loses nothing, since may_be_sent lets no name through that is longer
                   // than 240 bytes.
                   out.u64(offer.size).u16(static_cast<std::uint16_t>(offer.name.size())).text(offer.name);
                 },
                 [&](const file::Accept& accept) { out.u64(accept.offset).bytes(accept.prefix); },
                 [&](const file::Data& data) { out.u64(data.position).bytes(data.chunk); },
                 [&](const file::Digest& digest) { out.bytes(digest.content); },
                 [&](const file::Ack& ack) { out.u64(ack.stored); },
                 [&](const file::Decline& decline) { out.u8(decline.reason); },
                 [&](const file::Cancel&) {},
                 [&](const file::Confirm& confirm) { out.bytes(confirm.content); },
             },
             record.message);
  return bytes;
}

bool file_name_is_transferable(std::string_view name) {
  constexpr std::size_t longest = 240;
  // The limit is in bytes, so a name of accented letters reaches it with fewer characters.
  // Refusing a dot at the end also rules out "." and "..".
  if (name.empty() || name.size() > longest || name.back() == ' ' || name.back() == '.') return false;
  for (std::string_view rest = name; !rest.empty();) {
    const char32_t character = take_character(rest);
    if (is_control(character) || changes_direction(character)) return false;
    // Both slashes and the colon are refused on every system, so the name cannot hold a path
    // whichever side receives it.
    if (character == '/' || character == ':' || character == '\\') return false;
  }
  // Only the part before the first dot counts: "nul.tar.gz" is judged as "nul". Without a dot,
  // find gives npos and substr takes the whole name.
  return !names_a_device(name.substr(0, name.find('.')));
}

}  // namespace zelto::wire
