/*
 * Reads and writes STUN messages as byte strings. Message::parse checks the framing once, the
 * header length and the bounds of every attribute, and the other readers then walk the same bytes
 * without checking them again. MessageWriter does the reverse: its constructor lays down the
 * header, each attribute goes through bytes(), and integrity() and fingerprint() close the message
 * over what has been written so far, in that order.
 */
#include "rtc/stun/message.hpp"

#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace zelto::rtc::stun {
namespace {

constexpr std::uint32_t magic_cookie = 0x2112a442;
constexpr std::size_t attribute_header_size = 4;
constexpr std::size_t integrity_size = 20;
constexpr std::size_t fingerprint_size = 4;

// Rounds up to a multiple of four: 5 becomes 8, 8 stays 8. An attribute's size field holds the
// unpadded size, so each walk must pad it to reach the next attribute.
constexpr std::size_t padded(std::size_t size) {
  return (size + 3) & ~std::size_t{3};
}

std::uint16_t u16_at(BytesView bytes, std::size_t at) {
  return static_cast<std::uint16_t>(bytes[at] << 8 | bytes[at + 1]);
}

// The class is spread over two single bits within the method.
constexpr std::uint16_t encode_type(Method method, Class message_class) {
  // Channel bind (0x009) as an error (3): the method gives 0x009, the low class bit 0x010 and the
  // high one 0x100, together 0x0119.
  const auto m = static_cast<unsigned>(method);
  const auto c = static_cast<unsigned>(message_class);
  return static_cast<std::uint16_t>((m & 0x0f) | (m & 0x70) << 1 | (m & 0xf80) << 2 | (c & 1) << 4 | (c & 2) << 7);
}
// Closes the gaps that encode_type leaves at bits 4 and 8; the top two bits of the type are
// ignored.
constexpr Method method_of(unsigned type) {
  return static_cast<Method>((type & 0x0f) | (type & 0xe0) >> 1 | (type & 0x3e00) >> 2);
}
constexpr Class class_of(unsigned type) {
  return static_cast<Class>((type >> 4 & 1) | (type >> 7 & 2));
}

using Hmac = std::array<std::uint8_t, integrity_size>;

Hmac hmac_sha1(BytesView key, BytesView message) {
  Hmac result{};
  HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()), message.data(), message.size(), result.data(), nullptr);
  return result;
}

constexpr auto crc_table = [] {
  std::array<std::uint32_t, 256> table{};
  for (std::uint32_t i = 0; i < 256; ++i) {
    std::uint32_t value = i;
    for (int bit = 0; bit < 8; ++bit) value = value & 1 ? value >> 1 ^ 0xedb88320 : value >> 1;
    table[i] = value;
  }
  return table;
}();

std::uint32_t fingerprint_of(BytesView bytes) {
  std::uint32_t crc = 0xffffffff;
  for (const std::uint8_t byte : bytes) crc = crc >> 8 ^ crc_table[(crc ^ byte) & 0xff];
  return ~crc ^ 0x5354554e;
}

/// The cookie and the transaction id: what addresses are disguised with, so that no router rewrites them.
std::array<std::uint8_t, 16> mask_of(const TransactionId& id) {
  std::array<std::uint8_t, 16> mask{0x21, 0x12, 0xa4, 0x42};
  std::copy(id.begin(), id.end(), mask.begin() + 4);
  return mask;
}

// Only types below 0x8000 are looked up, so optional attributes such as software need no case. A
// new required attribute must be added here too, or unknown_attributes() reports it.
constexpr bool is_known(std::uint16_t attribute) {
  switch (static_cast<Attribute>(attribute)) {
    case Attribute::mapped_address:
    case Attribute::username:
    case Attribute::message_integrity:
    case Attribute::error_code:
    case Attribute::unknown_attributes:
    case Attribute::channel_number:
    case Attribute::lifetime:
    case Attribute::xor_peer_address:
    case Attribute::data:
    case Attribute::realm:
    case Attribute::nonce:
    case Attribute::xor_relayed_address:
    case Attribute::requested_transport:
    case Attribute::xor_mapped_address:
    case Attribute::priority:
    case Attribute::use_candidate:
      return true;
    default:
      return false;
  }
}

}  // namespace

// The size is tested first because the rest reads up to byte 7. The two clear top bits keep out
// TURN channel data, whose first byte is 0x40 or more.
bool looks_like_message(BytesView bytes) {
  return bytes.size() >= header_size && (bytes[0] & 0xc0) == 0 && bytes[4] == 0x21 && bytes[5] == 0x12 &&
         bytes[6] == 0xa4 && bytes[7] == 0x42;
}

