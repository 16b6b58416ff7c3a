#include "platform/linux/pulse_sound.hpp"

#include <fmt/format.h>
#include <pulse/pulseaudio.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <new>
#include <optional>
#include <stdexcept>
#include <vector>

#include "platform/files.hpp"
#include "platform/linux/descriptor.hpp"
#include "platform/persons_files.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;

constexpr const char* own_name = "Zelto Remote";

/// The library's own thread, whose lock everything else here needs.
class PulseThread {
public:
  PulseThread() : loop_(pa_threaded_mainloop_new()) {
    // The computer may have no more threads or files to give.
    if (loop_ != nullptr && pa_threaded_mainloop_start(loop_) == 0) return;
    if (loop_ != nullptr) pa_threaded_mainloop_free(loop_);
    throw std::bad_alloc();
  }
  ~PulseThread() {
    pa_threaded_mainloop_stop(loop_);
    pa_threaded_mainloop_free(loop_);
  }
  PulseThread(const PulseThread&) = delete;
  PulseThread& operator=(const PulseThread&) = delete;

  class Lock {
  public:
    explicit Lock(const PulseThread& thread) : loop_(thread.loop_) { pa_threaded_mainloop_lock(loop_); }
    ~Lock() { pa_threaded_mainloop_unlock(loop_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

  private:
    pa_threaded_mainloop* loop_;
  };

  pa_mainloop_api* api() const { return pa_threaded_mainloop_get_api(loop_); }
  /// Until `signal` is called on the library's thread.
  void wait() const { pa_threaded_mainloop_wait(loop_); }
  void signal() const { pa_threaded_mainloop_signal(loop_, 0); }

private:
  pa_threaded_mainloop* loop_;
};

/// One device with a connection to the server of its own: once that goes, the server closes the device, whatever it was
/// about to do with it.
class PulseDevice {
public:
  struct Found {
    std::string name;
    pa_sample_spec format;
    pa_channel_map channels;
  };

  explicit PulseDevice(Duration patience) : patience_(patience) {}
  ~PulseDevice() {
    const PulseThread::Lock lock(thread_);
    if (alarm_ != nullptr) thread_.api()->time_free(alarm_);
    if (stream_ != nullptr) {
      pa_stream_disconnect(stream_);
      pa_stream_unref(stream_);
    }
    if (context_ != nullptr) {
      pa_context_disconnect(context_);
      pa_context_unref(context_);
    }
  }
  PulseDevice(const PulseDevice&) = delete;
  PulseDevice& operator=(const PulseDevice&) = delete;

  bool listen(const std::string& server, const char* source, bool is_microphone,
              std::shared_ptr<SoundListener> listener) {
    listener_ = std::move(listener);
    const PulseThread::Lock lock(thread_);
    if (!connect(server)) return false;
    const auto found = ask<pa_source_info>(pa_context_get_source_info_by_name, source);
    // Without a microphone the server names what the loudspeakers play.
    if (!found || (is_microphone && plays_itself_) || !make_stream(*found, *listener_)) return false;
    pa_stream_set_read_callback(stream_, [](auto*, std::size_t, void* self) { of(self).hear(); }, this);
    const pa_buffer_attr buffer = buffer_of(&pa_buffer_attr::fragsize, 40ms);
    // When loudspeakers are unplugged, the server would have those who hear them listen to the microphone instead.
    constexpr auto flags = static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
    if (pa_stream_connect_record(stream_, found->name.c_str(), &buffer, flags) != 0 || !is_stream_ready()) return false;
    end_when_another_is_chosen(source);
    return true;
  }

  bool play(const std::string& server, std::shared_ptr<SoundPlayer> player) {
    player_ = std::move(player);
    const PulseThread::Lock lock(thread_);
    if (!connect(server)) return false;
    const auto found = ask<pa_sink_info>(pa_context_get_sink_info_by_name, "@DEFAULT_SINK@");
    if (!found || !make_stream(*found, *player_)) return false;
    pa_stream_set_write_callback(stream_, [](auto*, std::size_t wanted, void* self) { of(self).play(wanted); }, this);
    pa_buffer_attr buffer = buffer_of(&pa_buffer_attr::tlength, 40ms);
    buffer.prebuf = 0;
    return pa_stream_connect_playback(stream_, found->name.c_str(), &buffer, PA_STREAM_ADJUST_LATENCY, nullptr,
                                      nullptr) == 0 &&
           is_stream_ready();
  }

private:
  static PulseDevice& of(void* self) { return *static_cast<PulseDevice*>(self); }

