#include "features/recording/recording_feed.hpp"

#include <chrono>
#include <memory>
#include <utility>

#include "base/error.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;

// So long a recording waits for the session's next connection.
constexpr Duration patience = 30s, between_renewals = 8s;
constexpr Duration between_looks = 400ms;

/// What sees the pictures. It may outlive the task, but then it brings nothing more.
class Feed {
public:
  explicit Feed(const session::LiveConnection& connection)
      : session_(connection.session), recordings_(connection.core.recordings) {}

  void see(const session::ReceivedUnit& unit) {
    take_over();
    lease_.feed(unit.annexb, unit.ticks, static_cast<std::uint16_t>(unit.width),
                static_cast<std::uint16_t>(unit.height));
  }

  /// From then on the connection before brings nothing more.
  void take_over() {
    if (lease_ || is_over_) return;
    try {
      lease_ = recordings_->acquire_recording_lease(
          session_->facts.peer_id,
          [session = std::weak_ptr<session::Session>(session_)] {
            const auto held = session.lock();  // what is known of a recording outlives its session
            return held && held->may_continue();
          },
          true);
      renew();
    } catch (const EngineError&) {
      is_over_ = true;  // the session is ending
    }
  }

  bool wants_keyframe() const { return lease_.wants_keyframe(); }
  void renew() const {
    if (lease_) recordings_->extend_recording_lease(session_->facts.peer_id, patience);
  }

  void end() {
    is_over_ = true;
    lease_ = {};
  }

private:
  const std::shared_ptr<session::Session> session_;
  const std::shared_ptr<session::RecordingRegistry> recordings_;
  session::RecordingLease lease_;
  bool is_over_ = false;
};

}  // namespace

async::Awaitable<> feed_recording(session::LiveConnection connection) {
  if (!connection.grant.recording) co_return;
  const auto feed = std::make_shared<Feed>(connection);
  const std::shared_ptr<void> end(nullptr, [feed](void*) { feed->end(); });
  connection.video->add_witness([feed](const session::ReceivedUnit& unit) { feed->see(unit); });
  if (connection.video->has_begun()) feed->take_over();
  Instant next_renewal = SteadyClock::now() + between_renewals;
  while (true) {
    co_await async::sleep_for(between_looks);
    if (feed->wants_keyframe()) connection.video->request_key_frame();
    if (SteadyClock::now() < next_renewal) continue;
    feed->renew();
    next_renewal = SteadyClock::now() + between_renewals;
  }
}

}  // namespace zelto::features