std::optional<Message> Message::parse(BytesView bytes) {
  if (!looks_like_message(bytes)) return std::nullopt;
  const std::size_t length = u16_at(bytes, 2);
  // The length field leaves out the header and must account for every byte, so neither a cut
  // datagram nor one with extra bytes at the end gets through.
  if (length % 4 != 0 || header_size + length != bytes.size()) return std::nullopt;

  Message message;
  message.bytes_ = bytes;
  message.method_ = method_of(u16_at(bytes, 0));
  message.class_ = class_of(u16_at(bytes, 0));
  std::copy_n(bytes.begin() + 8, message.id_.size(), message.id_.begin());
  for (std::size_t at = header_size; at < bytes.size();) {
    // Offset and total size are both multiples of four, so whenever bytes are left there are at
    // least the four of an attribute header.
    const std::size_t size = u16_at(bytes, at + 2);
    if (at + attribute_header_size + padded(size) > bytes.size()) return std::nullopt;
    // Only the first one counts. Its fixed size is enforced here because each_protected and
    // is_authentic read 20 bytes without looking at the size field.
    if (!message.integrity_at_ && u16_at(bytes, at) == static_cast<std::uint16_t>(Attribute::message_integrity)) {
      if (size != integrity_size) return std::nullopt;
      message.integrity_at_ = at;
    }
    at += attribute_header_size + padded(size);
  }
  return message;
}

// Calls the visitor for each attribute up to and including MESSAGE-INTEGRITY, or to the end
// without one, until it returns false. It relies on the bounds that parse has checked.
template <class Visit>
void Message::each_protected(Visit visit) const {
  const std::size_t end = integrity_at_ ? *integrity_at_ + attribute_header_size + integrity_size : bytes_.size();
  for (std::size_t at = header_size; at < end;) {
    const std::size_t size = u16_at(bytes_, at + 2);
    if (!visit(u16_at(bytes_, at), bytes_.subspan(at + attribute_header_size, size))) return;
    at += attribute_header_size + padded(size);
  }
}

// An attribute without a value is found as an empty view, which is how has() sees flags such as
// use_candidate.
std::optional<BytesView> Message::find(Attribute attribute) const {
  std::optional<BytesView> found;
  each_protected([&](std::uint16_t type, BytesView value) {
    if (type == static_cast<std::uint16_t>(attribute)) found = value;
    return !found;
  });
  return found;
}

std::optional<std::uint32_t> Message::number(Attribute attribute) const {
  const auto value = find(attribute);
  return value && value->size() == 4 ? ByteReader(*value).u32() : std::nullopt;
}

std::optional<std::uint64_t> Message::long_number(Attribute attribute) const {
  const auto value = find(attribute);
  return value && value->size() == 8 ? ByteReader(*value).u64() : std::nullopt;
}

std::optional<std::string_view> Message::text(Attribute attribute) const {
  const auto value = find(attribute);
  return value ? std::optional(as_text(*value)) : std::nullopt;
}

std::optional<Endpoint> Message::address(Attribute attribute) const {
  const auto value = find(attribute);
  // The family byte has to agree with the size: 1 with 8 bytes, 2 with 20.
  if (!value || (value->size() != 8 && value->size() != 20) || (*value)[1] != (value->size() == 8 ? 1 : 2)) {
    return std::nullopt;
  }
  std::array<std::uint8_t, 16> mask{};
  // Under a zero mask the XOR below changes nothing, which gives the plain form. Otherwise a port
  // sent as 0xa147 becomes 0xa147 ^ 0x2112 = 0x8055, or 32853.
  if (attribute != Attribute::mapped_address) mask = mask_of(id_);
  const auto port = static_cast<std::uint16_t>(u16_at(*value, 2) ^ (mask[0] << 8 | mask[1]));
  if (value->size() == 8) {
    boost::asio::ip::address_v4::bytes_type address;
    for (std::size_t i = 0; i < address.size(); ++i) address[i] = (*value)[4 + i] ^ mask[i];
    return Endpoint(boost::asio::ip::address_v4(address), port);
  }
  boost::asio::ip::address_v6::bytes_type address;
  for (std::size_t i = 0; i < address.size(); ++i) address[i] = (*value)[4 + i] ^ mask[i];
  return Endpoint(boost::asio::ip::address_v6(address), port);
}

std::optional<int> Message::error_code() const {
  const auto value = find(Attribute::error_code);
  if (!value || value->size() < 4) return std::nullopt;
  const int hundreds = (*value)[2] & 7;
  const int rest = (*value)[3];
  if (hundreds < 3 || hundreds > 6 || rest > 99) return std::nullopt;
  return hundreds * 100 + rest;
}

std::vector<std::uint16_t> Message::unknown_attributes() const {
  std::vector<std::uint16_t> unknown;
  each_protected([&](std::uint16_t type, BytesView) {
    if (type < 0x8000 && !is_known(type)) unknown.push_back(type);
    return unknown.size() < 16;
  });
  return unknown;
}

