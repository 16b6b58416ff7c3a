#include "session/video/video_delivery.hpp"

#include <limits>
#include <utility>

#include "async/race.hpp"
#include "base/error.hpp"

namespace zelto::session {
namespace {

constexpr std::size_t max_packets = 90;
constexpr std::size_t max_queued_bytes = 12'582'912;

constexpr const char* state_failed = "Video state failed";
constexpr std::string_view session_stopped = "This video session has stopped";
constexpr std::string_view sequence_exhausted = "Video sequence exhausted";

}  // namespace

/// Gives the record its number for the application, or says why it is not wanted. Nothing changes in that case.
std::string_view VideoDeliveryState::Contents::admit_video_output(VideoOutput& output) {
  if (!serves(output.session_id)) return session_stopped;
  const bool is_present_stream = stream_id == output.stream_id;
  const bool is_announced_stream = !is_present_stream && pending_stream_id == output.stream_id;
  const bool is_first_stream = !stream_id && output.stream_id == output.session_id;
  if (!is_present_stream && !is_announced_stream && !is_first_stream) return session_stopped;

  const auto sequence = record_sequence(output.record);
  if (!sequence) return sequence_exhausted;
  constexpr std::uint64_t largest = std::numeric_limits<std::uint64_t>::max();
  std::uint64_t base = is_announced_stream ? last_sequence : sequence_base;
  if (*sequence <= largest - base && *sequence + base <= last_sequence) base = last_sequence;
  if (*sequence > largest - base) return sequence_exhausted;

  stream_id = output.stream_id;
  if (is_announced_stream) pending_stream_id.reset();
  sequence_base = base;
  last_sequence = base + *sequence;
  set_record_sequence(output.record, last_sequence);
  return {};
}

void VideoDeliveryState::drop_packets(Contents& contents, Dropped& dropped) {
  dropped.packets.swap(contents.packets);
  contents.queued_bytes = 0;
}

void VideoDeliveryState::end_session(Contents& contents, Dropped& dropped) {
  drop_packets(contents, dropped);
  dropped.picture = std::move(contents.latest_picture);
  contents.session_id.reset();
  contents.stream_id.reset();
  contents.pending_stream_id.reset();
}

/// What the change refuses is thrown when the lock is free again: thrown before, it would count as a failure in the
/// middle of a change.
template <class Change>
void VideoDeliveryState::change(Change change) {
  Dropped dropped;
  std::string_view refusal;
  {
    const auto contents = contents_.lock(state_failed);
    refusal = change(*contents, dropped);
  }
  require(refusal.empty(), refusal);
}

template <class Change>
void VideoDeliveryState::change_unless_failed(Change change) {
  try {
    this->change([&](Contents& contents, Dropped& dropped) {
      change(contents, dropped);
      return std::string_view();
    });
  } catch (const EngineError&) {
    // Whoever needs the video hears of it.
  }
}

void VideoDeliveryState::begin_video_delivery(const Uuid& session) {
  change([&](Contents& contents, Dropped& dropped) -> std::string_view {
    if (contents.closed) return "Video delivery is closed";
    end_session(contents, dropped);
    contents.session_id = session;
    contents.compressed = false;
    contents.sequence_base = contents.last_sequence = 0;
    return {};
  });
}

void VideoDeliveryState::attach_video_session_alias(const Uuid& session, const wire::LinkId& next_stream) {
  change([&](Contents& contents, Dropped&) {
    if (!contents.serves(session)) return session_stopped;
    contents.pending_stream_id = next_stream;
    return std::string_view();
  });
}

void VideoDeliveryState::set_video_output_compressed(const Uuid& session, bool compressed) {
  bool is_new = false;
  change_unless_failed([&](Contents& contents, Dropped& dropped) {
    is_new = contents.session_id == session && contents.compressed != compressed;
    if (!is_new) return;
    contents.compressed = compressed;
    drop_packets(contents, dropped);
    // The last picture stays in view until the first packet can be shown.
    if (!compressed) dropped.picture = std::move(contents.latest_picture);
  });
  if (is_new) output_changed_.notify();
}

bool VideoDeliveryState::video_output_is_compressed() {
  bool compressed = false;
  change_unless_failed([&](const Contents& contents, Dropped&) { compressed = contents.compressed; });
  return compressed;
}

bool VideoDeliveryState::is_replaced(const wire::LinkId& stream) {
  bool replaced = false;
  change_unless_failed([&](const Contents& contents, Dropped&) { replaced = contents.is_replaced(stream); });
  return replaced;
}

bool VideoDeliveryState::queue_compressed_video_packet(VideoOutput packet) {
  bool keeps_up = true;
  change([&](Contents& contents, Dropped& dropped) {
    if (contents.is_replaced(packet.stream_id)) return std::string_view();
    const std::string_view refusal = contents.admit_video_output(packet);
    if (!refusal.empty() || !contents.compressed) return refusal;
    const std::size_t bytes = contents.queued_bytes + packet.record.size();
    keeps_up = contents.packets.size() < max_packets && bytes <= max_queued_bytes;
    if (keeps_up) {
      contents.packets.push_back(std::move(packet.record));
      contents.queued_bytes = bytes;
      dropped.picture = std::move(contents.latest_picture);
    } else {
      drop_packets(contents, dropped);
    }
    return refusal;
  });
  if (keeps_up) watchers_.wake_all();
  return keeps_up;
}

void VideoDeliveryState::store_latest_video_picture(VideoOutput picture) {
  change([&](Contents& contents, Dropped&) {
    if (contents.is_replaced(picture.stream_id)) return std::string_view();
    const std::string_view refusal = contents.admit_video_output(picture);
    if (refusal.empty()) std::swap(contents.latest_picture, picture.record);
    return refusal;
  });
  watchers_.wake_all();
}

/// Nothing while there is something to wait for.
std::optional<ByteBlock> VideoDeliveryState::try_take(const Uuid& session) {
  const auto contents = contents_.lock(state_failed);
  if (!contents->serves(session)) return ByteBlock();
  if (!contents->packets.empty()) {
    ByteBlock packet = std::move(contents->packets.front());
    contents->packets.pop_front();
    contents->queued_bytes -= packet.size();
    return packet;
  }
  if (contents->latest_picture.empty()) return std::nullopt;
  return std::move(contents->latest_picture);
}

ByteBlock VideoDeliveryState::take_next_video_output(const Uuid& session) {
  return try_take(session).value_or(ByteBlock());
}

struct VideoDeliveryState::NextOutput {
  using value_type = ByteBlock;
  VideoDeliveryState& state;
  const Uuid& session;
  std::optional<ByteBlock> try_take() const { return state.try_take(session); }
  async::WatchList* watchers() const { return &state.watchers_; }
};

async::Awaitable<ByteBlock> VideoDeliveryState::wait_for_video_output(Uuid session, Duration longest_wait) {
  const NextOutput next{*this, session};
  auto ready = co_await async::race(next, async::after(longest_wait));
  co_return ready.index() == 0 ? std::get<0>(std::move(ready)) : ByteBlock();
}

void VideoDeliveryState::reset_video_delivery() {
  change_unless_failed([](Contents& contents, Dropped& dropped) {
    end_session(contents, dropped);
    contents.compressed = false;
  });
  watchers_.wake_all();
}

void VideoDeliveryState::close_video_delivery() {
  change_unless_failed([](Contents& contents, Dropped& dropped) {
    end_session(contents, dropped);
    contents.closed = true;
  });
  watchers_.wake_all();
}

}  // namespace zelto::session
