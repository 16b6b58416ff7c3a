#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "async/broadcast.hpp"
#include "async/cell.hpp"
#include "async/notifier.hpp"
#include "base/clock.hpp"
#include "base/secret.hpp"

namespace zelto::media {

/// One encoded picture of the host, as every watcher gets it.
struct MirrorFrame {
  SecretBytes access_unit;  // Annex B
  Instant captured_at;
  bool is_keyframe;
};
using SharedMirrorFrame = std::shared_ptr<const MirrorFrame>;

struct MirrorClosed {};

/// Shows the video of a host's session to further sessions, without a second capture and encoder. Held by those who
/// publish to it: it closes when the last of them lets go, or when another mirror takes its place.
class SessionMirror {
public:
  class Receiver;

  SessionMirror() = default;
  ~SessionMirror() { close(); }
  SessionMirror(const SessionMirror&) = delete;
  SessionMirror& operator=(const SessionMirror&) = delete;

  /// For each encoded picture. Costs nothing while nobody watches, and does nothing once another mirror took over.
  void mirror_encoded_frame(BytesView access_unit, Instant captured_at);

  bool is_watched() const { return state_->receivers > 0; }

  /// Tells watchers which display they see, by its id.
  void set_display(std::string id) { state_->display.set(std::move(id)); }

  /// Wakes once after somebody joined or lost pictures, who can only go on with a keyframe.
  async::Notifier& keyframe_wanted() { return state_->keyframe_wanted; }

private:
  friend class SessionMirrors;
  struct State {
    async::Broadcast<SharedMirrorFrame> frames{8};  // no frame is the end
    std::atomic<int> receivers = 0;
    async::Notifier keyframe_wanted;
    async::Cell<std::string> display;
    std::atomic<bool> is_closed = false;
  };

  void close();

  std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// A watcher's end: a source of pictures, of the number that it was too slow for, and of the end.
class SessionMirror::Receiver {
public:
  using value_type = std::variant<SharedMirrorFrame, async::Missed, MirrorClosed>;

  explicit Receiver(std::shared_ptr<State> state);
  Receiver(Receiver&&) = default;
  ~Receiver();

  std::optional<value_type> try_take();
  async::WatchList* watchers() { return frames_.watchers(); }
  void request_keyframe() { state_->keyframe_wanted.notify(); }

private:
  std::shared_ptr<State> state_;
  async::BroadcastReceiver<SharedMirrorFrame> frames_;
};

/// Where the sessions of a process find the one mirror.
class SessionMirrors {
public:
  std::shared_ptr<SessionMirror> new_session_mirror();

  /// The present mirror, or a new one.
  std::shared_ptr<SessionMirror> acquire_session_mirror();

  /// Nothing when no session publishes.
  std::optional<SessionMirror::Receiver> subscribe_session_mirror();

  /// The display that the present mirror shows, by its id; empty when no session publishes.
  std::string shown_display();

private:
  std::shared_ptr<SessionMirror> install_new_mirror();

  std::mutex mutex_;
  std::weak_ptr<SessionMirror> current_;
};

}  // namespace zelto::media
