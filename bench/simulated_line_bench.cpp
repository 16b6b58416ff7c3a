// How much of a line a file on one channel fills, and how long a small message on another one waits beside it. Line and
// time are simulated, so the figures are the same on every computer. Wanted are 9 MB/s on every line of 12.5 MB/s,
// also where the delay wavers.

#include <fmt/format.h>

#include "rtc/sctp/association_pair_test.hpp"

namespace {

using namespace std::chrono_literals;
using namespace zelto;
using namespace zelto::rtc;

// Keeps a file channel full in one direction while single key presses cross on a second channel of
// the same association. `run` can be called again on the same connection, and each call measures
// afresh.
class Transfer {
public:
  explicit Transfer(const LinkFaults& line) : pair_(clock_, line), delay_(line.delay) {
    if (!pair_.connect()) throw std::runtime_error("no connection");
    std::tie(file_, file_there_) = open();
    std::tie(keys_, keys_there_) = open();
  }

  void run(Duration time) {
    const Instant start = clock_.now();
    received_ = 0;
    waits_.clear();
    while (clock_.now() - start < time) {
      pair_.run_until([&] { return move_file(); }, 31ms);
      AssociationPair::put(*keys_, "k");
      const Instant pressed = clock_.now();
      // `move_file` returns false, so the second half is evaluated each time: the file keeps
      // flowing until the key arrives.
      pair_.run_until([&] { return move_file() || read(*keys_there_) > 0; });
      // Takes off the one-way delay of the line and leaves what was waited beyond it: 14 ms on a
      // line of 10 ms counts as 4.
      waits_.push_back(std::chrono::duration<double, std::milli>(clock_.now() - pressed - delay_).count());
    }
    speed_ = static_cast<double>(received_) / std::chrono::duration<double>(clock_.now() - start).count();
    std::ranges::sort(waits_);
  }

  double megabytes_a_second() const { return speed_ / 1e6; }
  // Needs the sorted waits of a finished `run`: of 100 waits, a share of 0.5 picks index 49.
  double wait(double share) const { return waits_[static_cast<std::size_t>(share * (waits_.size() - 1))]; }

private:
  std::pair<DataChannel, DataChannel> open() {
    const DataChannel here = pair_.active.association.create_channel({});
    // The passive side may hold an earlier channel already, so only growth shows that the new one
    // has arrived.
    const std::size_t before = pair_.passive.arrived.size();
    pair_.run_until([&] { return pair_.passive.arrived.size() > before; });
    read(pair_.passive.arrived.back());
    return {here, pair_.passive.arrived.back()};
  }

  // Fills the sender until it takes no more, then empties the receiver. Gives false so that
  // `run_until` goes on to its time limit.
  bool move_file() {
    while (AssociationPair::put(*file_, block_)) continue;
    received_ += read(*file_there_);
    return false;
  }

  static std::size_t read(DataChannel& channel) {
    std::size_t size = 0;
    while (const auto event = channel.try_take()) {
      if (const auto* message = std::get_if<ChannelMessage>(&**event)) size += message->bytes.size();
    }
    return size;
  }

  // Declared before `pair_`, which is built with it.
  test::TestClock clock_;
  AssociationPair pair_;
  const Duration delay_;
  const std::string block_ = std::string(8192, 'f');
  // Empty until the constructor has connected, as the channels are opened only then.
  std::optional<DataChannel> file_, file_there_, keys_, keys_there_;
  std::size_t received_ = 0;
  double speed_ = 0;
  std::vector<double> waits_;
};

}  // namespace

int main() {
  fmt::print("{:>10} {:>11} {:>14} | {:>9} | {:>18}\n", "line", "round trip", "wavering", "file", "message waits");
  const auto measure = [](const LinkFaults& line) {
    Transfer transfer(line);
    // Lets the connection get up to speed; the second run overwrites these figures.
    transfer.run(2s);  // the beginning
    transfer.run(10s);
    const std::string wavering =
        line.waver == 0s ? "-" : fmt::format("{} ms / {} ms", line.waver / 1ms, line.waver_period / 1ms);
    fmt::print("{:>5.1f} MB/s {:>8} ms {:>14} | {:>4.1f} MB/s | {:>4.1f} ms, 95% {:>4.1f} ms\n", line.speed / 1e6,
               2 * line.delay / 1ms, wavering, transfer.megabytes_a_second(), transfer.wait(0.5), transfer.wait(0.95));
  };
  measure({.delay = 10ms, .speed = 2e6, .queue = 500ms});
  for (const Duration delay : {2ms, 10ms, 50ms}) measure({.delay = delay, .speed = 12.5e6, .queue = 500ms});
  for (const Duration delay : {10ms, 50ms}) {
    for (const Duration period : {5ms, 20ms, 200ms}) {
      measure({.delay = delay, .waver = 20ms, .waver_period = period, .speed = 12.5e6, .queue = 500ms});
    }
  }
  return 0;
}