  bool connect(const std::string& server) {
    context_ = pa_context_new(thread_.api(), own_name);
    if (context_ == nullptr) return false;
    pa_context_set_state_callback(context_, [](auto*, void* self) { of(self).thread_.signal(); }, this);
    const Descriptor password(::memfd_create("cookie", MFD_CLOEXEC));
    if (!(server.empty() ? turn_to_person(password) : turn_to(server.c_str()))) return false;
    const auto late = pa_rtclock_now() +
                      static_cast<pa_usec_t>(std::chrono::duration_cast<std::chrono::microseconds>(patience_).count());
    alarm_ = pa_context_rttime_new(
        context_, late,
        [](auto*, auto*, auto*, void* self) {
          of(self).is_late_ = true;
          of(self).thread_.signal();
        },
        this);
    return wait_until([&] { return pa_context_get_state(context_) == PA_CONTEXT_READY; });
  }

  bool turn_to(const char* server) const {
    return pa_context_connect(context_, server, PA_CONTEXT_NOAUTOSPAWN, nullptr) == 0;
  }

  /// A service of the system has no sound of its own, but that of the person in front of the screen. Their server asks
  /// for a password, which the library reads later.
  bool turn_to_person(const Descriptor& password) const try {
    constexpr std::size_t password_size = 256;
    if (::geteuid() != 0 || std::getenv("PULSE_SERVER") != nullptr) return turn_to(nullptr);
    const PersonsFiles person;  // who can put a link to anything in both places
    const auto content = read_file(person.home() / ".config/pulse/cookie", password_size);
    if (content && ::write(password, content->data(), content->size()) > 0) {
      const std::string copy = fmt::format("/proc/self/fd/{}", static_cast<int>(password));
      pa_context_load_cookie_from_file(context_, copy.c_str());
    }
    return turn_to(fmt::format("unix:/run/user/{}/pulse/native", person.account()).c_str());
  } catch (const std::runtime_error&) {  // nobody is there
    return turn_to(nullptr);
  }

  /// False when the server is gone, or takes too long.
  bool wait_until(const std::function<bool()>& condition) {
    while (!condition()) {
      if (is_late_ || !PA_CONTEXT_IS_GOOD(pa_context_get_state(context_))) return false;
      if (stream_ != nullptr && !PA_STREAM_IS_GOOD(pa_stream_get_state(stream_))) return false;
      thread_.wait();
    }
    return true;
  }

  template <class Info, class Question>
  std::optional<Found> ask(Question question, const char* name) {
    found_.reset();
    pa_operation* const operation = question(
        context_, name,
        [](auto*, const Info* info, int, void* self) {
          if (info != nullptr) of(self).note(*info);
          of(self).thread_.signal();
        },
        this);
    if (operation == nullptr) return std::nullopt;
    wait_until([&] { return pa_operation_get_state(operation) != PA_OPERATION_RUNNING; });
    pa_operation_cancel(operation);
    pa_operation_unref(operation);
    return found_;
  }

  void note(const pa_source_info& info) {
    found_ = Found{info.name, info.sample_spec, info.channel_map};
    plays_itself_ = info.monitor_of_sink != PA_INVALID_INDEX;
  }
  void note(const pa_sink_info& info) { found_ = Found{info.name, info.sample_spec, info.channel_map}; }

  /// In the device's own form, where that is one of the two that are known here; the server turns others into the
  /// second.
  template <class User>
  bool make_stream(const Found& device, User& user) {
    format_ = device.format;
    if (format_.format != PA_SAMPLE_S16NE) format_.format = PA_SAMPLE_FLOAT32NE;
    if (!user.begin({.channels = format_.channels, .rate = format_.rate})) return false;
    stream_ = pa_stream_new(context_, own_name, &format_, &device.channels);
    if (stream_ == nullptr) return false;
    pa_stream_set_state_callback(
        stream_,
        [](pa_stream* stream, void* self) {
          if (!PA_STREAM_IS_GOOD(pa_stream_get_state(stream))) of(self).let_go();
          of(self).thread_.signal();
        },
        this);
    return true;
  }

  void let_go() {
    listener_.reset();
    player_.reset();
  }

  /// People put on headphones: then the listener goes, as with a device that was unplugged.
  void end_when_another_is_chosen(const char* source) {
    source_ = source;
    pa_context_set_subscribe_callback(context_, [](auto*, auto, auto, void* self) { of(self).compare_choice(); }, this);
    forget(pa_context_subscribe(context_, PA_SUBSCRIPTION_MASK_SERVER, nullptr, nullptr));
    compare_choice();  // it may have changed while the device opened
  }

