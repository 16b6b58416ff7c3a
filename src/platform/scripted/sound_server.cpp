/*
 * Runs a PulseAudio server of its own as a child process, and has a tone and an ear to check what
 * passes through it. The constructor collects the modules, forks, and waits for the server's
 * socket; later orders go through `pactl` to that address. The tone fills the buffers it is given
 * with a sine wave. The ear cuts what it hears into pieces of 20 ms, which `hears` searches from
 * another thread under the ear's mutex.
 */
#include "platform/scripted/sound_server.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <thread>

#include "base/error.hpp"
#include "platform/programs.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;

/// How much of the tone there is in the samples, from 0 to 1.
double share_of(int frequency, std::span<const float> samples, std::uint32_t rate) {
  // Comparing with both cosine and sine makes the result independent of the phase. For a pure tone
  // of amplitude a in n samples, the two squares add up to about (a * n / 2)^2 and the power to
  // a^2 * n / 2, which gives 1 below. There has to be at least one sample.
  double real = 0, imaginary = 0, power = 0;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const double angle = 2 * std::numbers::pi * frequency * static_cast<double>(i) / rate;
    real += samples[i] * std::cos(angle);
    imaginary += samples[i] * std::sin(angle);
    power += samples[i] * samples[i];
  }
  const auto count = static_cast<double>(samples.size());
  // Near silence counts as no tone, which also avoids dividing by a power of 0. A tone of
  // amplitude 0.5 has a mean power of 0.125, far above the limit.
  return power / count < 0.0001 ? 0 : 2 * (real * real + imaginary * imaginary) / (count * power);
}

}  // namespace

SoundServer::SoundServer(const std::filesystem::path& folder, const Options& options) {
  std::filesystem::create_directories(folder);
  const std::filesystem::path socket = folder / "sound";
  address_ = "unix:" + socket.string();
  // With real-time threads the system would kill it on a busy computer. With shared memory it can trip over itself when
  // a program goes whose sound others still listen to: these loudspeakers hand on just what it played.
  std::vector<std::string> words = {"pulseaudio",          "-n",
                                    "--daemonize=no",      "--use-pid-file=no",
                                    "--exit-idle-time=60", "--disallow-exit=no",
                                    "--realtime=no",       "--high-priority=no",
                                    "--disable-shm=yes"};
  const auto load = [&](std::string module) {
    words.emplace_back("-L");
    words.push_back(std::move(module));
  };
  // This has to stay the first module: `change_loudspeakers` unloads number 0.
  load(fmt::format("module-null-sink sink_name=loudspeakers format={} rate={} channels=2", options.format,
                   options.rate));
  if (options.microphone_tone != 0) {
    load(fmt::format("module-sine-source source_name=microphone frequency={}", options.microphone_tone));
  }
  // Last, so that all is there for whoever finds it.
  load(fmt::format("module-native-protocol-unix auth-anonymous=1 socket={}", socket.string()));

  // All strings and pointers are made before the fork, since the child of a program with several
  // threads must not allocate memory. The pointers lead into `words`, which must not change any
  // more.
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  // The server gets these variables and no others, so sound settings in the caller's environment
  // do not reach it.
  std::vector<std::string> own = {"HOME=" + folder.string(), "PULSE_RUNTIME_PATH=" + folder.string(),
                                  "PULSE_STATE_PATH=" + folder.string(), std::string("PATH=") + std::getenv("PATH")};
  std::vector<char*> environment;
  for (std::string& variable : own) environment.push_back(variable.data());
  environment.push_back(nullptr);

  process_ = ::fork();
  // The death signal is tied to the thread that forks, so the server is also killed when just that
  // thread ends. `_exit` leaves out the exit handlers and buffers copied from the parent.
  if (process_ == 0) {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    const int nowhere = ::open("/dev/null", O_RDWR);
    for (const int stream : {0, 1, 2}) ::dup2(nowhere, stream);
    ::execvpe(arguments[0], arguments.data(), environment.data());
    ::_exit(127);
  }
  // This waits up to 1000 times 10 ms, so 10 s. A server that could not be run is noticed only
  // after that time.
  for (int i = 0; i < 1000 && !std::filesystem::exists(socket); ++i) std::this_thread::sleep_for(10ms);
  require(std::filesystem::exists(socket), "The sound server did not start");
}

