#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <string_view>

#include "async/awaitable.hpp"
#include "async/mutex.hpp"
#include "async/notifier.hpp"
#include "async/parker.hpp"
#include "session/video/video_output.hpp"

namespace zelto::session {

/// Where the video of one session waits for the application: the newest picture or, for an application that decodes
/// itself, all packets in their order.
///
/// The media connection of a session is replaced now and then. The new one is announced; its first record ends the old
/// one, and the application sees the numbers of the records go on.
class VideoDeliveryState {
public:
  void begin_video_delivery(const Uuid& session);

  /// Announces the session's next media connection.
  void attach_video_session_alias(const Uuid& session, const wire::LinkId& next_stream);

  void set_video_output_compressed(const Uuid& session, bool compressed);
  bool video_output_is_compressed();
  /// Notified when the application has changed that. What it gets next has to begin anew.
  async::Notifier& output_changed() { return output_changed_; }

  /// Whether another connection shows the session's pictures. What this one still brings is dropped.
  bool is_replaced(const wire::LinkId& stream);

  /// False when the application has fallen too far behind. Then all packets are gone, this one too, and the next one
  /// that helps is a keyframe.
  bool queue_compressed_video_packet(VideoOutput packet);

  void store_latest_video_picture(VideoOutput picture);

  /// Empty when there is nothing.
  ByteBlock take_next_video_output(const Uuid& session);

  /// The same, but waits until there is something or the time is over. It returns at once when the session is not the
  /// one that is delivered.
  async::Awaitable<ByteBlock> wait_for_video_output(Uuid session, Duration longest_wait);

  /// Ends the present session.
  void reset_video_delivery();

  /// The same for good.
  void close_video_delivery();

private:
  struct Contents {
    std::deque<ByteBlock> packets;
    std::size_t queued_bytes = 0;
    ByteBlock latest_picture;
    std::uint64_t sequence_base = 0;  // added to the numbers of the present stream
    std::uint64_t last_sequence = 0;
    std::optional<Uuid> session_id;
    std::optional<wire::LinkId> stream_id;
    std::optional<wire::LinkId> pending_stream_id;
    bool closed = false;
    bool compressed = false;

    bool serves(const Uuid& session) const { return !closed && session_id == session; }
    bool is_replaced(const wire::LinkId& stream) const {
      return stream_id && stream_id != stream && pending_stream_id != stream;
    }
    std::string_view admit_video_output(VideoOutput& output);
  };

  /// Records that are no longer wanted. They are wiped, which takes a while, so they go when the lock is free again.
  struct Dropped {
    std::deque<ByteBlock> packets;
    ByteBlock picture;
  };
  static void drop_packets(Contents& contents, Dropped& dropped);
  static void end_session(Contents& contents, Dropped& dropped);

  template <class Change>
  void change(Change change);
  template <class Change>
  void change_unless_failed(Change change);

  struct NextOutput;
  std::optional<ByteBlock> try_take(const Uuid& session);

  async::Guarded<Contents> contents_;
  async::WatchList watchers_;
  async::Notifier output_changed_;
};

}  // namespace zelto::session
