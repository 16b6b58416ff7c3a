#pragma once

#include <map>
#include <memory>
#include <tl/expected.hpp>

#include "base/clock.hpp"
#include "base/uuid.hpp"
#include "host/input/os_input_injector.hpp"
#include "host/input/press_tracker.hpp"
#include "wire/input_packet.hpp"
#include "wire/session_consent.hpp"

namespace zelto::host {

using InputSessionResult = tl::expected<void, InputSessionError>;

/// The viewers whose hands are on this computer: each with the grant that it got, and with what it holds down. All of
/// them share one keyboard and one mouse, so a key is released when the last of them lets go. Blocks, as the computer's
/// input does.
class InputSessions {
public:
  explicit InputSessions(std::unique_ptr<OsInputInjector> injector) : injector_(std::move(injector)) {}

  tl::expected<Uuid, InputSessionError> open(const wire::SessionConsent& grant, BootInstant now);

  /// The session goes on with another grant, and with what it holds.
  InputSessionResult renew(const Uuid& session, const wire::SessionConsent& grant, BootInstant now);

  /// The displays that the next events point at. Fails with an `EngineError`.
  void reach(const std::vector<std::string>& display_ids) { injector_->reach(display_ids); }

  InputSessionResult inject(const Uuid& session, const wire::AuthenticatedPeer& sender, const wire::Input& event,
                            BootInstant now);

  /// Releases the keys of the session that repeat themselves as long as they are down.
  void release_repeated_keys(const Uuid& session);

  /// Ends the grant at once. The session stays known as long as the system refuses to release something that it holds.
  InputSessionResult revoke(const Uuid& session);

  /// Ends all grants. False as long as the system refuses to release something.
  bool revoke_all();

private:
  using Code = PressTracker::Code;

  InputSessionResult press(Code code, const Uuid& session);
  InputSessionResult release(Code code, const Uuid& session);
  InputSessionResult release_all(const Uuid& session);
  InputSessionResult pass_on(const wire::Input& event);

  std::unique_ptr<OsInputInjector> injector_;
  std::map<Uuid, wire::SessionConsent> grants_;
  PressTracker tracker_;
};

}  // namespace zelto::host
