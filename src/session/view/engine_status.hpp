#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/product.hpp"
#include "base/secret.hpp"
#include "session/view/session_snapshot.hpp"
#include "wire/service_records.hpp"

namespace zelto::session {

/// The last request of this computer that came to nothing.
struct Refusal {
  std::uint32_t peer = 0;
  std::string message;
  std::uint64_t at = 0;  // seconds since 1970
};
constexpr auto json_record(json::Tag<Refusal>) {
  return json::record(json::field("peer", &Refusal::peer), json::field("message", &Refusal::message),
                      json::field("at", &Refusal::at));
}

/// A colleague who watches the session that this computer hosts, or asks to.
struct SessionSummary {
  Uuid session;
  std::uint32_t connection = 0;
  bool control = false;
  Phase state = Phase::connecting;
};
constexpr auto json_record(json::Tag<SessionSummary>) {
  return json::record(json::field("session", &SessionSummary::session),
                      json::field("connection", &SessionSummary::connection),
                      json::field("control", &SessionSummary::control), json::field("state", &SessionSummary::state));
}

/// A colleague's wish to join, which the person at this computer has to answer.
struct JoinRequest {
  Uuid session;
  std::uint32_t connection = 0;
  std::uint32_t inviter_connection = 0;
  bool control = false;
  bool unattended = false;
};
constexpr auto json_record(json::Tag<JoinRequest>) {
  return json::record(
      json::field("session", &JoinRequest::session), json::field("connection", &JoinRequest::connection),
      json::field("inviter_connection", &JoinRequest::inviter_connection),
      json::field("control", &JoinRequest::control), json::field("unattended", &JoinRequest::unattended));
}

/// A colleague's call to join the session with a host.
struct Invitation {
  Uuid invitation;
  std::uint32_t host = 0;
  Uuid inviter;
  std::uint32_t inviter_connection = 0;
  bool control = false;
  bool unattended = false;
  std::uint64_t expires_at = 0;  // seconds since 1970 by the clock of this computer
};
constexpr auto json_record(json::Tag<Invitation>) {
  return json::record(json::field("invitation", &Invitation::invitation), json::field("host", &Invitation::host),
                      json::field("inviter", &Invitation::inviter),
                      json::field("inviter_connection", &Invitation::inviter_connection),
                      json::field("control", &Invitation::control), json::field("unattended", &Invitation::unattended),
                      json::field("expires_at", &Invitation::expires_at));
}

/// A change of unattended sharing that the connection service has not confirmed yet.
enum class UnattendedChange { enabling, disabling_after_enable, disabling };
constexpr auto json_words(json::Tag<UnattendedChange>) {
  return json::words<UnattendedChange>({{"enabling", UnattendedChange::enabling},
                                        {"disabling_after_enable", UnattendedChange::disabling_after_enable},
                                        {"disabling", UnattendedChange::disabling}});
}

/// What viewers get while nobody sits at this computer.
struct UnattendedDisplay {
  std::string display;
  bool control = false;
};

/// The state of the engine as the application polls it. A new one is that of a new engine.
struct EngineStatus : SessionView, SessionCondition {
  EngineStatus() { message = "Sign in and register this enrolled device to receive connections"; }

  std::optional<Refusal> last_refusal;
  bool controller_only = false;
  std::string platform{product::platform};
  std::optional<std::uint32_t> host;  // the number under which others reach this computer
  std::optional<std::uint32_t> peer;
  std::optional<Uuid> requester;
  bool sharing = false;  // this computer shows its screen
  std::optional<RecordingStatus> previous_recording;
  bool input_access = false;
  bool unattended_enabled = false;
  std::optional<UnattendedChange> unattended_pending;
  std::optional<wire::PairingPrompt> pairing;
  std::optional<std::string> pairing_message;
  bool code_required = false;
  std::optional<SecretText> support_code;
  std::vector<std::uint32_t> online;
  std::vector<SessionSummary> colleagues;
  std::optional<JoinRequest> join_request;
  std::vector<Invitation> invitations;
  std::optional<std::string> invite_message;
  std::vector<SessionSnapshot> sessions;  // put together whenever somebody asks
  std::uint64_t max_sessions = session::max_sessions;
  std::optional<bool> unattended_allowed;

  // Not reported.
  std::optional<UnattendedDisplay> unattended_display;
  PasswordLimit password_limit;  // of the session that this computer hosts
  std::optional<BootInstant> support_code_expiry;

  bool is_offline() const { return phase == Phase::offline || phase == Phase::error; }
};

constexpr auto json_record(json::Tag<EngineStatus>) {
  using T = EngineStatus;
  using json::field;
  using json::omitted_when_none;
  return json::record(
      field("last_refusal", &T::last_refusal), field("controller_only", &T::controller_only),
      field("platform", &T::platform), field("phase", &T::phase), field("message", &T::message),
      field("host", &T::host), field("session", &T::session), field("consent", &T::consent), field("peer", &T::peer),
      field("requester", &T::requester), field("received", &T::received), field("sharing", &T::sharing),
      field("control", &T::control), field("control_pending", &T::control_pending), field("clipboard", &T::clipboard),
      field("files", &T::files), field("recording_permitted", &T::recording_permitted),
      field("recording", &T::recording), field("recording_parts", &T::recording_parts),
      field("previous_recording", &T::previous_recording), field("input_access", &T::input_access),
      field("unattended_enabled", &T::unattended_enabled), field("unattended_pending", &T::unattended_pending),
      field("unattended_session", &T::unattended_session), field("pairing", &T::pairing),
      field("pairing_message", &T::pairing_message), field("code_required", &T::code_required),
      field("support_code", &T::support_code), field("online", &T::online), field("displays", &T::displays),
      field("display", &T::display), field("display_all", &T::display_all), field("print_jobs", &T::print_jobs),
      field("host_actions", &T::host_actions), field("signin_id", &T::signin_id), field("host_macs", &T::host_macs),
      field("meeting_offer", &T::meeting_offer), field("cursor_shape", &T::cursor_shape),
      field("colleagues", &T::colleagues), field("join_request", &T::join_request),
      field("invitations", &T::invitations), field("invite_message", &T::invite_message),
      field("joined_session", &T::joined_session), field("switched", &T::switched),
      field("peer_features", &T::peer_features), field("sessions", &T::sessions),
      field("max_sessions", &T::max_sessions), field("reconnecting", &T::reconnecting),
      field("reconnect_failed", &T::reconnect_failed), field("password_session", &T::password_session),
      field("unattended_allowed", &T::unattended_allowed),
      field("connection_path", &T::connection_path, omitted_when_none),
      field("connection_protocol", &T::connection_protocol, omitted_when_none),
      field("rtt_ms", &T::rtt_ms, omitted_when_none), field("bitrate_kbps", &T::bitrate_kbps, omitted_when_none),
      field("video_stalled", &T::video_stalled));
}

/// Shows a session of the list as the current one.
void apply_session_entry_to_status(EngineStatus& status, const SessionSnapshot& session);

/// Brings a pending change of unattended sharing to its end, as the connection service reports it.
void settle_unattended_status(EngineStatus& status, bool enabled);

}  // namespace zelto::session
