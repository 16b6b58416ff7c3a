#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/queue.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"
#include "session/owner_thread.hpp"
#include "session/recording_status.hpp"

namespace zelto::session {

/// A piece of received video on its way into a recording.
struct RecordingFrame {
  SecretBytes access_unit;
  Instant arrived;
  std::uint64_t media_time = 0;  // in ticks of 90 kHz
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  std::uint64_t lease = 0;   // another one means that another connection brings the video now
  bool follows_gap = false;  // the frames before it are lost, since the writer did not keep up
};

/// What a recording and its writer tell each other.
struct RecordingProgress {
  async::Cell<RecordingStatus> status{RecordingStatus{RecordingPhase::waiting_for_video}};
  async::Cell<std::optional<Instant>> stop_requested_at{std::nullopt};
  async::Cell<std::vector<std::filesystem::path>> parts{{}};  // the files that are finished
  std::atomic<bool> wants_keyframe = false;
  std::atomic<bool> partial = false;  // it was too slow, so some of the video is missing
};

/// Writes the frames into a file until there are no more, on a thread of its own. In the end it sets the status.
using RecordingWriter = std::function<async::Awaitable<>(
    async::QueueReceiver<RecordingFrame> frames, std::filesystem::path target, std::shared_ptr<RecordingProgress>)>;

class RecordingRegistry;

/// The right of one connection to bring the video of a recorded session. When it goes, the recording ends, unless the
/// session may get another connection.
class RecordingLease {
public:
  RecordingLease() = default;
  RecordingLease(std::shared_ptr<RecordingRegistry> registry, std::uint64_t token)
      : registry_(std::move(registry)), token_(token) {}
  RecordingLease(RecordingLease&& other) noexcept = default;
  RecordingLease& operator=(RecordingLease&& other) noexcept;
  ~RecordingLease() { release(); }

  explicit operator bool() const { return registry_ != nullptr; }

  /// Whether the recording waits for a keyframe.
  bool wants_keyframe() const;

  /// Never waits. While the writer does not keep up, frames are left out, and after some seconds the recording ends.
  void feed(BytesView access_unit, std::uint64_t media_time, std::uint16_t width, std::uint16_t height) const;

private:
  void release();

  std::shared_ptr<RecordingRegistry> registry_;
  std::uint64_t token_ = 0;
};

/// The sessions that may be recorded, and their recordings. Failures are thrown as `EngineError`.
class RecordingRegistry : public std::enable_shared_from_this<RecordingRegistry> {
public:
  using Permission = std::function<bool()>;

  /// Lets a connection bring the session's video. With `take_over` it goes on with a recording that another connection
  /// has begun. `permission` is asked again and again.
  RecordingLease acquire_recording_lease(const Uuid& session, Permission permission, bool take_over);

  /// So long a recording waits for the next connection of its session, when the present one goes.
  void extend_recording_lease(const Uuid& session, Duration duration);

  void start_session_recording(const Uuid& session, const std::filesystem::path& target, RecordingWriter writer);
  void stop_session_recording(const Uuid& session);
  bool recording_may_start(const Uuid& session);

  /// How the recording of a session stands; nothing when the session may not be recorded.
  std::optional<RecordingStatus> recording_status_for_session(const Uuid& session);
  std::vector<std::string> recording_entry_texts(const Uuid& session);

  /// The last recording, whatever became of its session.
  std::optional<RecordingStatus> current_recording_status();

  /// Has every recording finish its file, and waits for that.
  async::Awaitable<> finish_all(Duration limit = std::chrono::seconds(20));

private:
  friend class RecordingLease;

  struct Entry {
    Uuid session;
    std::uint64_t token = 0;
    Permission permission;
    std::optional<Instant> deadline;              // until then it waits for another connection
    async::QueueSender<RecordingFrame> frames;    // while it records
    std::optional<Instant> late_since;            // while the writer has not caught up
    bool has_lost_frames = false;                 // since the last one that it got
    std::shared_ptr<RecordingProgress> progress;  // from the first recording on
  };
  using Entries = std::vector<Entry>;

  static void stop_recording_entry(Entry& entry);
  static void leave_out_frame(Entry& entry);
  static Entry* find_lease(Entries& entries, std::uint64_t token);

  static async::Awaitable<> guard_renewal(std::weak_ptr<RecordingRegistry> registry, std::uint64_t token,
                                          Instant deadline);

  /// Gives the sentence of a refusal.
  const char* try_start(Entries& entries, std::vector<OwnerThread>& writers, const Uuid& session,
                        const std::filesystem::path& target, RecordingWriter writer);

  bool wants_keyframe(std::uint64_t token);
  void feed(std::uint64_t token, BytesView access_unit, std::uint64_t media_time, std::uint16_t width,
            std::uint16_t height);
  void release_recording_lease(std::uint64_t token);
  bool awaits_connection(std::uint64_t token);
  void stop_lease(std::uint64_t token);

  async::Guarded<std::vector<OwnerThread>> writers_;  // locked before the entries
  async::Cell<int> endings_;                          // changes whenever a writer ends
  async::Guarded<Entries> entries_;
  async::Guarded<std::vector<OwnerThread>> guards_;
};

}  // namespace zelto::session