bool Message::is_authentic(BytesView key) const {
  if (!integrity_at_) return false;
  // The digest covers the message as if it ended with this attribute.
  Bytes covered(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(*integrity_at_));
  // In a message whose integrity attribute begins at 76 and is followed by an 8-byte fingerprint,
  // the header says 88, but the digest was made with 76 + 4 + 20 - 20 = 80.
  const std::size_t length = *integrity_at_ + attribute_header_size + integrity_size - header_size;
  covered[2] = static_cast<std::uint8_t>(length >> 8);
  covered[3] = static_cast<std::uint8_t>(length);
  return equal_secrets(hmac_sha1(key, covered), bytes_.subspan(*integrity_at_ + attribute_header_size, integrity_size));
}

bool Message::has_valid_fingerprint() const {
  constexpr std::size_t size = attribute_header_size + fingerprint_size;
  if (bytes_.size() < header_size + size) return false;
  // The fingerprint must be the last eight bytes, and its checksum covers all bytes before it,
  // header length included.
  const std::size_t at = bytes_.size() - size;
  return u16_at(bytes_, at) == static_cast<std::uint16_t>(Attribute::fingerprint) &&
         u16_at(bytes_, at + 2) == fingerprint_size &&
         ByteReader(bytes_.last(fingerprint_size)).u32() == fingerprint_of(bytes_.first(at));
}

MessageWriter::MessageWriter(Method method, Class message_class, const TransactionId& id) {
  out_.reserve(128);
  ByteWriter(out_).u16(encode_type(method, message_class)).u16(0).u32(magic_cookie).bytes(id);
}

void MessageWriter::set_length(std::size_t length) {
  out_[2] = static_cast<std::uint8_t>(length >> 8);
  out_[3] = static_cast<std::uint8_t>(length);
}

MessageWriter& MessageWriter::bytes(Attribute attribute, BytesView value) {
  ByteWriter(out_)
      .u16(static_cast<std::uint16_t>(attribute))
      .u16(static_cast<std::uint16_t>(value.size()))
      .bytes(value);
  // The size field written above stays unpadded; the header length counts the padding and is
  // brought up to date after each attribute.
  out_.resize(padded(out_.size()));
  set_length(out_.size() - header_size);
  return *this;
}

MessageWriter& MessageWriter::number(Attribute attribute, std::uint32_t value) {
  Bytes encoded;
  ByteWriter(encoded).u32(value);
  return bytes(attribute, encoded);
}

MessageWriter& MessageWriter::long_number(Attribute attribute, std::uint64_t value) {
  Bytes encoded;
  ByteWriter(encoded).u64(value);
  return bytes(attribute, encoded);
}

MessageWriter& MessageWriter::address(Attribute attribute, const Endpoint& value) {
  std::array<std::uint8_t, 16> mask{};
  // The constructor wrote cookie and id at bytes 4 to 19, the same bytes that mask_of builds for
  // the reader.
  if (attribute != Attribute::mapped_address) std::copy_n(out_.begin() + 4, mask.size(), mask.begin());
  Bytes encoded;
  ByteWriter writer(encoded);
  writer.u8(0).u8(value.address().is_v4() ? 1 : 2);
  writer.u16(static_cast<std::uint16_t>(value.port() ^ (mask[0] << 8 | mask[1])));
  const auto add = [&](const auto& address) {
    for (std::size_t i = 0; i < address.size(); ++i) writer.u8(address[i] ^ mask[i]);
  };
  value.address().is_v4() ? add(value.address().to_v4().to_bytes()) : add(value.address().to_v6().to_bytes());
  return bytes(attribute, encoded);
}

MessageWriter& MessageWriter::error(int code, std::string_view reason) {
  Bytes encoded;
  ByteWriter(encoded)
      .u16(0)
      .u8(static_cast<std::uint8_t>(code / 100))
      .u8(static_cast<std::uint8_t>(code % 100))
      .text(reason);
  return bytes(Attribute::error_code, encoded);
}

MessageWriter& MessageWriter::integrity(BytesView key) {
  // The digest covers the header, so the length must already include the attribute that is about
  // to be added; bytes() then arrives at the same value.
  set_length(out_.size() + attribute_header_size + integrity_size - header_size);
  return bytes(Attribute::message_integrity, hmac_sha1(key, out_));
}

MessageWriter& MessageWriter::fingerprint() {
  // As with the digest, the checksum must see the final length.
  set_length(out_.size() + attribute_header_size + fingerprint_size - header_size);
  return number(Attribute::fingerprint, fingerprint_of(out_));
}

// MD5 over username:realm:credential, whose digest fills the 16 bytes exactly.
SecretArray<16> long_term_key(std::string_view username, std::string_view realm, std::string_view credential) {
  SecretText text(username);
  ((text += ":") += realm) += ":";
  text += credential;
  SecretArray<16> key;
  EVP_Digest(text.view().data(), text.size(), key.data(), nullptr, EVP_md5(), nullptr);
  return key;
}

}  // namespace zelto::rtc::stun
