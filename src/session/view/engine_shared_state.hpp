#pragma once

#include <memory>

#include "async/cell.hpp"
#include "async/mutex.hpp"
#include "async/task.hpp"
#include "backend/enrollment.hpp"
#include "session/registration_command.hpp"
#include "session/view/engine_status.hpp"
#include "session/view/session_registry.hpp"

namespace zelto::session {

/// As what this computer is registered.
enum class RegistrationKind { attended, startup_host, support_host };

/// A session of this computer: one that it watches stands in the list, the one that it hosts in the status.
struct SessionPlace {
  SessionView& view;
  SessionCondition& condition;
  SessionLink& link;
  SessionEntry* watched;  // none for the one that is hosted
};

/// What the commands, the registration and the sessions of one engine share. Its lock is never held while waiting for a
/// queue, an answer or a picture.
struct EngineSharedState {
  EngineStatus status;  // with the session that this computer hosts; those that it asked for stand in the list
  SessionRegistry sessions;

  std::uint64_t generation = 0;                      // counts the registrations
  async::StopFlag stopping;                          // the present registration and everything that hangs on it
  async::QueueSender<RegistrationCommand> commands;  // there from the beginning of a registration to its end
  RegistrationKind registered_as = RegistrationKind::attended;
  std::optional<backend::DeviceEnrollment> support_enrollment;  // of a support host
  async::Task<> supervisor;                                     // keeps the registration going
  async::Task<> support_worker;
  async::Cell<bool> cleaning_up{false};  // while this computer goes offline with everything that hung on it

  // What the hosted session holds. `linked_session` is the one that it belongs to.
  std::optional<Uuid> linked_session;
  SessionLink link;

  /// By either of its ids, whatever its state.
  std::optional<SessionPlace> find_session(const Uuid& id);
  /// Nothing while it does not run.
  std::optional<SessionPlace> find_active_session(const Uuid& id);
  /// One that runs and whose picture is shown here.
  SessionEntry* find_watched_session(const Uuid& id);

  /// Takes the registration out, with all its sessions. The status is left to the caller.
  void end_registration(std::string_view message);

  /// Gives up what belonged to the hosted session when the status holds another one now, or none.
  void follow_session_change();
};

}  // namespace zelto::session
