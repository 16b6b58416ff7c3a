#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>

#include "base/clock.hpp"
#include "base/crypto.hpp"
#include "base/uuid.hpp"

namespace zelto::registration {

/// A session that this computer asks for, until the service answers.
struct PendingRequest {
  Uuid entry;  // its place in the list of sessions
  std::uint32_t target = 0;
  bool unattended = false;
  bool joins = false;                        // the session of a colleague
  bool cancelled = false;                    // by the person, after it was sent
  std::optional<PublicKey> device_key = {};  // of the target; the request is sent when it is known
  BootInstant sent_at = {};
};

/// The service answers the requests in the order in which they were sent, and does not name them.
class PendingRequests {
public:
  /// One whose computer is still being looked up.
  void prepare(PendingRequest request) { requests_.push_back(std::move(request)); }
  void mark_sent(const Uuid& entry, const PublicKey& device_key, BootInstant now);
  void drop(const Uuid& entry);

  std::optional<PendingRequest> take_oldest_sent();

  void cancel(const Uuid& entry);
  bool has_target(std::uint32_t connection) const;
  /// Whether an answer has been lost, so that all later ones would be taken for those to other requests.
  bool waits_in_vain(BootInstant now) const;
  std::size_t size() const { return requests_.size(); }

private:
  std::deque<PendingRequest> requests_;
};

/// The keys of computers that were looked up a moment ago.
class KnownDevices {
public:
  void remember(std::uint32_t connection, const PublicKey& key, BootInstant now) { devices_[connection] = {key, now}; }
  std::optional<PublicKey> find(std::uint32_t connection, BootInstant now) const;

private:
  std::map<std::uint32_t, std::pair<PublicKey, BootInstant>> devices_;
};

/// What to do about a session whose host went away.
enum class RepeatStep { wait, repeat, finish, give_up };

/// `is_pending` tells whether a request for it is open, `repeated` how long ago the last one was.
RepeatStep ask_again_step(bool is_connected, bool is_pending, Duration age, std::optional<Duration> repeated);

}  // namespace zelto::registration
