#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "async/queue.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"
#include "session/ending.hpp"
#include "session/maintenance_result.hpp"
#include "session/requests/decision.hpp"
#include "wire/link_id.hpp"
#include "wire/service_records.hpp"
#include "wire/signal.hpp"

namespace zelto::session {

// Where a command names a session, both ids of that session serve: the one that its present connection has at the
// service, and the one that it keeps.
namespace command {

/// Asks another computer for a session, which the list already holds as `entry`.
struct Request {
  std::optional<SecretText> code;  // given by the person there, for one use
  Uuid entry;
  std::uint32_t target = 0;
  bool unattended = false;
};

struct SetUnattended {
  bool enabled = false;
};

/// Looks whether a support provider wants to be paired, or confirms the request.
struct CheckPairing {
  std::optional<Uuid> confirm;
};

/// Which of these computers are online.
struct QueryPresence {
  std::vector<std::uint32_t> connections;
};

/// Prepares a transport for the next session. `asked` by the application, and not by the registration itself.
struct PrewarmTransport {
  bool asked = false;
};
struct StopPrewarm {};

/// What the computer is like, and what became of the last maintenance command.
struct AgentReport {
  std::optional<std::string> inventory;
  DepartedResult result;
};

/// Whether viewers need a one-time code.
struct ChangeSupportCode {
  bool required = false;
};

/// The answer of the person at this computer to a request.
struct Decide {
  Decision decision;
};

/// Ends the session or colleague connection with this id.
struct RemoveColleague {
  Uuid session;
  std::optional<std::uint32_t> viewer = {};  // whom somebody here sends away, if that one came without a question
};

/// Asks again for a session whose host went away.
struct AskAgain {
  Uuid entry;
};

/// Gives a running session new keys and relays.
struct RenewConnection {
  Uuid session;
};

/// A connection has something to tell its peer through the service.
struct PeerSignal {
  wire::LinkId session;
  wire::Signal payload;
};

/// A connection is over.
struct PeerEnded {
  Ending ending;
  wire::LinkId session;
};

struct InviteColleague {
  std::optional<std::uint32_t> device;
  Uuid session;
  std::optional<Uuid> user;
  bool control = false;
};

/// Follows a colleague's invitation; the list already holds the session as `entry`.
struct JoinSession {
  Uuid invitation;
  Uuid entry;
};

struct SwitchSides {
  Uuid session;
};

/// The answer of the person at this computer to a colleague who wants to join.
struct DecideJoin {
  bool accept = false;
  bool control = false;
  Uuid request;
};

}  // namespace command

/// What the application's commands and the connections of sessions ask of the running registration.
using RegistrationCommand =
    std::variant<command::Request, command::SetUnattended, command::CheckPairing, command::QueryPresence,
                 command::PrewarmTransport, command::StopPrewarm, command::AgentReport, command::ChangeSupportCode,
                 command::Decide, command::RemoveColleague, command::AskAgain, command::RenewConnection,
                 command::PeerSignal, command::PeerEnded, command::InviteColleague, command::JoinSession,
                 command::SwitchSides, command::DecideJoin>;

using RegistrationQueue = async::QueueSender<RegistrationCommand>;
inline constexpr std::size_t registration_queue_capacity = 32;

}  // namespace zelto::session
