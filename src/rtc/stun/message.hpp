#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/bytes.hpp"
#include "base/secret.hpp"
#include "rtc/endpoint.hpp"

namespace zelto::rtc::stun {

enum class Method : std::uint16_t {
  binding = 0x001,
  allocate = 0x003,
  refresh = 0x004,
  send = 0x006,
  data = 0x007,
  create_permission = 0x008,
  channel_bind = 0x009,
};

enum class Class : std::uint8_t { request = 0, indication = 1, success = 2, error = 3 };

enum class Attribute : std::uint16_t {
  mapped_address = 0x0001,
  username = 0x0006,
  message_integrity = 0x0008,
  error_code = 0x0009,
  unknown_attributes = 0x000a,
  channel_number = 0x000c,
  lifetime = 0x000d,
  xor_peer_address = 0x0012,
  data = 0x0013,
  realm = 0x0014,
  nonce = 0x0015,
  xor_relayed_address = 0x0016,
  requested_transport = 0x0019,
  xor_mapped_address = 0x0020,
  priority = 0x0024,
  use_candidate = 0x0025,
  software = 0x8022,
  fingerprint = 0x8028,
  ice_controlled = 0x8029,
  ice_controlling = 0x802a,
};

using TransactionId = std::array<std::uint8_t, 12>;

constexpr std::size_t header_size = 20;

/// True when the bytes begin as a STUN message does; nothing more is looked at.
bool looks_like_message(BytesView bytes);

/// A received message, read where it lies: it lives as long as the bytes do.
class Message {
public:
  /// Nothing when the header is wrong or an attribute reaches beyond the end.
  static std::optional<Message> parse(BytesView bytes);

  Method method() const { return method_; }
  Class message_class() const { return class_; }
  const TransactionId& id() const { return id_; }

  /// The first attribute of the kind. What follows MESSAGE-INTEGRITY is not protected by it and never found.
  std::optional<BytesView> find(Attribute attribute) const;
  bool has(Attribute attribute) const { return find(attribute).has_value(); }
  std::optional<std::uint32_t> number(Attribute attribute) const;
  std::optional<std::uint64_t> long_number(Attribute attribute) const;
  std::optional<std::string_view> text(Attribute attribute) const;

  /// An address attribute, in the plain form for MAPPED-ADDRESS and in the XOR form for all others.
  std::optional<Endpoint> address(Attribute attribute) const;

  /// 300 to 699.
  std::optional<int> error_code() const;

  /// Attributes that must be understood and are not among those above.
  std::vector<std::uint16_t> unknown_attributes() const;

  /// True when MESSAGE-INTEGRITY is there and was made with this key.
  bool is_authentic(BytesView key) const;

  bool has_valid_fingerprint() const;

private:
  Message() = default;
  template <class Visit>
  void each_protected(Visit visit) const;

  BytesView bytes_;
  Method method_{};
  Class class_{};
  TransactionId id_{};
  std::optional<std::size_t> integrity_at_;  // where that attribute begins
};

/// Writes a message attribute by attribute.
class MessageWriter {
public:
  MessageWriter(Method method, Class message_class, const TransactionId& id);

  MessageWriter& flag(Attribute attribute) { return bytes(attribute, {}); }
  MessageWriter& number(Attribute attribute, std::uint32_t value);
  MessageWriter& long_number(Attribute attribute, std::uint64_t value);
  MessageWriter& text(Attribute attribute, std::string_view value) { return bytes(attribute, as_bytes(value)); }
  MessageWriter& bytes(Attribute attribute, BytesView value);
  MessageWriter& address(Attribute attribute, const Endpoint& value);
  MessageWriter& error(int code, std::string_view reason);

  /// MESSAGE-INTEGRITY over everything so far. Only a fingerprint may follow.
  MessageWriter& integrity(BytesView key);
  MessageWriter& fingerprint();

  Bytes take() { return std::move(out_); }

private:
  void set_length(std::size_t length);
  Bytes out_;
};

/// The key of long-term credentials.
SecretArray<16> long_term_key(std::string_view username, std::string_view realm, std::string_view credential);

}  // namespace zelto::rtc::stun
