#include "features/recording/recording_feed.hpp"

#include <memory>

#include "base/error.hpp"

namespace zelto::features {
namespace {

/// What sees the pictures. It goes with the connection's task.
class Feed {
public:
  explicit Feed(const session::LiveConnection& connection)
      : session_(connection.session), video_(connection.video), recordings_(connection.core.recordings) {}

  void see(const session::ReceivedUnit& unit) {
    take_over();
    lease_.feed(unit.annexb, unit.ticks);
  }

  /// From then on the connection before brings nothing more, unless this one fails.
  void take_over() {
    if (lease_) return;
    try {
      lease_ = recordings_->acquire_recording_lease(session_, video_, true);
    } catch (const EngineError&) {
      // The session is ending.
    }
  }

private:
  const std::shared_ptr<session::Session> session_;
  const std::shared_ptr<session::ReceivedVideo> video_;
  const std::shared_ptr<session::RecordingRegistry> recordings_;
  session::RecordingLease lease_;
};

}  // namespace

async::Awaitable<> feed_recording(session::LiveConnection connection) {
  if (!connection.grant.recording) co_return;
  const auto feed = std::make_shared<Feed>(connection);
  connection.video->add_witness([witness = std::weak_ptr(feed)](const session::ReceivedUnit& unit) {
    if (const auto present = witness.lock()) present->see(unit);
  });
  if (connection.video->has_begun()) feed->take_over();
  co_await async::take(connection.session->ended());
}

}  // namespace zelto::features
