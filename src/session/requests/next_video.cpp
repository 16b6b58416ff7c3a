/*
 * Finds the watched session under the state lock and waits up to 50 ms for its output after
 * releasing it, so a missing picture does not hold up other requests.
 */
#include "session/requests/next_video.hpp"

namespace zelto::session {

async::Awaitable<ByteBlock> take_next_video(EngineCore core, Uuid session, bool compressed) {
  std::shared_ptr<VideoDeliveryState> video;
  {
    const auto shared = co_await core.shared->lock();
    const SessionEntry* const watched = shared->find_watched_session(session);
    if (watched == nullptr || !watched->session) co_return ByteBlock();
    video = watched->video;
    session = *watched->session;
  }
  video->set_video_output_compressed(session, compressed);
  co_return co_await video->wait_for_video_output(session, std::chrono::milliseconds(50));
}

}  // namespace zelto::session
