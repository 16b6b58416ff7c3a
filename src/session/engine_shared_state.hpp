#pragma once

#include <memory>

#include "async/cell.hpp"
#include "async/mutex.hpp"
#include "async/task.hpp"
#include "backend/enrollment.hpp"
#include "session/engine_status.hpp"
#include "session/registration_command.hpp"
#include "session/session_registry.hpp"

namespace zelto::session {

/// As what this computer is registered.
enum class RegistrationKind { attended, startup_host, support_host };

/// A running session, on either side of it.
struct ActiveSession {
  SessionView& view;
  SessionLink& link;
};

/// What the commands, the registration and the sessions of one engine share. Its lock is never held while waiting for a
/// queue, an answer or a picture.
struct EngineSharedState {
  EngineStatus status;  // with the main session in it; those that this computer asked for stand in the list
  SessionRegistry sessions;

  std::uint64_t generation = 0;                      // counts the registrations
  async::StopFlag stopping;                          // the present registration and everything that hangs on it
  async::QueueSender<RegistrationCommand> commands;  // there from the beginning of a registration to its end
  RegistrationKind registered_as = RegistrationKind::attended;
  std::optional<backend::DeviceEnrollment> support_enrollment;  // of a support host
  async::Task<> supervisor;                                     // keeps the registration going
  async::Task<> support_worker;
  async::Cell<bool> cleaning_up{false};  // while this computer goes offline with everything that hung on it

  // What the main session holds. `linked_session` is the one that it belongs to.
  std::optional<Uuid> linked_session;
  SessionLink link;
  std::shared_ptr<VideoDeliveryState> video;  // there while this computer is registered

  /// One of the list or else the main session. Nothing while it does not run.
  std::optional<ActiveSession> find_active_session(const Uuid& id);
  /// The same, if this computer shows its picture.
  std::optional<ActiveSession> find_viewed_session(const Uuid& id);

  /// Takes the registration out, with all its sessions. The status is left to the caller.
  void end_registration(std::string_view message);

  /// Gives up what belonged to the main session when the status holds another one now, or none.
  void follow_session_change();
};

}  // namespace zelto::session
