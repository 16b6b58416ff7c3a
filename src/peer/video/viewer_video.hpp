#pragma once

#include <memory>
#include <optional>
#include <variant>

#include "async/notifier.hpp"
#include "async/task.hpp"
#include "media/decoder.hpp"
#include "peer/control/control_link.hpp"
#include "peer/video/video_receiver.hpp"

namespace zelto::peer {

/// One picture of the host's screen, as it came and as it is shown.
struct ReceivedPicture {
  VideoUnit unit;
  media::BgraFrame frame;
};

/// What a host wants to hear of the video that it sends.
enum class WantedReports { none, version1, version2 };

/// Shows the host's screen to a viewer, one picture after the other. It tells the host what arrives and asks for a key
/// frame whenever the next picture needs one. Belongs to the session's thread.
class ViewerVideo {
public:
  explicit ViewerVideo(rtc::RemoteTrack track);

  /// Until the control channel is open, the host hears nothing.
  void set_control(std::shared_ptr<ControlLink> control, WantedReports reports) {
    control_ = std::move(control);
    wanted_reports_ = reports;
    control_came_.notify();
  }

  /// Waits for the next picture. Throws an `EngineError` when there will be none. Whoever gives up waiting misses
  /// nothing: the next call goes on from there.
  async::Awaitable<ReceivedPicture> next_picture();

  // The same in two steps, for who does not want to decode every picture:
  async::Awaitable<VideoUnit> next_unit();
  /// Nothing when the unit shows no picture; then a key frame is on its way.
  async::Awaitable<std::optional<ReceivedPicture>> decode(VideoUnit unit);
  /// To be called before a unit is decoded that does not follow the last decoded one.
  void reset_decoder();

  /// Asks the host for a key frame, as soon as one may be asked for.
  void request_key_frame() {
    needs_key_frame_ = true;
    control_came_.notify();
  }

  bool decodes_in_hardware() const { return decoder_->is_hardware(); }

private:
  bool needs_key_frame() const { return needs_key_frame_ || receiver_.needs_key_frame(); }
  struct Decoded {
    VideoUnit unit;
    media::DecodeResult picture;
  };
  /// Ready when something is to be sent even if no picture gets complete. Each packet may change when that is.
  class Duty {
  public:
    using value_type = std::monostate;
    explicit Duty(const ViewerVideo& video) : video_(video) {}
    std::optional<std::monostate> try_take() const { return async::at(*deadline()).try_take(); }
    async::WatchList* watchers() const { return nullptr; }
    std::optional<Instant> deadline() const { return video_.next_duty(); }

  private:
    const ViewerVideo& video_;
  };

  void start_decoding(const async::Executor& executor, VideoUnit unit);
  async::Awaitable<std::optional<ReceivedPicture>> take_decoded();
  async::Awaitable<> send_report();
  async::Awaitable<> send_keyframe_request();
  Instant next_duty() const;

  VideoReceiver receiver_;
  std::shared_ptr<media::H264Decoder> decoder_;
  async::Task<Decoded> decoding_;  // no other may use the decoder meanwhile
  std::shared_ptr<ControlLink> control_;
  WantedReports wanted_reports_ = WantedReports::none;
  async::Notifier control_came_;
  bool needs_key_frame_ = false;
  Instant last_keyframe_request_ = SteadyClock::now();  // the first key frame comes by itself
};

}  // namespace zelto::peer
