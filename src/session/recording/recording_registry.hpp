#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/one_shot.hpp"
#include "async/owner_thread.hpp"
#include "async/queue.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"
#include "session/recording/recording_status.hpp"
#include "session/session.hpp"
#include "session/video/received_video.hpp"

namespace zelto::session {

/// A piece of received video on its way into a recording.
struct RecordingFrame {
  SecretBytes access_unit;
  Instant arrived;
  std::uint64_t media_time = 0;          // in ticks of 90 kHz
  std::shared_ptr<ReceivedVideo> video;  // another one means that another connection brings it now
  bool follows_gap = false;              // the frames before it are lost, since the writer did not keep up
};

/// Said once, before a recording's frames end.
struct EndOfFrames {
  Instant when = SteadyClock::now();
  bool frames_lost = false;  // the writer was too slow for some of the video
};

/// What the writer tells of a recording.
struct RecordingProgress {
  async::Cell<RecordingStatus> status{RecordingStatus{RecordingPhase::waiting_for_video}};
  async::Cell<std::vector<std::filesystem::path>> parts{{}};  // the files that are finished
};

/// What the writer gets.
struct RecordingJob {
  std::filesystem::path target;
  async::QueueReceiver<RecordingFrame> frames;
  async::Answer<EndOfFrames> end;
  std::shared_ptr<RecordingProgress> progress;
};

/// Writes the frames into a file until there are no more, on a thread of its own. When it can't use what comes, it asks
/// the frame's video for a key frame. In the end it sets the status.
using RecordingWriter = std::function<async::Awaitable<>(RecordingJob)>;

class RecordingRegistry;

/// The right of one connection to bring the video of a recorded session. While there are two, the later one does.
class RecordingLease {
public:
  RecordingLease() = default;
  RecordingLease(std::shared_ptr<RecordingRegistry> registry, const Uuid& session, std::shared_ptr<ReceivedVideo> video)
      : registry_(std::move(registry)), session_(session), video_(std::move(video)) {}
  RecordingLease(RecordingLease&& other) noexcept = default;
  RecordingLease& operator=(RecordingLease&& other) noexcept;
  ~RecordingLease() { release(); }

  explicit operator bool() const { return registry_ != nullptr; }

  /// Never waits. While the writer does not keep up, frames are left out, and after some seconds the recording ends.
  void feed(BytesView access_unit, std::uint64_t media_time) const;

private:
  void release();

  std::shared_ptr<RecordingRegistry> registry_;
  Uuid session_;
  std::shared_ptr<ReceivedVideo> video_;
};

/// The sessions that may be recorded, and their recordings. Failures are thrown as `EngineError`.
class RecordingRegistry : public std::enable_shared_from_this<RecordingRegistry> {
public:
  /// So long a recording waits for the next connection of its session.
  explicit RecordingRegistry(Duration patience = std::chrono::seconds(60)) : patience_(patience) {}

  /// Lets a connection bring the session's video. With `take_over` it may do so in place of another one.
  RecordingLease acquire_recording_lease(const std::shared_ptr<const Session>& session,
                                         std::shared_ptr<ReceivedVideo> video, bool take_over);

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
  using Videos = std::vector<std::shared_ptr<ReceivedVideo>>;

  /// One recording from its start on, whatever becomes of it.
  struct Recording {
    async::QueueSender<RecordingFrame> frames;  // while it goes on
    async::Reply<EndOfFrames> end;
    std::shared_ptr<const RecordingProgress> progress;
    std::optional<Instant> late_since;  // while the writer has not caught up
    bool has_gap = false;               // before the next frame
    bool frames_lost = false;

    RecordingStatus status() const;
    void add(RecordingFrame frame);
    void stop();
  };

  struct Entry {
    Uuid id;
    std::weak_ptr<const Session> session;  // what is known of a recording outlives it
    async::Cell<Videos> videos{{}};        // of its connections; the newest is recorded
    std::optional<Recording> recording;    // the last one

    bool is_permitted() const;
    std::shared_ptr<ReceivedVideo> video() const;
  };
  using Entries = std::vector<Entry>;

  static Entry* find(Entries& entries, const Uuid& session);
  static bool try_acquire(Entries& entries, const std::shared_ptr<const Session>& session,
                          const std::shared_ptr<ReceivedVideo>& video, bool take_over);
  static async::Awaitable<> guard(std::weak_ptr<RecordingRegistry> registry, std::shared_ptr<const Session> session,
                                  async::Cell<Videos> videos, Duration patience);

  /// Gives the sentence of a refusal.
  const char* try_start(Entries& entries, std::vector<async::OwnerThread>& writers, const Uuid& id,
                        const std::filesystem::path& target, RecordingWriter writer);

  void feed(const Uuid& session, const std::shared_ptr<ReceivedVideo>& video, BytesView access_unit,
            std::uint64_t media_time);
  void release_recording_lease(const Uuid& session, const std::shared_ptr<ReceivedVideo>& video);

  const Duration patience_;
  async::Guarded<std::vector<async::OwnerThread>> writers_;  // locked before the entries
  async::Cell<int> endings_;                                 // changes whenever a writer ends
  async::Guarded<Entries> entries_;
};

}  // namespace zelto::session
