#pragma once

#include "session/view/session_view.hpp"

namespace zelto::session {

inline constexpr std::uint64_t max_sessions = 64;

/// How the pictures of a session flow.
struct VideoQuality {
  std::uint64_t pictures = 0;
  float pictures_per_second = 0;
  std::optional<std::uint64_t> picture_age_ms;
};
constexpr auto json_record(json::Tag<VideoQuality>) {
  return json::record(json::field("pictures", &VideoQuality::pictures),
                      json::field("pictures_per_second", &VideoQuality::pictures_per_second),
                      json::field("picture_age_ms", &VideoQuality::picture_age_ms));
}

/// One session in the list that the application sees.
struct SessionSnapshot : SessionView, SessionCondition {
  Uuid id;                   // from the moment somebody asks for the session
  std::uint32_t peer = 0;    // the number under which the other computer was called
  std::uint32_t device = 0;  // the one to show
  VideoQuality quality;      // worked out anew whenever somebody asks
  std::uint64_t started_at = 0;
  bool unattended_refused = false;
};

constexpr auto json_record(json::Tag<SessionSnapshot>) {
  using T = SessionSnapshot;
  using json::field;
  using json::omitted_when_none;
  return json::record(
      field("id", &T::id), field("session", &T::session), field("peer", &T::peer), field("device", &T::device),
      field("phase", &T::phase), field("message", &T::message), field("consent", &T::consent),
      field("received", &T::received), field("control", &T::control), field("control_pending", &T::control_pending),
      field("clipboard", &T::clipboard), field("files", &T::files),
      field("recording_permitted", &T::recording_permitted), field("recording", &T::recording),
      field("recording_parts", &T::recording_parts), field("displays", &T::displays), field("display", &T::display),
      field("display_all", &T::display_all), field("print_jobs", &T::print_jobs),
      field("host_actions", &T::host_actions), field("signin_id", &T::signin_id), field("host_macs", &T::host_macs),
      field("meeting_offer", &T::meeting_offer), field("cursor_shape", &T::cursor_shape),
      field("peer_features", &T::peer_features), field("joined_session", &T::joined_session),
      field("switched", &T::switched), field("quality", &T::quality),
      field("connection_path", &T::connection_path, omitted_when_none),
      field("connection_protocol", &T::connection_protocol, omitted_when_none),
      field("rtt_ms", &T::rtt_ms, omitted_when_none), field("bitrate_kbps", &T::bitrate_kbps, omitted_when_none),
      field("video_stalled", &T::video_stalled), field("started_at", &T::started_at),
      field("reconnecting", &T::reconnecting), field("reconnect_failed", &T::reconnect_failed),
      field("password_session", &T::password_session), field("unattended_session", &T::unattended_session),
      field("unattended_refused", &T::unattended_refused));
}

}  // namespace zelto::session
