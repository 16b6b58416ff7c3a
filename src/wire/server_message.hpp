/*
 * Defines what the connection service can say, as one struct per kind and the variant
 * ServerMessage that holds one of them. Each struct with members has a json_record beside it that
 * ties JSON names to members, and json_tagged picks the struct by the text under "type". Reading
 * and writing go through the same tables, so a change to one alters both directions. The order of
 * the fields counts too: it is the order in which members are written, and the order of the values
 * when a message comes as an array.
 */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"
#include "wire/device_ticket.hpp"
#include "wire/link_id.hpp"
#include "wire/service_records.hpp"
#include "wire/signal.hpp"

namespace zelto::wire {

/// Why a session is over.
enum class CloseReason { rejected, disconnected, expired, requested, switched };
// Words are read in two forms, as "rejected" or as {"rejected":null}, and written in the first. An
// unknown word such as "bored" refuses the whole message.
constexpr auto json_words(json::Tag<CloseReason>) {
  return json::words_or_objects<CloseReason>({{"rejected", CloseReason::rejected},
                                              {"disconnected", CloseReason::disconnected},
                                              {"expired", CloseReason::expired},
                                              {"requested", CloseReason::requested},
                                              {"switched", CloseReason::switched}});
}

/// Why the service refuses a request.
enum class ServiceErrorCode { forbidden, busy, unavailable, invalid };
// name_of raises the first letter of these words by plain arithmetic, so a new word has to start
// with a to z. The same holds for those of CloseReason.
constexpr auto json_words(json::Tag<ServiceErrorCode>) {
  return json::words_or_objects<ServiceErrorCode>({{"forbidden", ServiceErrorCode::forbidden},
                                                   {"busy", ServiceErrorCode::busy},
                                                   {"unavailable", ServiceErrorCode::unavailable},
                                                   {"invalid", ServiceErrorCode::invalid}});
}

/// Why a running session will end soon.
enum class SessionEndingReason { support_password_limit };
// A reason that is missing from this list does not fall back to a known one: the whole message is
// then refused.
constexpr auto json_words(json::Tag<SessionEndingReason>) {
  return json::words_or_objects<SessionEndingReason>(
      {{"support_password_limit", SessionEndingReason::support_password_limit}});
}

/// The value as a sentence for a person names it, such as "Unavailable".
std::string name_of(CloseReason reason);
// Both names come from the JSON words, so renaming a word changes the wire format and the text for
// people at once.
std::string name_of(ServiceErrorCode code);

namespace server {

/// The relay lease of a session. The all-zero session stands for a transport that is prepared ahead.
struct Ice {
  LinkId session;
  IceLease lease;
};
// One bad entry spoils the whole message: if a single server lacks its credential, no lease
// arrives at all, not even with the other servers.
constexpr auto json_record(json::Tag<Ice>) {
  return json::record(json::field("session", &Ice::session), json::field("lease", &Ice::lease));
}

/// To be signed with the device key.
struct DeviceChallenge {
  DeviceLoginChallenge challenge;
};
constexpr auto json_record(json::Tag<DeviceChallenge>) {
  return json::record(json::field("challenge", &DeviceChallenge::challenge));
}

/// The device is registered under the connection ID `host`.
struct Ready {
  // Takes the full range up to 4,294,967,295. Numbers such as -1, 7.0 or 4294967296 refuse the
  // message; they are not wrapped or rounded.
  std::uint32_t host = 0;
  std::uint16_t protocol = 0;
};
// In the array form the values follow this order: ["ready",7,2] gives host 7 and protocol 2.
// Swapping the two fields would swap their meaning there.
constexpr auto json_record(json::Tag<Ready>) {
  return json::record(json::field("host", &Ready::host), json::field("protocol", &Ready::protocol));
}

struct Renewed {
  // Read as a whole 64-bit number: 18446744073709551615 comes through unchanged, which a detour
  // over a double would round.
  std::uint64_t expires_at = 0;
};
constexpr auto json_record(json::Tag<Renewed>) {
  return json::record(json::field("expires_at", &Renewed::expires_at));
}

// Reading does not tie the members to each other. A message may say that a code is required and
// still bring none, so look at `code` before using it.
struct SupportCode {
  bool required = false;
  // Empty when the member is null, and also when it is left out.
  std::optional<SecretText> code;
  /// 65,535 means without end.
  std::uint16_t lifetime_seconds = 0;
};
constexpr auto json_record(json::Tag<SupportCode>) {
  return json::record(json::field("required", &SupportCode::required), json::field("code", &SupportCode::code),
                      json::field("lifetime_seconds", &SupportCode::lifetime_seconds));
}

// Three separate members, not one state: reading accepts them in every combination, so the
// receiver decides which one goes first.
struct PairingStatus {
  std::optional<PairingPrompt> pending;
  bool confirmed = false;
  bool failed = false;
};
constexpr auto json_record(json::Tag<PairingStatus>) {
  return json::record(json::field("pending", &PairingStatus::pending),
                      json::field("confirmed", &PairingStatus::confirmed),
                      json::field("failed", &PairingStatus::failed));
}

struct UnattendedStatus {
  bool enabled = false;
};
constexpr auto json_record(json::Tag<UnattendedStatus>) {
  return json::record(json::field("enabled", &UnattendedStatus::enabled));
}

struct SupportHostStatus {
  bool enabled = false;
};
constexpr auto json_record(json::Tag<SupportHostStatus>) {
  return json::record(json::field("enabled", &SupportHostStatus::enabled));
}

/// The connection IDs that are registered now, of those asked for.
struct Presence {
  // An ID that was asked for and is missing here is not registered. The message does not list such
  // IDs, so the receiver has to remember what it asked.
  std::vector<std::uint32_t> online;
};
constexpr auto json_record(json::Tag<Presence>) {
  return json::record(json::field("online", &Presence::online));
}

struct Agent {
  // May be empty, so check it before use. The signature inside the command is optional as well,
  // and reading only fills it in without verifying it.
  std::optional<AgentCommand> command;
};
constexpr auto json_record(json::Tag<Agent>) {
  return json::record(json::field("command", &Agent::command));
}

/// The session that was opened for the newest request.
struct Requested {
  // The message does not say which request it answers. It belongs to the newest one, as Error
  // does, so the receiver has to keep track of the order of its requests.
  LinkId session;
};
constexpr auto json_record(json::Tag<Requested>) {
  return json::record(json::field("session", &Requested::session));
}

/// A colleague invites this person into a running session.
struct Invited {
  // Names the invitation, not the running session, whose ID this message does not carry.
  Uuid invitation;
  std::uint32_t host = 0;
  Uuid inviter;
  std::uint32_t inviter_connection = 0;
  bool control = false;
  bool unattended = false;
  std::uint16_t expires_in = 0;
};
constexpr auto json_record(json::Tag<Invited>) {
  return json::record(json::field("invitation", &Invited::invitation), json::field("host", &Invited::host),
                      json::field("inviter", &Invited::inviter),
                      json::field("inviter_connection", &Invited::inviter_connection),
                      json::field("control", &Invited::control), json::field("unattended", &Invited::unattended),
                      json::field("expires_in", &Invited::expires_in));
}

struct InviteStatus {
  Uuid invitation;
  /// How many were reached.
  std::uint16_t delivered = 0;
};
constexpr auto json_record(json::Tag<InviteStatus>) {
  return json::record(json::field("invitation", &InviteStatus::invitation),
                      json::field("delivered", &InviteStatus::delivered));
}

/// The two sides of a session change places: this one is the viewer now.
struct Switched {
  // The ID that the session had so far; `session` is the one that counts from now on.
  Uuid previous;
  LinkId session;
  std::uint32_t host = 0;
};
constexpr auto json_record(json::Tag<Switched>) {
  return json::record(json::field("previous", &Switched::previous), json::field("session", &Switched::session),
                      json::field("host", &Switched::host));
}

/// Somebody wants to connect to this computer.
struct Consent {
  LinkId session;
  std::uint32_t requester_connection = 0;
  Uuid requester;
  std::optional<Uuid> requester_tenant;
  bool unattended = false;
  // Reading checks the form of a ticket, such as the length of its tenant and that it has no
  // unknown members. It does not verify the signature: a made-up one of 64 equal bytes is read
  // without complaint.
  std::optional<DeviceTicket> requester_identity;
  std::optional<Joining> joining;
  // Can come as an object or as the array [previous, by]; a third value in that array refuses the
  // message.
  std::optional<SwitchedFrom> switched;
};
// The four defaulted fields stand last, so an array may stop before them: ["consent",id,1,id,null]
// ends with requester_tenant and leaves `unattended` false and the others empty. A new field
// therefore belongs at the end, as one in the middle would shift the values behind it. The default
// covers only a member that is left out: "unattended":null refuses the message.
constexpr auto json_record(json::Tag<Consent>) {
  return json::record(
      json::field("session", &Consent::session), json::field("requester_connection", &Consent::requester_connection),
      json::field("requester", &Consent::requester), json::field("requester_tenant", &Consent::requester_tenant),
      json::field("unattended", &Consent::unattended, json::defaulted),
      json::field("requester_identity", &Consent::requester_identity, json::defaulted),
      json::field("joining", &Consent::joining, json::defaulted),
      json::field("switched", &Consent::switched, json::defaulted));
}

struct Accepted {
  LinkId session;
  // Travels as an array of exactly 32 numbers from 0 to 255. With 31 or 33 numbers, or with a 256
  // among them, the message is refused.
  std::array<std::uint8_t, 32> nonce{};
  // Either side may come without a ticket, so the receiver has to cope with an empty one.
  std::optional<DeviceTicket> controller_identity;
  std::optional<DeviceTicket> host_identity;
};
// An empty identity is written as null and not dropped, although reading allows both.
constexpr auto json_record(json::Tag<Accepted>) {
  return json::record(json::field("session", &Accepted::session), json::field("nonce", &Accepted::nonce),
                      json::field("controller_identity", &Accepted::controller_identity, json::defaulted),
                      json::field("host_identity", &Accepted::host_identity, json::defaulted));
}

struct PeerRenewed {
  LinkId session;
  DeviceTicket identity;
};
constexpr auto json_record(json::Tag<PeerRenewed>) {
  return json::record(json::field("session", &PeerRenewed::session), json::field("identity", &PeerRenewed::identity));
}

/// A running session goes on under a new name, over a new connection.
struct Restarted {
  Uuid previous;
  LinkId session;
  std::array<std::uint8_t, 32> nonce{};
  // Both tickets are required here, while Accepted can do without them: a restart that lacks one
  // is refused.
  DeviceTicket controller_identity;
  DeviceTicket host_identity;
};
constexpr auto json_record(json::Tag<Restarted>) {
  return json::record(json::field("previous", &Restarted::previous), json::field("session", &Restarted::session),
                      json::field("nonce", &Restarted::nonce),
                      json::field("controller_identity", &Restarted::controller_identity),
                      json::field("host_identity", &Restarted::host_identity));
}

struct Signal {
  LinkId session;
  // The qualifier is needed, because plain `Signal` means the enclosing struct in here.
  wire::Signal payload;
};
// The payload has a tag of its own, "kind", so a signal is sorted out twice: first by "type" and
// then by "kind".
constexpr auto json_record(json::Tag<Signal>) {
  return json::record(json::field("session", &Signal::session), json::field("payload", &Signal::payload));
}

struct Closed {
  LinkId session;
  // The braces give `rejected`, the first enumerator, but only to a value made in code. A message
  // without a reason is refused.
  CloseReason reason{};
};
constexpr auto json_record(json::Tag<Closed>) {
  return json::record(json::field("session", &Closed::session), json::field("reason", &Closed::reason));
}

/// The newest open request was refused.
struct Error {
  // No session or request is named here, so the receiver can find the refused request only by the
  // order of its own.
  ServiceErrorCode code{};
};
constexpr auto json_record(json::Tag<Error>) {
  return json::record(json::field("code", &Error::code));
}

// Comes while the session is still running; that it is over is told by Closed.
struct SessionEnding {
  LinkId session;
  std::uint32_t seconds = 0;
  SessionEndingReason reason{};
};
constexpr auto json_record(json::Tag<SessionEnding>) {
  return json::record(json::field("session", &SessionEnding::session), json::field("seconds", &SessionEnding::seconds),
                      json::field("reason", &SessionEnding::reason));
}

struct DevicePolicy {
  bool unattended_default = false;
  bool unattended_allowed = false;
  // Has three states: true, false, and empty when the service says null or nothing. Keep empty
  // apart from false, as the service has not decided then.
  std::optional<bool> require_signed_commands;
};
constexpr auto json_record(json::Tag<DevicePolicy>) {
  return json::record(json::field("unattended_default", &DevicePolicy::unattended_default),
                      json::field("unattended_allowed", &DevicePolicy::unattended_allowed),
                      json::field("require_signed_commands", &DevicePolicy::require_signed_commands, json::defaulted));
}

/// The service gives relay leases before a session is accepted.
struct EarlyIce {};

/// The service gives relay leases without a session.
struct Prewarm {};

/// The service lets a session be renewed again after a renewal failed.
struct RenewAgain {};

struct Resumed {
  LinkId session;
};
constexpr auto json_record(json::Tag<Resumed>) {
  return json::record(json::field("session", &Resumed::session));
}

}  // namespace server

/// Everything that the connection service says.
using ServerMessage =
    std::variant<server::Ice, server::DeviceChallenge, server::Ready, server::Renewed, server::SupportCode,
                 server::PairingStatus, server::UnattendedStatus, server::SupportHostStatus, server::Presence,
                 server::Agent, server::Requested, server::Invited, server::InviteStatus, server::Switched,
                 server::Consent, server::Accepted, server::PeerRenewed, server::Restarted, server::Signal,
                 server::Closed, server::Error, server::SessionEnding, server::DevicePolicy, server::EarlyIce,
                 server::Prewarm, server::RenewAgain, server::Resumed>;

namespace server {

// ServerMessage is an alias of std::variant, so argument-dependent lookup searches the namespaces
// of its alternatives. It finds this function in `server` but would not find it in `wire`, beside
// the alias. A new kind needs an entry in the variant, a name here and a sample in the test at the
// position it has in the variant. Names are compared exactly, so "Prewarm" is refused. EarlyIce,
// Prewarm and RenewAgain need no json_record, since they consist of their type alone.
constexpr auto json_tagged(json::Tag<ServerMessage>) {
  return json::tagged(
      "type", json::alternative<Ice>("ice"), json::alternative<DeviceChallenge>("device_challenge"),
      json::alternative<Ready>("ready"), json::alternative<Renewed>("renewed"),
      json::alternative<SupportCode>("support_code"), json::alternative<PairingStatus>("pairing_status"),
      json::alternative<UnattendedStatus>("unattended_status"),
      json::alternative<SupportHostStatus>("support_host_status"), json::alternative<Presence>("presence"),
      json::alternative<Agent>("agent"), json::alternative<Requested>("requested"),
      json::alternative<Invited>("invited"), json::alternative<InviteStatus>("invite_status"),
      json::alternative<Switched>("switched"), json::alternative<Consent>("consent"),
      json::alternative<Accepted>("accepted"), json::alternative<PeerRenewed>("peer_renewed"),
      json::alternative<Restarted>("restarted"), json::alternative<Signal>("signal"),
      json::alternative<Closed>("closed"), json::alternative<Error>("error"),
      json::alternative<SessionEnding>("session_ending"), json::alternative<DevicePolicy>("device_policy"),
      json::alternative<EarlyIce>("early_ice"), json::alternative<Prewarm>("prewarm"),
      json::alternative<RenewAgain>("renew_again"), json::alternative<Resumed>("resumed"));
}

}  // namespace server

/// One text frame of the service; nothing when it is no such message.
std::optional<ServerMessage> parse_server_message_text(std::string_view text);

}  // namespace zelto::wire
