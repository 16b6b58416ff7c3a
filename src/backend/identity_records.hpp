#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "backend/record_codec.hpp"
#include "wire/device_ticket.hpp"

// What the identity service and the identity authority answer.
namespace zelto::backend {

/// The two halves of a sign-in, and how many seconds the first one lasts.
struct Tokens {
  SecretText access_token;
  SecretText refresh_token;
  std::uint64_t expires_in = 0;
};
constexpr auto json_record(json::Tag<Tokens>) {
  return json::record(json::field("access_token", &Tokens::access_token),
                      json::field("refresh_token", &Tokens::refresh_token),
                      json::field("expires_in", &Tokens::expires_in));
}

/// A second factor of a person, such as an authenticator app.
struct Factor {
  Uuid id;
  std::string factor_type;
  std::string status;
  std::optional<std::string> friendly_name;

  bool operator==(const Factor&) const = default;
};
constexpr auto json_record(json::Tag<Factor>) {
  return json::record(json::field("id", &Factor::id), json::field("factor_type", &Factor::factor_type),
                      json::field("status", &Factor::status), json::field("friendly_name", &Factor::friendly_name));
}

struct User {
  Uuid id;
  std::vector<Factor> factors;
};
constexpr auto json_record(json::Tag<User>) {
  return json::record(json::field("id", &User::id), json::field("factors", &User::factors, json::defaulted));
}

/// The same answer for those who only ask who it is.
struct AuthUserRef {
  Uuid id;
};
constexpr auto json_record(json::Tag<AuthUserRef>) {
  return json::record(json::field("id", &AuthUserRef::id));
}

/// The question that a second factor has to answer.
struct Challenge {
  Uuid id;
};
constexpr auto json_record(json::Tag<Challenge>) {
  return json::record(json::field("id", &Challenge::id));
}

/// Where an enterprise sign-in begins.
struct Redirect {
  SecretText url;
};
constexpr auto json_record(json::Tag<Redirect>) {
  return json::record(json::field("url", &Redirect::url));
}

struct IdentitySettings {
  std::map<std::string, bool> external;  // the sign-in providers, and whether each can be used
};
constexpr auto json_record(json::Tag<IdentitySettings>) {
  return json::record(json::field("external", &IdentitySettings::external, json::defaulted));
}

/// What an access token says of its holder.
struct Claims {
  Uuid sub;
  std::string role;
  std::uint64_t exp = 0;           // seconds since 1970
  std::optional<std::string> aal;  // how surely the person was recognised
};
constexpr auto json_record(json::Tag<Claims>) {
  return json::record(json::field("sub", &Claims::sub), json::field("role", &Claims::role),
                      json::field("exp", &Claims::exp), json::field("aal", &Claims::aal));
}

inline constexpr Decoder<Tokens> decode_token_response = json::read;
inline constexpr Decoder<User> decode_identity_user = json::read;
inline constexpr Decoder<AuthUserRef> decode_auth_user_ref = json::read;
inline constexpr Decoder<Challenge> decode_mfa_challenge = json::read;
inline constexpr Decoder<Redirect> decode_sso_redirect = json::read;
inline constexpr Decoder<IdentitySettings> decode_identity_settings = json::read;
inline constexpr Decoder<Claims> decode_jwt_claims = json::read;
inline constexpr Decoder<wire::DeviceTicket> decode_device_ticket = json::read;

}  // namespace zelto::backend
