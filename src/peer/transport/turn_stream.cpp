/*
 * Runs one connection to a TURN server as a background task that carries datagrams for a socket.
 * `try_send` frames them into a bounded queue; the task connects, then writes from the queue while
 * a second task reads frames and passes them to the socket's receive queue. After a stop it writes
 * what is queued and closes its sending side. However the task ends, `finish` records the reason,
 * which later sends return.
 */
#include "peer/transport/turn_stream.hpp"

#include <algorithm>
#include <utility>

#include "async/task.hpp"
#include "async/within.hpp"
#include "base/error.hpp"
#include "peer/transport/turn_framing.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

constexpr Duration connect_limit = 3s;
constexpr Duration write_limit = 3s;
constexpr Duration drain_limit = 1s;
constexpr std::size_t joined_size = 16'384;  // what TLS sends as one

// Takes the server by value, as the coroutine runs as a task of its own and must not depend on the
// caller's copy.
async::Awaitable<std::shared_ptr<TurnConnection>> open_connection(TurnStreamServer server) {
  auto connection = std::make_shared<TurnConnection>(co_await boost::asio::this_coro::executor, server.tls);
  co_await connection->open(server);
  co_return connection;
}

/// Adds what waits behind the first frame: several leave at about the price of one.
Bytes join_frames(Bytes first, async::QueueReceiver<Bytes>& outgoing) {
  // The size is checked before a frame is added, so the result can exceed the limit by nearly one
  // frame; frames are never split.
  while (first.size() < joined_size) {
    const auto next = outgoing.try_take();
    if (!next) break;
    append(first, next->value());
  }
  return first;
}

/// Hands over what the server sends, for as long as the connection lives.
async::Awaitable<> read_turn_stream_frames(std::shared_ptr<TurnConnection> connection,
                                           std::shared_ptr<StreamSocket> socket, rtc::Endpoint source) {
  TurnFrameReader frames;
  while (!frames.is_malformed()) {
    frames.add(co_await connection->read_some(frames.space()));
    while (const auto datagram = frames.take()) {
      // The bytes are copied because the view is valid only until the next `space`. While this
      // send waits, nothing more is read from the connection.
      if (!co_await socket->received.send({Bytes(datagram->begin(), datagram->end()), source})) {
        throw EngineError("TURN receiver closed");
      }
      // The pointer is checked anew for each datagram, since the socket may go away while this
      // task was waiting.
      if (socket->udp != nullptr) socket->udp->arrivals().wake_all();
    }
  }
  throw EngineError(std::string(turn_framing_error_text));
}

}  // namespace

std::shared_ptr<TurnStream> TurnStream::start(const async::Executor& executor, StreamTurnEndpoint endpoint,
                                              std::shared_ptr<StreamSocket> socket) {
  auto [sender, receiver] = async::make_queue<Bytes>(capacity);
  const std::shared_ptr<TurnStream> stream(new TurnStream(std::move(endpoint), std::move(socket), std::move(sender)));
  // The task holds its own reference to the stream, so the stream lives until the task ends even
  // if the socket lets go of it.
  async::spawn(executor, work(stream, std::move(receiver))).detach("TURN stream");
  return stream;
}

rtc::SendResult TurnStream::try_send(const rtc::Transmit& transmit) {
  if (end_) return *end_;
  BytesView rest = transmit.contents;
  // At least 1, so that empty contents do not lead to a division by zero below.
  const std::size_t segment_size = std::max<std::size_t>(transmit.segment_size.value_or(rest.size()), 1);
  // Counts the frames before queueing any, rounding up: 2,500 bytes in segments of 1,200 need
  // three places.
  if (outgoing_.free_places() < (rest.size() + segment_size - 1) / segment_size) {
    // Remembered so that the task wakes the senders once it has taken frames from the queue.
    senders_wait_ = true;
    return rtc::NotNow{};
  }
  // Runs once even for empty contents, which the framing then refuses as a bad message.
  do {
    const BytesView datagram = rest.first(std::min(segment_size, rest.size()));
    rest = rest.subspan(datagram.size());
    auto frame = frame_for_turn_stream(datagram);
    if (!frame) return rtc::SocketError{std::errc::bad_message, std::string(turn_framing_error_text)};
    outgoing_.try_send(std::move(*frame));
  } while (!rest.empty());
  return rtc::Sent{};
}