// SIGKILL also ends a server that is paused, where SIGTERM would stay pending. Waiting for it
// leaves no zombie.
SoundServer::~SoundServer() {
  ::kill(process_, SIGKILL);
  ::waitpid(process_, nullptr, 0);
}

void SoundServer::pause(bool is_paused) const {
  ::kill(process_, is_paused ? SIGSTOP : SIGCONT);
}

void SoundServer::change_loudspeakers() const {
  // The new sink comes before the old one goes, so there is a sink throughout for the programs
  // that play.
  ask({"load-module", "module-null-sink", "sink_name=others"});
  ask({"unload-module", "0"});  // the first that was loaded
}

void SoundServer::put_on_headphones() const {
  ask({"load-module", "module-null-sink", "sink_name=headphones"});
  ask({"set-default-sink", "headphones"});
}

std::string SoundServer::ask(std::vector<std::string> words) const {
  words.insert(words.begin(), {"pactl", "--server", address_});
  ProgramRun run = run_program(words, 10s, 65'536);
  require(run.exit_code == 0, "The sound server does not answer");
  return std::move(run.output);
}

std::size_t SoundServer::count(const char* kind) const {
  // The short list has one line for each entry, so two players give 2 and an empty list 0.
  return static_cast<std::size_t>(std::ranges::count(ask({"list", "short", kind}), '\n'));
}

bool Tone::begin(const SoundFormat& format) {
  format_ = format;
  return true;
}

void Tone::play(std::span<float> samples) {
  // The switch is read once, so one buffer is all tone or all silence even if `stop` comes in
  // between.
  const bool is_on = is_on_;
  if (is_on && started_.load() == Instant()) started_ = SteadyClock::now();
  // The samples of all channels alternate, so each round fills one frame. The phase goes on from
  // buffer to buffer, so the wave has no jump: 441 Hz at a rate of 44,100 takes 100 frames a turn.
  for (std::size_t i = 0; i < samples.size(); i += format_.channels) {
    phase_ += 2 * std::numbers::pi * frequency_ / format_.rate;
    std::ranges::fill(samples.subspan(i, format_.channels), is_on ? static_cast<float>(std::sin(phase_) / 2) : 0);
  }
}

bool Ear::begin(const SoundFormat& format) {
  format_ = format;
  return true;
}

void Ear::hear(std::span<const float> samples) {
  const std::lock_guard lock(mutex_);
  for (std::size_t i = 0; i < samples.size(); i += format_.channels) samples_.push_back(samples[i]);
  // A fiftieth of a second: 882 samples at 44,100. A buffer with 1,000 frames gives one piece, and
  // 118 samples wait for the next buffer.
  const std::size_t size = format_.rate / 50;
  while (samples_.size() >= size) {
    const auto end = samples_.begin() + static_cast<std::ptrdiff_t>(size);
    // The time is that of the piece's completion, not of its first sample.
    moments_.push_back({SteadyClock::now(), {samples_.begin(), end}});
    samples_.erase(samples_.begin(), end);
  }
}

void Ear::forget() {
  const std::lock_guard lock(mutex_);
  // The piece that has been started stays in `samples_` and is completed by what comes next.
  moments_.clear();
}

std::optional<Instant> Ear::hears(int frequency, Duration patience) {
  const Instant end = SteadyClock::now() + patience;
  do {
    {
      const std::lock_guard lock(mutex_);
      for (const Moment& moment : moments_) {
        // Pieces are searched from the oldest on, so the first match is the earliest. In 20 ms a
        // tone 50 Hz away makes one turn more or less and averages out, so tones to be told apart
        // need at least about that distance.
        if (share_of(frequency, moment.samples, format_.rate) > 0.8) return moment.when;
      }
    }
    // The mutex is free during the sleep, so `hear` can add pieces. The loop looks once even
    // without any patience.
    std::this_thread::sleep_for(5ms);
  } while (SteadyClock::now() < end);
  return std::nullopt;
}

}  // namespace zelto::platform
