/*
 * Runs a ProtocolStack over a UDP socket in a single loop: it sends what the stack has ready,
 * passes on its events, then waits for a datagram, a command, room in the socket or the stack's
 * next deadline. Other code reaches the stack through the ReactorInbox, whose commands the loop
 * carries out between its waits. Once the stack is over, the loop spends up to a second on the
 * datagrams still waiting.
 */
#include "rtc/socket_driver.hpp"

#include <limits>

#include "async/resolve.hpp"

namespace zelto::rtc {
namespace {

/// After so many rounds in which something had arrived, deadlines and other connections have their turn.
constexpr int most_rounds = 16;

// The host is taken by value because the coroutine outlives the call that starts it. The result
// goes back as a command, so the stack is touched only from the driver's own turn.
async::Awaitable<> look_up(std::string host, std::shared_ptr<ReactorInbox> inbox) {
  const auto addresses = co_await async::resolve(host);
  inbox->send([=](ProtocolStack& stack, Instant now) { stack.on_name(now, host, addresses); });
}

}  // namespace

ReactorInbox::ReactorInbox() {
  auto ends = async::make_queue<Command>(std::numeric_limits<std::size_t>::max());
  sender_ = std::move(ends.sender);
  receiver_ = std::move(ends.receiver);
}

bool ReactorInbox::send(Command command) {
  const bool is_sent = sender_.try_send(std::move(command)) == async::Sent::yes;
  // Rings after the command is queued, so that the woken loop finds it.
  ring();
  return is_sent;
}

SocketDriver::SocketDriver(std::shared_ptr<TransportRuntime> runtime, std::unique_ptr<TransportUdpSocket> socket,
                           std::unique_ptr<ProtocolStack> stack, std::shared_ptr<ReactorInbox> inbox, Listener listener)
    : runtime_(std::move(runtime)),
      socket_(std::move(socket)),
      stack_(std::move(stack)),
      inbox_(std::move(inbox)),
      listener_(std::move(listener)),
      sender_(*socket_) {}

SocketDriver::~SocketDriver() {
  try {
    // Waiting commands reach the stack before it closes, and send_all() comes after close() to
    // carry its last datagrams. There is no waiting here: what finds no room is lost.
    inbox_->receiver_.stop();
    obey();
    stack_->close(runtime_->now());
    send_all();
    tell_events();
  } catch (const std::exception&) {
    // The peer will notice by itself.
  }
}

async::Awaitable<> SocketDriver::run() {
  Bytes storage(TransportUdpSocket::receive_storage);
  Arrivals arrivals(*socket_, storage);
  int rounds = 0;
  while (true) {
    const bool has_room = send_all();
    tell_events();
    if (stack_->is_over()) break;

    // The sender takes part only while datagrams wait for room. A stack without a deadline waits
    // until Instant::max(), in effect for ever.
    const auto ready = co_await async::race(arrivals, inbox_->bell_, async::when(!has_room, sender_),
                                            async::at(stack_->deadline().value_or(Instant::max())));
    const auto* const arrival = std::get_if<0>(&ready);
    if (arrival != nullptr) {
      if (const auto* received = std::get_if<Received>(arrival)) {
        take_in(*received, storage);
      } else {
        co_await async::sleep_for(std::chrono::milliseconds(10));  // a broken socket would fail again at once
      }
    }
    // An arrival may win the race while the bell has rung too, so the bell is also asked directly.
    if (ready.index() == 1 || inbox_->bell_.try_take()) {
      obey();
      stack_->on_call(runtime_->now());
    }
    // What has arrived comes first, or a busy thread would take its own lateness for the peer's silence.
    if (arrival == nullptr || ++rounds == most_rounds) stack_->on_deadline(runtime_->now());
    if (rounds == most_rounds) {
      rounds = 0;
      co_await async::sleep_for({});
    }
  }
  // The last words may have to wait for room, but not for ever.
  const Instant end = runtime_->now() + std::chrono::seconds(1);
  while (!send_all() && runtime_->now() < end) co_await async::race(sender_, async::at(end));
}

void SocketDriver::take_in(Received received, std::span<std::uint8_t> storage) {
  const Instant now = runtime_->now();
  while (!received.contents.empty()) {
    const BytesView datagram = received.take();
    // take() gives a read-only view, but the stack gets a writable one, so the same bytes are
    // found again in storage by their offset. The contents must therefore lie within storage.
    const auto offset = static_cast<std::size_t>(datagram.data() - storage.data());
    stack_->on_datagram(now, received.source, storage.subspan(offset, datagram.size()));
  }
}

void SocketDriver::obey() {
  while (const auto command = inbox_->receiver_.try_take()) {
    if (!*command) return;
    (**command)(*stack_, runtime_->now());
  }
}

/// False when the socket has no room: try again later.
bool SocketDriver::send_all() {
  // The datagram held back last time goes first, which keeps the order; nothing new is taken from
  // the stack before it is gone.
  if (held_ && !sender_.send(held_->destination, held_->bytes)) return false;
  held_.reset();
  while (const auto datagram = stack_->take_datagram()) {
    if (sender_.send(datagram->destination, datagram->bytes)) continue;
    // Copies the bytes, since the datagram must last until a later call.
    held_ = {datagram->destination, Bytes(datagram->bytes.begin(), datagram->bytes.end())};
    return false;
  }
  const bool has_room = sender_.flush();
  while (const auto refusal = sender_.take_refusal()) stack_->on_send_error(runtime_->now(), refusal->destination);
  return has_room;
}

void SocketDriver::tell_events() {
  while (auto event = stack_->take_event()) {
    // Names to look up are handled here and do not reach the listener; their addresses return
    // through the inbox.
    if (auto* name = std::get_if<ice::Agent::NameWanted>(&*event)) {
      lookups_.push_back(async::spawn(runtime_->executor(), look_up(std::move(name->host), inbox_)));
    } else {
      listener_(*stack_, std::move(*event));
    }
  }
}

}  // namespace zelto::rtc
