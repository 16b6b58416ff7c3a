/*
 * Carries UDP datagrams between the stack and the system, several in one call where the system
 * can. `bind_udp_socket` opens and binds a socket on the runtime's executor and has the runtime
 * wrap it, which gives a `PlainUdpSocket` by default. A send or receive that would block answers
 * `NotNow` and leaves a wait with the reactor; its end wakes the watchers of `room` or `arrivals`,
 * who then try again. The flags for these waits have no lock, so all calls must stay on the
 * runtime's thread.
 */
#include "rtc/transport_runtime.hpp"

#include <netinet/in.h>
#include <netinet/udp.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <mutex>

#include "async/open_socket.hpp"
#include "async/runtime.hpp"
#include "rtc/openssl_end.hpp"

namespace zelto::rtc {
namespace {

using boost::asio::ip::udp;

// Reads errno, so it must come before any other call that could overwrite it.
SocketError last_error() {
  const std::error_code code(errno, std::system_category());
  return {static_cast<std::errc>(code.value()), code.message()};
}

/// The system's own socket. Where it can, it takes and gives several datagrams in one call, which costs about as much
/// as one alone.
class PlainUdpSocket : public TransportUdpSocket {
public:
  explicit PlainUdpSocket(udp::socket socket) : state_(std::make_shared<State>(std::move(socket))) {
    udp::socket& own = state_->socket;
    // `recvmsg` and `sendmsg` are called directly and without flags. On a blocking socket they
    // would hold up the thread that all connections share.
    own.native_non_blocking(true);
    // The system grants what it allows. Bursts wait there while the thread is busy.
    boost::system::error_code ignored;
    own.set_option(udp::socket::receive_buffer_size(4 << 20), ignored);
    own.set_option(udp::socket::send_buffer_size(1 << 20), ignored);
    const int on = 1;
    // May fail without harm: datagrams then arrive one by one, and `joined_size` finds no entry.
    setsockopt(own.native_handle(), IPPROTO_UDP, UDP_GRO, &on, sizeof(on));
    int segment_size = 0;
    socklen_t size = sizeof(segment_size);
    // Only asks whether the kernel knows the option. The size itself goes along with each send.
    joins_ = getsockopt(own.native_handle(), IPPROTO_UDP, UDP_SEGMENT, &segment_size, &size) == 0;
  }

  ~PlainUdpSocket() override {
    boost::system::error_code ignored;
    state_->socket.close(ignored);
  }

  Endpoint local_address() const override {
    boost::system::error_code ignored;
    return state_->socket.local_endpoint(ignored);
  }

  std::size_t max_transmit_segments() const override { return joins_ ? 64 : 1; }

  // 2500 bytes in segments of 1000 leave in one call when the socket joins, and the kernel cuts
  // them into 1000, 1000 and 500. Otherwise the loop below sends the same three one by one.
  SendResult try_send(const Transmit& transmit) override {
    const std::size_t size = transmit.contents.size();
    const std::size_t segment = transmit.segment_size.value_or(size);
    // Without a segment size, or with one that covers everything, this is a single datagram. Empty
    // contents end here too.
    if (segment >= size) return send(transmit.destination, transmit.contents, 0);
    if (joins_) {
      SendResult result = send(transmit.destination, transmit.contents, static_cast<std::uint16_t>(segment));
      const auto* error = std::get_if<SocketError>(&result);
      // `NotNow` is returned as well, and the caller repeats the whole `Transmit`. Only an error
      // that the joining may have caused goes on to the loop.
      if (error == nullptr || !may_be_for_joining(error->kind)) return result;
    }
    for (std::size_t at = 0; at < size; at += segment) {
      // A failure of the first piece is the caller's to handle, since nothing has left yet. After
      // that the answer is `Sent`, because repeating the whole would send the first pieces twice.
      SendResult result = send(transmit.destination, transmit.contents.subspan(at, std::min(segment, size - at)), 0);
      // What would not fit behind the first one is lost, as datagrams may be.
      if (!std::holds_alternative<Sent>(result)) return at == 0 ? result : Sent{};
      // A piece went out alone, so an error before it came from the joining and not from the
      // destination. From now on `max_transmit_segments` answers 1. If the first piece fails too,
      // the joining stays on.
      joins_ = false;
    }
    return Sent{};
  }

  ReceiveResult try_receive(std::span<std::uint8_t> storage) override {
    // With no room, the loop below would read each datagram as cut off and throw it away.
    if (storage.empty()) return SocketError{std::errc::invalid_argument, "No receive storage"};
    while (true) {
      Received received{.source = Endpoint(udp::v6(), 0)};
      iovec block{storage.data(), storage.size()};
      alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
      msghdr header{};
      header.msg_name = received.source.data();
      header.msg_namelen = static_cast<socklen_t>(received.source.capacity());
      header.msg_iov = &block;
      header.msg_iovlen = 1;
      header.msg_control = control;
      header.msg_controllen = sizeof(control);
      const ssize_t size = recvmsg(state_->socket.native_handle(), &header, 0);
      if (size < 0) {
        if (errno == EINTR) continue;
        if (errno != EAGAIN) return last_error();
        State::wait(state_, udp::socket::wait_read, state_->waits_for_arrivals, state_->arrivals);
        return NotNow{};
      }
      // More arrived than the storage holds. It is dropped whole and the next one is tried, so the
      // caller never sees cut contents.
      if ((header.msg_flags & MSG_TRUNC) != 0) continue;
      // The kernel tells how long the address is that it wrote: 16 bytes for IPv4, 28 for IPv6.
      received.source.resize(header.msg_namelen);
      received.contents = BytesView(storage.data(), static_cast<std::size_t>(size));
      // Without a size from the kernel this is one datagram, and the stride is its whole length.
      received.stride = joined_size(header).value_or(received.contents.size());
      return received;
    }
  }

