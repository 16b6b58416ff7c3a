#pragma once

#include <sys/types.h>

#include <atomic>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/sound.hpp"

namespace zelto::platform {

/// The sound of a computer that has no sound hardware: loudspeakers that play into the void, and a microphone that
/// hears a tone if it is given one.
class SoundServer {
public:
  struct Options {
    int microphone_tone = 0;       // in Hertz; 0: there is none
    std::string format = "s16le";  // of the loudspeakers
    int rate = 44'100;
  };

  explicit SoundServer(const std::filesystem::path& folder) : SoundServer(folder, Options{}) {}
  SoundServer(const std::filesystem::path& folder, const Options& options);
  ~SoundServer();
  SoundServer(const SoundServer&) = delete;
  SoundServer& operator=(const SoundServer&) = delete;

  /// Where programs reach it, also as PULSE_SERVER.
  const std::string& address() const { return address_; }

  /// How many programs have a device open to listen, or to play.
  std::size_t listeners() const { return count("source-outputs"); }
  std::size_t players() const { return count("sink-inputs"); }

  /// Plugs in other loudspeakers, and unplugs those that were there.
  void change_loudspeakers() const;

  /// Plugs in headphones beside the loudspeakers, which play nothing from then on.
  void put_on_headphones() const;

  /// While it is paused it takes connections, and answers nothing.
  void pause(bool is_paused) const;

private:
  std::string ask(std::vector<std::string> words) const;
  std::size_t count(const char* kind) const;

  pid_t process_ = 0;
  std::string address_;
};

/// Plays a tone.
class Tone : public SoundPlayer {
public:
  explicit Tone(int frequency) : frequency_(frequency) {}

  /// It is silent at first.
  void start() {
    started_ = Instant();
    is_on_ = true;
  }
  void stop() { is_on_ = false; }
  /// When the device took the first sound of it.
  Instant started() const { return started_; }

  bool begin(const SoundFormat& format) override;
  void play(std::span<float> samples) override;

private:
  const int frequency_;
  SoundFormat format_;
  double phase_ = 0;
  std::atomic<bool> is_on_ = false;
  std::atomic<Instant> started_ = Instant();
};

/// Listens for tones.
class Ear : public SoundListener {
public:
  /// When the tone was first heard; nothing when it was not within this time.
  std::optional<Instant> hears(int frequency, Duration patience = std::chrono::seconds(10));
  /// Forgets what it heard.
  void forget();

  bool begin(const SoundFormat& format) override;
  void hear(std::span<const float> samples) override;

private:
  struct Moment {
    Instant when;
    std::vector<float> samples;  // of the first channel, 20 ms
  };

  std::mutex mutex_;
  SoundFormat format_;
  std::vector<float> samples_;
  std::vector<Moment> moments_;
};

}  // namespace zelto::platform
