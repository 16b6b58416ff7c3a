/*
 * Defines what this computer can say to the connection service: plain structs, joined in the
 * variant `ClientMessage`. Beside a struct with members stands a `json_record` that ties them to
 * their JSON names, and `json_tagged` gives each alternative its `type`. `encode_client_message`
 * writes whichever struct the variant holds. A new message therefore needs a struct, a record if
 * it has members, and an entry in both the variant and `json_tagged`.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/crypto.hpp"
#include "base/json.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"
#include "wire/service_records.hpp"
#include "wire/signal.hpp"

namespace zelto::wire {

namespace client {

/// Opens the registration of this device.
struct AuthenticateDevice {
  std::string token;
  Uuid device;
};
// The JSON names are texts of their own, so renaming a member leaves the wire format as it is,
// while changing a text here alters it. The function must stay in the namespace of its struct,
// where lookup through the `json::Tag` argument finds it.
constexpr auto json_record(json::Tag<AuthenticateDevice>) {
  return json::record(json::field("token", &AuthenticateDevice::token),
                      json::field("device", &AuthenticateDevice::device));
}

/// Answers the challenge.
struct ProveDevice {
  // The braces clear the bytes, so a message that was not filled in holds zeros and not chance
  // values.
  Signature signature{};
};
constexpr auto json_record(json::Tag<ProveDevice>) {
  return json::record(json::field("signature", &ProveDevice::signature));
}

// Has a token like `AuthenticateDevice` but no device, and goes out with the type `renew`.
struct Renew {
  std::string token;
};
constexpr auto json_record(json::Tag<Renew>) {
  return json::record(json::field("token", &Renew::token));
}

/// Asks for a connection to the device with this connection ID.
struct Request {
  std::uint32_t host = 0;
};
constexpr auto json_record(json::Tag<Request>) {
  return json::record(json::field("host", &Request::host));
}

/// The same, with the one-time code that the remote person gave.
struct RequestWithCode {
  std::uint32_t host = 0;
  // Being secret, it is the reason why the encoded frame is a `SecretText` too.
  SecretText code;
};
constexpr auto json_record(json::Tag<RequestWithCode>) {
  return json::record(json::field("host", &RequestWithCode::host), json::field("code", &RequestWithCode::code));
}

// The same shape as `Request`; on the wire just the type `request_unattended` sets it apart.
struct RequestUnattended {
  std::uint32_t host = 0;
};
constexpr auto json_record(json::Tag<RequestUnattended>) {
  return json::record(json::field("host", &RequestUnattended::host));
}

// `enabled` starts as false, so switching on has to be said expressly.
struct ConfigureUnattended {
  bool enabled = false;
};
constexpr auto json_record(json::Tag<ConfigureUnattended>) {
  return json::record(json::field("enabled", &ConfigureUnattended::enabled));
}

// A type of its own despite the same member as `ConfigureUnattended`, since the two settings are
// switched independently by their `type`.
struct ConfigureSupportHost {
  bool enabled = false;
};
constexpr auto json_record(json::Tag<ConfigureSupportHost>) {
  return json::record(json::field("enabled", &ConfigureSupportHost::enabled));
}

// Has no members and hence no `json_record`; the type says it all. The same goes for the two
// structs that follow.
struct GenerateSupportCode {};

struct ClearSupportCode {};

struct CheckPairing {};

// Names the pairing request by its UUID, not by a connection ID as `Request` does.
struct ConfirmPairing {
  Uuid request;
};
constexpr auto json_record(json::Tag<ConfirmPairing>) {
  return json::record(json::field("request", &ConfirmPairing::request));
}

/// The decision of the person at this computer.
struct Decide {
  Uuid session;
  // False unless set, so a decision that was not filled in refuses.
  bool accept = false;
};
constexpr auto json_record(json::Tag<Decide>) {
  return json::record(json::field("session", &Decide::session), json::field("accept", &Decide::accept));
}

// Hides `wire::Signal` within this namespace, which is why the payload's type is written with
// `wire::`. The session stands beside the payload and not in it.
struct Signal {
  Uuid session;
  wire::Signal payload;
};
// `Signal` means the struct above here, not the payload's type.
constexpr auto json_record(json::Tag<Signal>) {
  return json::record(json::field("session", &Signal::session), json::field("payload", &Signal::payload));
}

// Several messages consist of a session alone. They stay separate structs because the variant and
// `json_tagged` pick the `type` by the C++ type, so an alias for one of the others would be sent
// under the wrong name.
struct Close {
  Uuid session;
};
constexpr auto json_record(json::Tag<Close>) {
  return json::record(json::field("session", &Close::session));
}

/// Asks for the relay lease of a session, or with the all-zero one for a transport that is prepared ahead.
struct Ice {
  Uuid session;
};
constexpr auto json_record(json::Tag<Ice>) {
  return json::record(json::field("session", &Ice::session));
}

/// Asks for a new connection of a running session.
struct Restart {
  Uuid session;
};
constexpr auto json_record(json::Tag<Restart>) {
  return json::record(json::field("session", &Restart::session));
}

// Tells of a failure in a session, under the type `renewal_failed`, and gives no reason with it.
struct RenewalFailed {
  Uuid session;
};
constexpr auto json_record(json::Tag<RenewalFailed>) {
  return json::record(json::field("session", &RenewalFailed::session));
}

/// Which connection IDs to report as online.
struct Presence {
  // Connection IDs, the same kind of number as `Request::host`.
  std::vector<std::uint32_t> hosts;
};
constexpr auto json_record(json::Tag<Presence>) {
  return json::record(json::field("hosts", &Presence::hosts));
}

// Names features by text, so a new one needs no change to this record.
struct Capabilities {
  std::vector<std::string> features;
};
constexpr auto json_record(json::Tag<Capabilities>) {
  return json::record(json::field("features", &Capabilities::features));
}

/// Invites a colleague, by account or by connection ID, into the running session.
struct Invite {
  Uuid session;
  // Filled for an invitation by account, and `device` for one by connection ID. The struct itself
  // would take both or neither, so the choice lies with whoever builds the message.
  std::optional<Uuid> user;
  std::optional<std::uint32_t> device;
  // The colleague gets control only if this is set expressly.
  bool control = false;
};
constexpr auto json_record(json::Tag<Invite>) {
  return json::record(json::field("session", &Invite::session), json::field("user", &Invite::user),
                      json::field("device", &Invite::device), json::field("control", &Invite::control));
}

// Refers to the invitation and not to the session, unlike most messages around it.
struct JoinSession {
  Uuid invitation;
};
constexpr auto json_record(json::Tag<JoinSession>) {
  return json::record(json::field("invitation", &JoinSession::invitation));
}

struct SwitchSides {
  Uuid session;
};
constexpr auto json_record(json::Tag<SwitchSides>) {
  return json::record(json::field("session", &SwitchSides::session));
}

/// What this computer is, the result of a command, or both.
struct Agent {
  // Empty when the message carries just a result, and the other way round.
  std::optional<std::string> inventory;
  std::optional<AgentResult> result;
};
constexpr auto json_record(json::Tag<Agent>) {
  return json::record(json::field("inventory", &Agent::inventory), json::field("result", &Agent::result));
}

/// Takes up a session again after the connection to the service was lost.
struct Resume {
  Uuid session;
};
constexpr auto json_record(json::Tag<Resume>) {
  return json::record(json::field("session", &Resume::session));
}

// Both are plain text here, so a version is not checked for its form when the message is built.
struct AppVersion {
  std::string version;
  std::string platform;
};
constexpr auto json_record(json::Tag<AppVersion>) {
  return json::record(json::field("version", &AppVersion::version), json::field("platform", &AppVersion::platform));
}

}  // namespace client

/// Everything that this computer says to the connection service.
using ClientMessage = std::variant<
    client::AuthenticateDevice, client::ProveDevice, client::Renew, client::Request, client::RequestWithCode,
    client::RequestUnattended, client::ConfigureUnattended, client::ConfigureSupportHost, client::GenerateSupportCode,
    client::ClearSupportCode, client::CheckPairing, client::ConfirmPairing, client::Decide, client::Signal,
    client::Close, client::Ice, client::Restart, client::RenewalFailed, client::Presence, client::Capabilities,
    client::Invite, client::JoinSession, client::SwitchSides, client::Agent, client::Resume, client::AppVersion>;

namespace client {

// Stands behind the variant because it needs the complete type, and in `client` because
// `ClientMessage` is merely an alias for a `std::variant`: lookup goes by the namespaces of its
// alternatives, which are here and not in `zelto::wire`. A `ConfigureUnattended`, for example,
// goes out with the type `configure_unattended`.
constexpr auto json_tagged(json::Tag<ClientMessage>) {
  return json::tagged(
      "type", json::alternative<AuthenticateDevice>("authenticate_device"),
      json::alternative<ProveDevice>("prove_device"), json::alternative<Renew>("renew"),
      json::alternative<Request>("request"), json::alternative<RequestWithCode>("request_with_code"),
      json::alternative<RequestUnattended>("request_unattended"),
      json::alternative<ConfigureUnattended>("configure_unattended"),
      json::alternative<ConfigureSupportHost>("configure_support_host"),
      json::alternative<GenerateSupportCode>("generate_support_code"),
      json::alternative<ClearSupportCode>("clear_support_code"), json::alternative<CheckPairing>("check_pairing"),
      json::alternative<ConfirmPairing>("confirm_pairing"), json::alternative<Decide>("decide"),
      json::alternative<Signal>("signal"), json::alternative<Close>("close"), json::alternative<Ice>("ice"),
      json::alternative<Restart>("restart"), json::alternative<RenewalFailed>("renewal_failed"),
      json::alternative<Presence>("presence"), json::alternative<Capabilities>("capabilities"),
      json::alternative<Invite>("invite"), json::alternative<JoinSession>("join_session"),
      json::alternative<SwitchSides>("switch_sides"), json::alternative<Agent>("agent"),
      json::alternative<Resume>("resume"), json::alternative<AppVersion>("app_version"));
}

}  // namespace client

/// One text frame. It may hold a one-time code.
SecretText encode_client_message(const ClientMessage& message);

}  // namespace zelto::wire