  void compare_choice() {
    const auto compare = [](auto*, const pa_source_info* info, int, void* self) {
      if (info != nullptr && info->name != of(self).found_->name) of(self).listener_.reset();
    };
    forget(pa_context_get_source_info_by_name(context_, source_, compare, this));
  }

  /// It goes on.
  static void forget(pa_operation* operation) {
    if (operation != nullptr) pa_operation_unref(operation);
  }

  pa_buffer_attr buffer_of(std::uint32_t pa_buffer_attr::* part, std::chrono::microseconds time) const {
    constexpr auto usual = static_cast<std::uint32_t>(-1);
    pa_buffer_attr buffer{usual, usual, usual, usual, usual};
    buffer.*part = static_cast<std::uint32_t>(pa_usec_to_bytes(static_cast<pa_usec_t>(time.count()), &format_));
    return buffer;
  }

  bool is_stream_ready() {
    return wait_until([&] { return pa_stream_get_state(stream_) == PA_STREAM_READY; });
  }

  void hear() {
    const void* data = nullptr;
    std::size_t size = 0;
    while (pa_stream_readable_size(stream_) > 0 && pa_stream_peek(stream_, &data, &size) == 0 && size > 0) {
      if (data != nullptr && listener_) listener_->hear(samples_at(data, size));
      pa_stream_drop(stream_);
    }
  }

  std::span<const float> samples_at(const void* data, std::size_t size) {
    if (format_.format == PA_SAMPLE_FLOAT32NE) return {static_cast<const float*>(data), size / sizeof(float)};
    const std::span samples(static_cast<const std::int16_t*>(data), size / sizeof(std::int16_t));
    samples_.resize(samples.size());
    std::ranges::transform(samples, samples_.begin(), [](std::int16_t sample) { return float{1} / 32'768 * sample; });
    return samples_;
  }

  void play(std::size_t wanted) {
    wanted -= wanted % pa_frame_size(&format_);
    void* data = nullptr;
    while (wanted > 0) {
      std::size_t size = wanted;
      if (pa_stream_begin_write(stream_, &data, &size) != 0 || size == 0) return;
      size = std::min(size, wanted);
      fill(data, size);
      if (pa_stream_write(stream_, data, size, nullptr, 0, PA_SEEK_RELATIVE) != 0) return;
      wanted -= size;
    }
  }

  void fill(void* data, std::size_t size) {
    if (format_.format == PA_SAMPLE_FLOAT32NE) {
      player_->play({static_cast<float*>(data), size / sizeof(float)});
      return;
    }
    const std::span samples(static_cast<std::int16_t*>(data), size / sizeof(std::int16_t));
    samples_.resize(samples.size());
    player_->play(samples_);
    std::ranges::transform(samples_, samples.begin(), [](float sample) {
      return static_cast<std::int16_t>(std::clamp(sample * 32'767, -32'768.0F, 32'767.0F));
    });
  }

  const Duration patience_;
  std::shared_ptr<SoundListener> listener_;
  std::shared_ptr<SoundPlayer> player_;
  PulseThread thread_;
  pa_context* context_ = nullptr;
  pa_time_event* alarm_ = nullptr;
  pa_stream* stream_ = nullptr;
  bool is_late_ = false;
  std::optional<Found> found_;
  bool plays_itself_ = false;
  const char* source_ = nullptr;  // what was asked for
  pa_sample_spec format_{};
  std::vector<float> samples_;  // of the present callback
};

template <class Use>
SoundDevices::Open open(Duration patience, Use use) try {
  auto device = std::make_shared<PulseDevice>(patience);
  return use(*device) ? device : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}

}  // namespace

SoundDevices::Open PulseSound::open_microphone(std::shared_ptr<SoundListener> listener, Duration patience) {
  return open(patience,
              [&](PulseDevice& device) { return device.listen(server_, "@DEFAULT_SOURCE@", true, listener); });
}

SoundDevices::Open PulseSound::open_own_sound(std::shared_ptr<SoundListener> listener, Duration patience) {
  return open(patience,
              [&](PulseDevice& device) { return device.listen(server_, "@DEFAULT_MONITOR@", false, listener); });
}

SoundDevices::Open PulseSound::open_loudspeakers(std::shared_ptr<SoundPlayer> player, Duration patience) {
  return open(patience, [&](PulseDevice& device) { return device.play(server_, player); });
}

}  // namespace zelto::platform
