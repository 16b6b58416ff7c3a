#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>

#include "async/stop_flag.hpp"
#include "base/crypto.hpp"
#include "base/uuid.hpp"
#include "session/moment.hpp"
#include "session/parts.hpp"
#include "session/requests/decision.hpp"
#include "session/session_permit.hpp"

namespace zelto::session {

/// What is known of a session when it is accepted, and stays.
struct SessionFacts {
  Uuid peer_id;                  // by which both computers know it to the end
  std::uint32_t connection = 0;  // the number of the other computer
  PublicKey peer_key{};
  bool is_host = false;
  bool is_colleague = false;  // somebody who only watches beside the technician
  Decision grants;            // of the person at the host; at the viewer only what it learned by itself
  BootInstant started = BootClock::now();
};

/// One remote session from its acceptance to its end, however many connections carry it one after the other. Whatever a
/// person would miss if it began anew with the next connection belongs here: each feature hangs a class of its own on
/// the session. Usable from every thread.
class Session {
public:
  static constexpr auto longest_time = std::chrono::hours(8);

  /// `ended` may be a flag that others hold already, who could end the session before it was accepted.
  Session(SessionFacts facts, SessionPermit permit, async::StopFlag ended = {})
      : facts(std::move(facts)), permit_(std::move(permit)), ended_(std::move(ended)) {}

  const SessionFacts facts;

  /// Whether work for the session may go on. A session that has had its time, or whose permit has run out, ends here.
  bool may_continue(const Moment& now = {}) const;

  /// Until when the other computer has proved who it is, in seconds since 1970. Each renewal of its ticket moves it.
  void set_peer_expiry(std::uint64_t unix_time) { peer_expiry_ = unix_time; }

  /// Ends the session for good, with everything that hangs on it.
  void end() const { ended_.raise(); }
  const async::StopFlag& ended() const { return ended_; }
  const SessionPermit& permit() const { return permit_; }

  /// What a feature keeps for this session, made by whoever asks first: `session.part<Chat>()`. It lasts as long as
  /// somebody holds the session. Its constructor asks for no other part.
  template <class Part>
  std::shared_ptr<Part> part() const {
    return parts_.part<Part>();
  }

private:
  const SessionPermit permit_;
  const async::StopFlag ended_;
  std::atomic<std::uint64_t> peer_expiry_ = 0;
  const Parts parts_;
};

}  // namespace zelto::session
