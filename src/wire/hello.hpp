#pragma once

#include <array>
#include <cstdint>

#include "base/crypto.hpp"
#include "base/json.hpp"

namespace zelto::wire {

/// The two sides of a session: the one that sees and controls, and the one that shares its screen.
enum class Role : std::uint8_t { controller = 0, host = 1 };

constexpr auto json_words(json::Tag<Role>) {
  return json::words<Role>({{"controller", Role::controller}, {"host", Role::host}});
}

/// A SHA-256 digest of a DTLS certificate.
using Fingerprint = std::array<std::uint8_t, 32>;

/// What a peer says, signed with its device key, before the two talk: which fresh key it brings, and which DTLS
/// certificate is its own.
struct Hello {
  Role role = Role::controller;
  std::array<std::uint8_t, 32> ephemeral{};
  Fingerprint dtls_fingerprint{};
  Signature signature{};
  bool operator==(const Hello&) const = default;
};
constexpr auto json_record(json::Tag<Hello>) {
  return json::strict_record(json::field("role", &Hello::role), json::field("ephemeral", &Hello::ephemeral),
                             json::field("dtls_fingerprint", &Hello::dtls_fingerprint),
                             json::field("signature", &Hello::signature));
}

/// Whom the service brought together, and in which session. Both sides know the same.
struct HelloContext {
  PublicKey controller_key{};
  PublicKey host_key{};
  Digest session_binding{};

  const PublicKey& key_of(Role role) const { return role == Role::host ? host_key : controller_key; }
  bool operator==(const HelloContext&) const = default;
};

}  // namespace zelto::wire