  async::WatchList& room() override { return state_->room; }
  async::WatchList& arrivals() override { return state_->arrivals; }

private:
  /// Outlives the socket for as long as the reactor still has something to say about it.
  struct State {
    explicit State(udp::socket socket) : socket(std::move(socket)) {}
    udp::socket socket;
    async::WatchList room;
    async::WatchList arrivals;
    bool waits_for_room = false;
    bool waits_for_arrivals = false;

    static void wait(const std::shared_ptr<State>& state, udp::socket::wait_type what, bool& waits,
                     async::WatchList& watchers) {
      // One wait at a time for each direction: further calls that find the socket busy rely on the
      // one under way.
      if (std::exchange(waits, true)) return;
      // The captured pointer keeps the `State` alive, and `waits` and `watchers` refer into it. So
      // both still exist when closing the socket ends the wait with an error. The error is
      // ignored, as the next try meets it by itself.
      state->socket.async_wait(what, [state, &waits, &watchers](const boost::system::error_code&) {
        // Cleared before the wake-up, so that a watcher who tries again can start a new wait.
        waits = false;
        watchers.wake_all();
      });
    }
  };

  // These kinds can have other causes too. `try_send` finds out by sending one piece alone.
  static bool may_be_for_joining(std::errc kind) {
    return kind == std::errc::io_error || kind == std::errc::invalid_argument || kind == std::errc::message_size ||
           kind == std::errc::operation_not_supported;
  }

  static std::optional<std::size_t> joined_size(msghdr& header) {
    for (cmsghdr* entry = CMSG_FIRSTHDR(&header); entry != nullptr; entry = CMSG_NXTHDR(&header, entry)) {
      if (entry->cmsg_level != IPPROTO_UDP || entry->cmsg_type != UDP_GRO) continue;
      int size = 0;
      std::memcpy(&size, CMSG_DATA(entry), sizeof(size));
      if (size > 0) return static_cast<std::size_t>(size);
    }
    return std::nullopt;
  }

  /// `segment_size` 0 sends one datagram.
  SendResult send(const Endpoint& destination, BytesView bytes, std::uint16_t segment_size) {
    iovec block{const_cast<std::uint8_t*>(bytes.data()), bytes.size()};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(segment_size))]{};
    msghdr header{};
    header.msg_name = const_cast<boost::asio::detail::socket_addr_type*>(destination.data());
    header.msg_namelen = static_cast<socklen_t>(destination.size());
    header.msg_iov = &block;
    header.msg_iovlen = 1;
    // The option holds for this call only. `cmsg_len` counts the entry without the padding behind
    // it, while `msg_controllen` includes that padding.
    if (segment_size != 0) {
      header.msg_control = control;
      header.msg_controllen = sizeof(control);
      cmsghdr* entry = CMSG_FIRSTHDR(&header);
      entry->cmsg_level = IPPROTO_UDP;
      entry->cmsg_type = UDP_SEGMENT;
      entry->cmsg_len = CMSG_LEN(sizeof(segment_size));
      std::memcpy(CMSG_DATA(entry), &segment_size, sizeof(segment_size));
    }
    while (sendmsg(state_->socket.native_handle(), &header, 0) < 0) {
      if (errno == EINTR) continue;
      if (errno != EAGAIN) return last_error();
      State::wait(state_, udp::socket::wait_write, state_->waits_for_room, state_->room);
      return NotNow{};
    }
    return Sent{};
  }

  std::shared_ptr<State> state_;
  bool joins_ = false;
};

class DefaultRuntime : public TransportRuntime {
public:
  /// Connections say goodbye after their owners have gone, perhaps while the process ends.
  DefaultRuntime() { outlive_openssl(); }

  std::string_view name() const override { return "default"; }
  async::Executor executor() const override { return runtime_.executor(); }
  std::variant<std::unique_ptr<TransportUdpSocket>, SocketError> wrap_udp_socket(udp::socket socket) override {
    return std::make_unique<PlainUdpSocket>(std::move(socket));
  }

private:
  async::Runtime runtime_{{.name = "zelto-rtc"}};
};

}  // namespace

// The weak pointer does not keep the runtime alive: after its last user has gone, the next call
// makes a new one. The lock keeps two first callers from making one each.
std::shared_ptr<TransportRuntime> default_transport_runtime() {
  static std::mutex mutex;
  [[clang::no_destroy]] static std::weak_ptr<TransportRuntime> current;
  const std::lock_guard lock(mutex);
  std::shared_ptr<TransportRuntime> runtime = current.lock();
  // Assigned from right to left: `runtime` must own the new object before `current` watches it, or
  // it would be gone at once.
  if (!runtime) current = runtime = std::make_shared<DefaultRuntime>();
  return runtime;
}

// A failed opening skips the binding, and after either error the socket closes on return. With
// port 0 the system chooses one, which `local_address` then tells.
std::variant<std::unique_ptr<TransportUdpSocket>, SocketError> bind_udp_socket(TransportRuntime& runtime,
                                                                               const Endpoint& local) {
  udp::socket socket(runtime.executor());
  boost::system::error_code error = async::open_socket(socket, local.protocol());
  if (!error) socket.bind(local, error);
  if (error) {
    return SocketError{static_cast<std::errc>(error.value()), error.message()};
  }
  return runtime.wrap_udp_socket(std::move(socket));
}

}  // namespace zelto::rtc
