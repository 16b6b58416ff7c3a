#include "screen_link/emulated_line.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <optional>
#include <random>

#include "base/bytes.hpp"
#include "base/error.hpp"

namespace zelto::screen_link {
namespace {

constexpr std::string_view no_line = "The networks for an emulated line cannot be made: that takes root";

int own_network() {
  return open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC);
}

/// Gives the calling thread a new network with one device, whose packets go through the file that comes back.
int enter_new_network(int number) {
  require(unshare(CLONE_NEWNET) == 0, no_line);
  const int device = open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC);
  ifreq request{};
  std::strcpy(request.ifr_name, "line");
  request.ifr_flags = IFF_TUN | IFF_NO_PI;
  require(device >= 0 && ioctl(device, TUNSETIFF, &request) == 0, no_line);
  const std::string set_up = fmt::format(
      "ip link set lo up && ip addr add 10.77.0.{}/24 dev line && ip link set line up txqueuelen 10000 && "
      "ip route add default dev line",
      number);
  require(std::system(set_up.c_str()) == 0, no_line);
  return device;
}

/// One direction of the line: a queue in front of it, and what is on its way.
class Direction {
public:
  explicit Direction(const LineSettings& settings) : settings_(settings) {}

  void take(Instant now, double bits_per_second, BytesView packet) {
    const double longest = bits_per_second / 8 * std::chrono::duration<double>(settings_.longest_queue).count();
    if (static_cast<double>(queued_bytes_ + packet.size()) > longest) return;
    if (std::bernoulli_distribution(settings_.loss)(random_)) return;
    queued_bytes_ += packet.size();
    queue_.push_back({now, Bytes(packet.begin(), packet.end())});
  }

  /// Hands on what has arrived. Tells when to come back.
  std::optional<Instant> deliver(Instant now, double bits_per_second, int device) {
    while (!queue_.empty() && free_at_ <= now) {
      auto& [since, packet] = queue_.front();
      const std::chrono::duration<double> time(8 * static_cast<double>(packet.size()) / bits_per_second);
      free_at_ = std::max(free_at_, since) + std::chrono::duration_cast<Duration>(time);
      const Duration jitter(std::uniform_int_distribution<Duration::rep>(0, settings_.jitter.count())(random_));
      last_arrival_ = std::max(last_arrival_, free_at_ + settings_.way + jitter);
      queued_bytes_ -= packet.size();
      on_the_way_.push_back({last_arrival_, std::move(packet)});
      queue_.pop_front();
    }
    while (!on_the_way_.empty() && on_the_way_.front().when <= now) {
      const Bytes& packet = on_the_way_.front().bytes;
      static_cast<void>(write(device, packet.data(), packet.size()));
      on_the_way_.pop_front();
    }
    if (on_the_way_.empty()) return queue_.empty() ? std::nullopt : std::optional(free_at_);
    return queue_.empty() ? on_the_way_.front().when : std::min(free_at_, on_the_way_.front().when);
  }

private:
  struct Packet {
    Instant when;
    Bytes bytes;
  };
  const LineSettings& settings_;
  std::minstd_rand random_{1};
  std::deque<Packet> queue_;
  std::size_t queued_bytes_ = 0;
  Instant free_at_{};
  std::deque<Packet> on_the_way_;
  Instant last_arrival_{};
};

}  // namespace

EmulatedLine::EmulatedLine(const LineSettings& settings)
    : settings_(settings), bits_per_second_(settings.bits_per_second) {
  for (const int end : {1, 0}) {
    devices_[end] = enter_new_network(end + 1);
    networks_[end] = own_network();
  }
  carrier_ = std::jthread([this](const std::stop_token& stop) { carry(stop); });
}

EmulatedLine::~EmulatedLine() {
  carrier_ = {};
  for (const int file : {devices_[0], devices_[1], networks_[0], networks_[1]}) close(file);
}

void EmulatedLine::at_far_end(const std::function<void()>& action) const {
  require(setns(networks_[1], CLONE_NEWNET) == 0, no_line);
  action();
  require(setns(networks_[0], CLONE_NEWNET) == 0, no_line);
}

void EmulatedLine::carry(const std::stop_token& stop) const {
  // A line is never late because a computer is busy.
  const sched_param priority{.sched_priority = 20};
  sched_setscheduler(0, SCHED_FIFO, &priority);
  std::array directions = {Direction(settings_), Direction(settings_)};
  std::array<std::uint8_t, 65'536> packet;
  while (!stop.stop_requested()) {
    Instant next = SteadyClock::now() + std::chrono::milliseconds(100);
    for (const int from : {0, 1}) {
      const double rate = bits_per_second_;
      for (ssize_t size = 0; (size = read(devices_[from], packet.data(), packet.size())) > 0;) {
        if (!is_open_) continue;
        directions[from].take(SteadyClock::now(), rate, BytesView(packet).first(static_cast<std::size_t>(size)));
      }
      if (const auto wanted = directions[from].deliver(SteadyClock::now(), rate, devices_[1 - from])) {
        next = std::min(next, *wanted);
      }
    }
    const Duration wait = std::max(next - SteadyClock::now(), Duration{});
    const timespec time{.tv_sec = 0, .tv_nsec = wait.count()};
    pollfd files[2] = {{devices_[0], POLLIN, 0}, {devices_[1], POLLIN, 0}};
    ppoll(files, 2, &time, nullptr);
  }
}

}  // namespace zelto::screen_link
