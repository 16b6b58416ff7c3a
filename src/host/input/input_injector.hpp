#pragma once

#include <memory>

#include "async/awaitable.hpp"
#include "async/mutex.hpp"
#include "async/unfinished.hpp"
#include "host/input/input_sessions.hpp"

namespace zelto::host {

/// The one way from remote hands to this computer. Its work happens on threads that may block, in the order in which it
/// was asked for, so a session goes on while a long text is typed. A task that gives up waiting does not stop the work
/// that has begun.
class HostInputInjector {
public:
  /// Counts as unfinished until everything that it pressed is released.
  HostInputInjector(std::unique_ptr<OsInputInjector> injector, const async::Unfinished& unfinished);

  /// Lets go of everything, without waiting for that. When the system refuses to release something it is asked again,
  /// or others could not use that key.
  ~HostInputInjector();
  HostInputInjector(const HostInputInjector&) = delete;
  HostInputInjector& operator=(const HostInputInjector&) = delete;

  async::Awaitable<tl::expected<Uuid, InputSessionError>> open_input_session(wire::SessionConsent grant);

  /// The session goes on with the grant and the displays of whichever of its connections the packet came by, and with
  /// what it holds.
  async::Awaitable<InputSessionResult> inject_input_for_session(Uuid session, wire::SessionConsent grant,
                                                                wire::AuthenticatedPeer sender,
                                                                std::vector<std::string> display_ids,
                                                                wire::Input packet);

  /// For the time when nobody knows whether the viewer still holds them.
  async::Awaitable<> release_repeated_keys(Uuid session);

private:
  using Sessions = async::Locked<InputSessions>;
  struct Kept;

  std::shared_ptr<Sessions> sessions_;
};

}  // namespace zelto::host
