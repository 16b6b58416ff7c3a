/*
 * Decides which events of several viewers reach the one keyboard and mouse. An event passes if its
 * session has a current grant that matches the sender; presses and releases then go through the
 * tracker, which tells whether the system has to hear of them, and other events go straight to the
 * injector. The tracker is told after the system has agreed, so it keeps what is really down.
 * Revoking closes the grant first and forgets the session once nothing is held.
 */
#include "host/input/input_sessions.hpp"

#include <optional>
#include <utility>

#include "base/overloaded.hpp"

namespace zelto::host {
namespace {

using Code = PressTracker::Code;
namespace input = wire::input;

constexpr std::size_t most_sessions = 32;

/// What an event presses or releases. A click counts as any other use of its button: a viewer may press with the one
/// and release with the other.
std::optional<Code> code_of(const wire::Input& event) {
  using Found = std::optional<Code>;
  // Text, wheel and pointer events hold nothing down, so they have no code and bypass the tracker.
  return std::visit(Overloaded{
                        [](const input::Key& key) -> Found { return Code{Code::Kind::key, key.usage}; },
                        [](const input::Button& button) -> Found { return Code{Code::Kind::button, button.button}; },
                        [](const input::ButtonClick& click) -> Found { return Code{Code::Kind::button, click.button}; },
                        [](const auto&) -> Found { return std::nullopt; },
                    },
                    event);
}

// A click comes back as a plain button event, so its click count does not reach the injector.
wire::Input event_for(Code code, bool down) {
  if (code.kind == Code::Kind::key) return input::Key{code.number, down};
  return input::Button{static_cast<std::uint8_t>(code.number), down};
}

}  // namespace

tl::expected<Uuid, InputSessionError> InputSessions::open(const wire::SessionConsent& grant, BootInstant now) {
  if (!grant.input_allowed(now)) return tl::unexpected(NoActiveGrant{});
  // Revoked sessions that still wait for a release count towards the 32 as well.
  if (grants_.size() >= most_sessions) return tl::unexpected(CapacityReached{});
  const Uuid session = Uuid::random();
  grants_.insert_or_assign(session, grant);
  return session;
}

InputSessionResult InputSessions::renew(const Uuid& session, const wire::SessionConsent& grant, BootInstant now) {
  const auto known = grants_.find(session);
  if (known == grants_.end() || !grant.input_allowed(now)) return tl::unexpected(NoActiveGrant{});
  // The tracker knows holders by session id, so keys that are down stay with the session under its
  // new grant.
  known->second = grant;
  return {};
}

InputSessionResult InputSessions::inject(const Uuid& session, const wire::AuthenticatedPeer& sender,
                                         const wire::Input& event, BootInstant now) {
  const auto grant = grants_.find(session);
  // Releases need a current grant too. After it has run out, `release_repeated_keys` and `revoke`
  // can still let go, since they do not ask for one.
  if (grant == grants_.end() || !grant->second.input_allowed(now) || !grant->second.matches_peer(sender, now)) {
    return tl::unexpected(NoActiveGrant{});
  }
  if (wire::input_event_is_invalid(event)) return tl::unexpected(InvalidEvent{});
  if (std::holds_alternative<input::ReleaseAll>(event)) return release_all(session);
  if (const auto code = code_of(event)) return is_release(event) ? release(*code, session) : press(*code, session);
  return pass_on(event);
}

void InputSessions::release_repeated_keys(const Uuid& session) {
  constexpr std::uint16_t first_modifier = 224;
  // Modifiers start at usage 224: a held 4 (the letter A) is released, while 225 (left Shift) and
  // mouse buttons stay down. A refused release stays with the tracker for a later try.
  for (const Code code : tracker_.held_by(session)) {
    if (code.kind == Code::Kind::key && code.number < first_modifier) release(code, session);
  }
}

InputSessionResult InputSessions::revoke(const Uuid& session) {
  const auto grant = grants_.find(session);
  // An unknown session counts as revoked, so a repeated call does no harm.
  if (grant == grants_.end()) return {};
  // Closed before the releases, so that a session which has to stay for pending ones can inject
  // nothing more.
  grant->second.close();
  release_all(session);
  if (const std::size_t pending = tracker_.held_by(session).size(); pending > 0) {
    return tl::unexpected(ReleasesPending{pending});
  }
  grants_.erase(grant);
  return {};
}

bool InputSessions::revoke_all() {
  // Steps on before the call, because `revoke` may erase the current entry; a map keeps its other
  // iterators valid. The id is copied so that it does not refer into the erased entry.
  for (auto next = grants_.begin(); next != grants_.end();) revoke(Uuid((next++)->first));
  return grants_.empty();
}

InputSessionResult InputSessions::press(Code code, const Uuid& session) {
  // A key that another session already holds is not sent again, but this session is still noted as
  // a holder. A refused press returns before the note, so it is not held.
  if (tracker_.press_reaches_system(code, session)) {
    if (const auto pressed = pass_on(event_for(code, true)); !pressed) return pressed;
  }
  tracker_.note_press(code, session);
  return {};
}

InputSessionResult InputSessions::release(Code code, const Uuid& session) {
  // A key that the session does not hold, or that another one still holds, is not sent, and the
  // release succeeds. When the system refuses, the note is skipped and the key can be released
  // later.
  if (tracker_.release_reaches_system(code, session)) {
    if (const auto released = pass_on(event_for(code, false)); !released) return released;
  }
  tracker_.note_release(code, session);
  return {};
}

/// Tries everything and gives the first failure. What failed stays held.
InputSessionResult InputSessions::release_all(const Uuid& session) {
  InputSessionResult result;
  for (const Code code : tracker_.held_by(session)) {
    const auto released = release(code, session);
    if (result) result = released;
  }
  return result;
}

InputSessionResult InputSessions::pass_on(const wire::Input& event) {
  return injector_->inject(event).map_error([](const OsInputError& error) { return InputSessionError(error); });
}

}  // namespace zelto::host