// An orderly end and a failure differ in the error code that senders see. An exception of another
// type is recorded as well, then passed on.
async::Awaitable<> TurnStream::work(std::shared_ptr<TurnStream> stream, async::QueueReceiver<Bytes> outgoing) {
  try {
    co_await stream->run(outgoing);
    stream->finish({std::errc::broken_pipe, "TURN stream closed"});
  } catch (const EngineError& failure) {
    stream->finish({std::errc::connection_refused, failure.what()});
  } catch (...) {
    stream->finish({std::errc::connection_refused, "TURN stream worker panicked"});
    throw;
  }
}

async::Awaitable<> TurnStream::run(async::QueueReceiver<Bytes>& outgoing) {
  const auto connection = co_await connect();
  if (!connection) co_return;
  socket_->activity->latest_connection = endpoint_.server.tls ? StreamProtocol::tls : StreamProtocol::tcp;

  // Reading is a separate task, so frames from the server are still handed over while a write is
  // waiting.
  auto reading = async::spawn(co_await boost::asio::this_coro::executor,
                              read_turn_stream_frames(connection, socket_, endpoint_.mapped_address));
  while (true) {
    // The index tells what came first: 0 a stop, 1 the end of reading, 2 a frame to write.
    auto ready = co_await async::race(stop_, reading, outgoing);
    if (ready.index() == 0) break;
    if (ready.index() == 1) std::get<1>(std::move(ready)).value();  // it ends with a failure only
    const Bytes frames = join_frames(std::get<2>(std::move(ready)).value(), outgoing);
    // The places are free as soon as the frames have left the queue, so senders need not wait for
    // the write.
    wake_senders();
    if (!co_await async::within(write_limit, connection->write(frames))) {
      throw EngineError("TURN stream write timed out");
    }
  }
  if (!co_await async::within(drain_limit, drain(*connection, outgoing))) {
    throw EngineError("TURN stream drain timed out");
  }
}

async::Awaitable<std::shared_ptr<TurnConnection>> TurnStream::connect() {
  if (endpoint_.start_delay > Duration::zero()) {
    const auto ready = co_await async::race(stop_, async::after(endpoint_.start_delay));
    // The delay gives UDP a head start: if any datagram came that way meanwhile, no connection is
    // made. Without a delay this is not asked.
    if (ready.index() == 0 || socket_->activity->has_received_udp) co_return nullptr;
  }
  auto opening = async::spawn(co_await boost::asio::this_coro::executor, open_connection(endpoint_.server));
  auto ready = co_await async::race(stop_, opening, async::after(connect_limit));
  if (ready.index() == 0) co_return nullptr;
  if (ready.index() == 2) throw EngineError("TURN stream connection timed out");
  // Rethrows the failure if opening the connection failed.
  co_return std::get<1>(std::move(ready)).value();
}

async::Awaitable<> TurnStream::drain(TurnConnection& connection, async::QueueReceiver<Bytes>& outgoing) {
  while (auto frame = outgoing.try_take()) co_await connection.write(join_frames(std::move(*frame).value(), outgoing));
  // Comes after the last queued frame, since nothing can be written afterwards.
  co_await connection.end_writing();
}

void TurnStream::wake_senders() {
  // Clearing the flag keeps later writes from waking anyone until a sender is turned away again.
  if (std::exchange(senders_wait_, false) && socket_->udp != nullptr) socket_->udp->room().wake_all();
}

// The reason is stored first, so a sender that is woken gets it and does not queue again;
// `has_ended_` follows last, when the rest is in place.
void TurnStream::finish(rtc::SocketError reason) {
  end_ = std::move(reason);
  wake_senders();
  has_ended_.set(true);
}

}  // namespace zelto::peer
