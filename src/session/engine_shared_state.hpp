#pragma once

#include <memory>

#include "async/mutex.hpp"
#include "session/engine_status.hpp"
#include "session/registration_command.hpp"
#include "session/session_registry.hpp"

namespace zelto::session {

/// A running session whose picture this computer shows.
struct ViewedSession {
  SessionView& view;
  SessionLink& link;
};

/// What the commands, the registration and the sessions of one engine share. Its lock is never held while waiting for a
/// queue, an answer or a picture.
struct EngineSharedState {
  EngineStatus status;  // with the main session in it; those that this computer asked for stand in the list
  SessionRegistry sessions;

  std::uint64_t generation = 0;  // counts the registrations
  async::StopFlag stopping;      // the present registration and everything that hangs on it
  async::QueueSender<RegistrationCommand> commands;

  // What the main session holds. `linked_session` is the one that it belongs to.
  std::optional<Uuid> linked_session;
  SessionLink link;
  std::shared_ptr<VideoDeliveryState> video;  // there while this computer is registered

  /// One of the list or else the main session. Nothing while it does not run.
  std::optional<ViewedSession> find_viewed_session(const Uuid& id);

  /// Gives up what belonged to the main session when the status holds another one now, or none.
  void follow_session_change();
};

}  // namespace zelto::session
