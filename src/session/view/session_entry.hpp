#pragma once

#include <memory>

#include "session/video/video_delivery.hpp"
#include "session/view/picture_flow.hpp"
#include "session/view/session_link.hpp"

namespace zelto::session {

/// A remote session that this computer asked for.
struct SessionEntry : SessionSnapshot {
  explicit SessionEntry(std::uint32_t connection);

  PictureFlow flow{BootClock::now()};
  PasswordLimit password_limit;
  SessionLink link;
  std::shared_ptr<VideoDeliveryState> video = std::make_shared<VideoDeliveryState>();
  bool ended = false;
  Instant message_stays_until;  // though pictures come
};

/// Whether the session runs and its media connection with it.
bool session_entry_is_active(const SessionEntry& entry);

bool session_entry_has_ended(const SessionEntry& entry);

/// Stops the session and takes back what it was allowed.
void close_session_entry(SessionEntry& entry, std::string_view message);

/// The session's media connection begins, so its figures start anew.
void restart_session_entry_clock(SessionEntry& entry, BootInstant now = BootClock::now());

/// So many pictures have come since the clock began.
void update_received_pictures(SessionEntry& entry, std::uint64_t pictures, BootInstant now = BootClock::now());

/// What the application sees of the session now.
SessionSnapshot session_entry_summary(const SessionEntry& entry, const Moment& now);

}  // namespace zelto::session
