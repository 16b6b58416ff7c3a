#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <variant>

#include "async/awaitable.hpp"
#include "async/race.hpp"
#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/endpoint.hpp"

namespace zelto::rtc {

/// Why a socket refused something: a kind for the program and words for a person.
struct SocketError {
  std::errc kind{};
  std::string text;
};

/// A datagram to send, or several to one destination, side by side: each `segment_size` long, the last maybe shorter.
struct Transmit {
  Endpoint destination;
  BytesView contents;
  std::optional<std::size_t> segment_size = {};
};

/// What arrived: a datagram, or several of one source, side by side: each `stride` long, the last maybe shorter.
struct Received {
  Endpoint source;
  BytesView contents;  // within the storage that was given
  std::size_t stride = 0;

  /// Takes the first datagram off. The last was taken once `contents` is empty.
  BytesView take() {
    const BytesView first = contents.first(std::min(stride, contents.size()));
    contents = contents.subspan(first.size());
    return first;
  }
};

/// Nothing now: try again after a wake-up.
struct NotNow {};
struct Sent {};
using SendResult = std::variant<Sent, NotNow, SocketError>;
using ReceiveResult = std::variant<Received, NotNow, SocketError>;

/// The one socket of a connection. All calls come from the runtime's thread.
class TransportUdpSocket {
public:
  /// What `try_receive` needs to take several datagrams at once.
  static constexpr std::size_t receive_storage = 65'536;

  virtual ~TransportUdpSocket() = default;

  virtual Endpoint local_address() const = 0;

  /// An error concerns this destination only.
  virtual SendResult try_send(const Transmit& transmit) = 0;
  /// How many datagrams one `Transmit` may hold.
  virtual std::size_t max_transmit_segments() const = 0;
  /// Woken when there may be room again after `try_send` answered `NotNow`.
  virtual async::WatchList& room() = 0;

  virtual ReceiveResult try_receive(std::span<std::uint8_t> storage) = 0;
  /// Woken when something may have arrived after `try_receive` answered `NotNow`.
  virtual async::WatchList& arrivals() = 0;
};

/// What the stack runs on. Another runtime can take its place to carry some of the datagrams in its own way.
class TransportRuntime {
public:
  virtual ~TransportRuntime() = default;

  virtual std::string_view name() const = 0;
  /// Where the stack's tasks and timers run: one thread, that nothing else keeps busy.
  virtual async::Executor executor() const = 0;
  virtual Instant now() const { return SteadyClock::now(); }
  /// Takes over a bound socket of this executor.
  virtual std::variant<std::unique_ptr<TransportUdpSocket>, SocketError> wrap_udp_socket(
      boost::asio::ip::udp::socket socket) = 0;
};

/// The runtime that sends everything as it is. All connections share it and its thread; both end with the last user.
std::shared_ptr<TransportRuntime> default_transport_runtime();

/// Binds a socket and lets the runtime wrap it.
std::variant<std::unique_ptr<TransportUdpSocket>, SocketError> bind_udp_socket(TransportRuntime& runtime,
                                                                               const Endpoint& local);

/// The socket as a source of what arrives: `co_await race(Arrivals(socket, storage), at(deadline))`.
class Arrivals {
public:
  using value_type = std::variant<Received, SocketError>;

  Arrivals(TransportUdpSocket& socket, std::span<std::uint8_t> storage) : socket_(socket), storage_(storage) {}

  std::optional<value_type> try_take() {
    ReceiveResult result = socket_.try_receive(storage_);
    if (auto* received = std::get_if<Received>(&result)) return *received;
    if (auto* error = std::get_if<SocketError>(&result)) return std::move(*error);
    return std::nullopt;
  }
  async::WatchList* watchers() { return &socket_.arrivals(); }

private:
  TransportUdpSocket& socket_;
  std::span<std::uint8_t> storage_;
};

}  // namespace zelto::rtc
