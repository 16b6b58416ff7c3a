#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/product.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"

namespace zelto::session {

/// What the application sees of a session, both in the list of sessions and, for the current one, in the status itself.
struct SessionView {
  std::string phase;
  std::string message;
  std::optional<Uuid> session;
  std::optional<Uuid> consent;
  std::uint64_t received = 0;
  bool control = false;
  bool control_pending = false;
  bool clipboard = false;
  bool files = false;
  bool recording_permitted = false;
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
};

/// The state of the engine as the application polls it.
struct EngineStatus : SessionView {
  EngineStatus() {
    phase = "offline";
    message = "Sign in and register this enrolled device to receive connections";
  }

  bool controller_only = false;
  std::string platform{product::platform};
  std::optional<std::uint32_t> host;  // the number under which others reach this computer
  std::optional<std::uint32_t> peer;
  std::optional<Uuid> requester;
  bool sharing = false;
  bool input_access = false;
  bool unattended_enabled = false;
  bool unattended_session = false;
  std::optional<std::string> pairing_message;
  bool code_required = false;
  std::optional<SecretText> support_code;
  std::vector<std::uint32_t> online;
  std::optional<std::string> invite_message;
  std::uint64_t max_sessions = 64;
  bool reconnecting = false;
  bool reconnect_failed = false;
  std::optional<bool> unattended_allowed;
  std::optional<std::string> connection_path;
  std::optional<std::string> connection_protocol;
  std::optional<std::uint32_t> rtt_ms;
  std::optional<std::uint32_t> bitrate_kbps;
  bool video_stalled = false;

  bool is_offline() const { return phase == "offline" || phase == "error"; }
};

}  // namespace zelto::session
