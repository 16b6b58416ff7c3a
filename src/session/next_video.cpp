#include "session/next_video.hpp"

#include "base/error.hpp"

namespace zelto::session {
namespace {

/// Where the video of a session comes from, and the id under which it is delivered.
struct VideoSource {
  std::shared_ptr<VideoDeliveryState> delivery;
  Uuid session;
};

/// Nothing when the session has no video now. A session that was stopped gives up what is left of it.
std::optional<VideoSource> find_video(EngineSharedState& shared, const Uuid& session) {
  const SessionEntry* entry = find_session_entry(shared.sessions, session);
  const auto& delivery = entry != nullptr ? entry->video : shared.video;
  const bool has_stopped = entry != nullptr ? session_entry_has_ended(*entry) : shared.link.has_stopped_media();
  if (shared.stopping.is_raised() || has_stopped) {
    if (delivery) delivery->reset_video_delivery();
    return std::nullopt;
  }
  if (entry != nullptr) {
    if (!entry->session || entry->phase != Phase::active) return std::nullopt;
    return VideoSource{delivery, *entry->session};
  }
  if (shared.status.session != session || shared.status.phase != Phase::active) return std::nullopt;
  require(delivery != nullptr, "Video is closed");
  return VideoSource{delivery, session};
}

}  // namespace

async::Awaitable<ByteBlock> take_next_video(EngineCore core, Uuid session, bool compressed) {
  std::optional<VideoSource> source;
  {
    const auto shared = co_await core.shared->lock();
    source = find_video(*shared, session);
  }
  if (!source) co_return ByteBlock();
  source->delivery->set_video_output_compressed(source->session, compressed);
  co_return co_await source->delivery->wait_for_video_output(source->session, std::chrono::milliseconds(50));
}

}  // namespace zelto::session
