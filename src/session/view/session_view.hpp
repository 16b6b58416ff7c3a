#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/uuid.hpp"
#include "session/recording/recording_status.hpp"
#include "session/view/password_limit.hpp"
#include "session/view/phase.hpp"

namespace zelto::session {

/// What the application sees of a session, both in the list of sessions and, for the current one, in the status itself.
struct SessionView {
  Phase phase = Phase::offline;
  std::string message;
  std::optional<Uuid>
      session;  // by which the connection service and both sides know it; it lasts for the whole session
  std::optional<Uuid> consent;
  std::uint64_t received = 0;
  bool control = false;
  bool control_pending = false;
  bool control_known = false;  // the host has said what it allows; not reported
  bool clipboard = false;
  bool files = false;
  bool recording_permitted = false;
  std::optional<RecordingStatus> recording;
  std::vector<std::string> recording_parts;
  std::uint16_t displays = 0;
  std::uint16_t display = 0;
  bool display_all = false;
  std::vector<std::string> print_jobs;
  std::vector<std::string> host_actions;
  std::optional<std::uint32_t> signin_id;
  std::vector<std::string> host_macs;
  std::optional<std::pair<Uuid, std::string>> meeting_offer;
  std::optional<std::string> cursor_shape;
  std::vector<std::string> peer_features;
  bool joined_session = false;
  bool switched = false;

  /// Whether the engine on the other side knows this word.
  bool peer_offers(std::string_view feature) const;

  /// What the host allowed ends, and so does its recording.
  void revoke_grants();

  /// Shows that a session which was told to stop is being cleaned up. False when it is in no phase for that.
  bool show_stopped();
};

/// How a session fares. The status has its own `reconnecting` and `unattended_session`, whichever session it shows.
struct SessionCondition {
  std::optional<std::string> connection_path;
  std::optional<std::string> connection_protocol;
  std::optional<std::uint32_t> rtt_ms;
  std::optional<std::uint32_t> bitrate_kbps;
  bool video_stalled = false;
  bool reconnecting = false;
  bool reconnect_failed = false;
  bool unattended_session = false;
  std::optional<PasswordSession> password_session;  // worked out anew whenever somebody asks
};

}  // namespace zelto::session
