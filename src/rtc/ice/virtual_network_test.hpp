#pragma once

#include <functional>
#include <map>
#include <random>
#include <set>
#include <stdexcept>
#include <utility>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/endpoint.hpp"

namespace zelto::rtc::ice {

inline Endpoint endpoint(const char* address, std::uint16_t port) {
  return {boost::asio::ip::make_address(address), port};
}

/// A network for tests with a time of its own: it loses, delays, repeats and reorders datagrams as told, and has
/// routers that rewrite addresses.
class VirtualNetwork {
public:
  struct Weather {
    Duration delay = std::chrono::milliseconds(10);
    Duration jitter{};  // more than the pause between two datagrams reorders them
    double loss = 0;
    double repetition = 0;
  };
  using Receive = std::function<void(const Endpoint& source, BytesView bytes)>;

  Weather weather;
  /// Nothing arrives while this is set.
  bool is_cut = false;
  /// What never arrives.
  std::function<bool(const Endpoint& source, const Endpoint& destination)> is_blocked = [](auto&&...) { return false; };

  Instant now() const { return now_; }

  void attach(const Endpoint& address, Receive receive) { receivers_[address] = std::move(receive); }
  void detach(const Endpoint& address) { receivers_.erase(address); }

  /// Puts a host behind a router that gives each of its ports one at `outside`, lets in only answers of addresses that
  /// were written to, and forgets a port that stays idle.
  void hide(const char* inside, const char* outside, Duration memory = std::chrono::seconds(30)) {
    routers_[boost::asio::ip::make_address(inside)] = {boost::asio::ip::make_address(outside), memory};
  }
  /// Makes the routers forget all ports at once, as a restarted router does.
  void restart_routers() { ports_.clear(); }

  void send(Endpoint source, const Endpoint& destination, Bytes bytes) {
    if (const auto router = routers_.find(source.address()); router != routers_.end()) {
      source = translate(source, router->second, destination);
    }
    const auto copies = 1 + (chance(weather.repetition) ? 1 : 0);
    for (int i = 0; i < copies; ++i) {
      if (chance(weather.loss)) continue;
      const auto jitter = std::uniform_int_distribution<Duration::rep>(0, weather.jitter.count())(random_);
      at(now_ + weather.delay + Duration(jitter),
         [this, source, destination, bytes] { deliver(source, destination, bytes); });
    }
  }

  void at(Instant when, std::function<void()> action) { actions_.emplace(when, std::move(action)); }
  void after(Duration delay, std::function<void()> action) { at(now_ + delay, std::move(action)); }

  /// Something that wants to be called at times of its own choice.
  void add_clockwork(std::function<std::optional<Instant>()> deadline, std::function<void()> run) {
    clockworks_.push_back({std::move(deadline), std::move(run)});
  }

  /// Lets time pass until `is_over`. False when `limit` passed first.
  bool run_until(const std::function<bool()>& is_over, Duration limit) {
    const Instant end = now_ + limit;
    int steps_at_once = 0;
    while (!is_over()) {
      Instant next = actions_.empty() ? end : std::min(end, actions_.begin()->first);
      for (const Clockwork& clockwork : clockworks_) next = std::min(next, clockwork.deadline().value_or(end));
      if (next > now_) steps_at_once = 0;
      if (++steps_at_once > 100'000) throw std::runtime_error("spins without letting time pass");
      now_ = std::max(now_, next);
      if (now_ >= end) return is_over();
      while (!actions_.empty() && actions_.begin()->first <= now_) {
        const auto action = std::move(actions_.begin()->second);
        actions_.erase(actions_.begin());
        action();
      }
      for (const Clockwork& clockwork : clockworks_) {
        const auto deadline = clockwork.deadline();
        if (deadline && *deadline <= now_) clockwork.run();
      }
    }
    return true;
  }
  void run_for(Duration duration) {
    run_until([] { return false; }, duration);
  }

private:
  struct Router {
    boost::asio::ip::address outside;
    Duration memory;
  };
  struct Port {
    Endpoint inside;
    std::set<boost::asio::ip::address> contacts;
    Instant last_use;
    Duration memory;
  };
  struct Clockwork {
    std::function<std::optional<Instant>()> deadline;
    std::function<void()> run;
  };

  bool chance(double probability) { return std::uniform_real_distribution<>(0, 1)(random_) < probability; }

  Endpoint translate(const Endpoint& inside, const Router& router, const Endpoint& destination) {
    std::erase_if(ports_, [&](const auto& port) { return now_ - port.second.last_use > port.second.memory; });
    auto port = std::ranges::find_if(ports_, [&](const auto& known) { return known.second.inside == inside; });
    if (port == ports_.end()) {
      port = ports_.emplace(Endpoint(router.outside, next_port_++), Port{inside, {}, now_, router.memory}).first;
    }
    port->second.contacts.insert(destination.address());
    port->second.last_use = now_;
    return port->first;
  }

  void deliver(const Endpoint& source, Endpoint destination, const Bytes& bytes) {
    if (is_cut || is_blocked(source, destination)) return;
    if (const auto port = ports_.find(destination); port != ports_.end()) {
      if (!port->second.contacts.contains(source.address())) return;
      port->second.last_use = now_;
      destination = port->second.inside;
    } else if (routers_.contains(destination.address())) {
      return;
    }
    if (const auto receiver = receivers_.find(destination); receiver != receivers_.end()) {
      receiver->second(source, bytes);
    }
  }

  Instant now_{std::chrono::hours(1000)};
  std::multimap<Instant, std::function<void()>> actions_;
  std::vector<Clockwork> clockworks_;
  std::map<Endpoint, Receive> receivers_;
  std::map<boost::asio::ip::address, Router> routers_;
  std::map<Endpoint, Port> ports_;
  std::uint16_t next_port_ = 20'000;
  std::mt19937 random_{1};
};

}  // namespace zelto::rtc::ice
