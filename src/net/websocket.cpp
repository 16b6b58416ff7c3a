#include "net/websocket.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/buffer.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/http/error.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <string>

#include "async/within.hpp"
#include "net/line.hpp"
#include "net/proxy_tunnel.hpp"

namespace zelto::net {
namespace {

namespace beast = boost::beast;
using Cause = WebsocketEnd::Cause;

constexpr Duration goodbye_limit = std::chrono::seconds(2);
constexpr std::size_t write_buffer = 131'072;
constexpr auto as_result = boost::asio::as_tuple(boost::asio::use_awaitable);

bool is_protocol_error(const boost::system::error_code& error) {
  if (error == beast::http::error::end_of_stream || error == beast::http::error::partial_message) return false;
  return error.category() == make_error_code(beast::websocket::error::closed).category() ||
         error.category() == make_error_code(beast::http::error::end_of_stream).category();
}

}  // namespace

/// What one websocket needs from its beginning to its end. All of it is touched by one task only.
class Websocket::Owner {
public:
  Owner(const async::Executor& executor, const WebsocketSettings& settings) : stream_(executor, settings.write_limit) {
    stream_.read_message_max(settings.largest_message);
    stream_.write_buffer_bytes(write_buffer);
    stream_.auto_fragment(false);
    stream_.text(true);
  }

  static async::Awaitable<> run(Url url, std::optional<Url> proxy, WebsocketSettings settings,
                                async::Reply<WebsocketResult<void>> opened, async::Cell<Heard> heard,
                                async::QueueSender<WebsocketResult<WebsocketMessage>> incoming,
                                async::QueueReceiver<Outgoing> outgoing) {
    using namespace boost::asio::experimental::awaitable_operators;
    Owner owner(co_await boost::asio::this_coro::executor, settings);
    if (const auto failure = co_await owner.open(url, proxy)) {
      opened.send(tl::unexpected(*failure));
      co_return;
    }
    heard.set({.anything = BootClock::now()});
    opened.send({});
    co_await (owner.read(std::move(incoming), heard) && owner.write(std::move(outgoing)));
  }

private:
  async::Awaitable<std::optional<WebsocketEnd>> open(const Url& url, const std::optional<Url>& proxy) {
    if (url.scheme() != "wss" && url.scheme() != "ws") co_return WebsocketEnd{Cause::invalid};
    const Url& first = proxy ? *proxy : url;
    if (!co_await line().connect(std::string(first.host_name()), first.port_or_default())) {
      co_return WebsocketEnd{proxy ? Cause::proxy_unreachable : Cause::disconnected};
    }
    if (proxy) {
      if (const auto failure = co_await open_tunnel(line().socket(), *proxy, url)) co_return failure;
    }
    if (url.scheme() == "wss") {
      if (const auto failure = co_await line().start_tls(std::string(url.host_name()))) co_return failure;
    }
    co_return co_await shake_hands(url);
  }

  async::Awaitable<std::optional<WebsocketEnd>> shake_hands(const Url& url) {
    std::string host(url.host().value_or(""));
    if (url.port()) host += ":" + std::to_string(*url.port());
    beast::websocket::response_type response;
    const auto [error] = co_await stream_.async_handshake(response, host, std::string(url.target()), as_result);
    if (!error) co_return std::nullopt;
    if (error == beast::websocket::error::upgrade_declined) {
      co_return WebsocketEnd{Cause::refused, static_cast<std::uint16_t>(response.result_int())};
    }
    co_return end_by(error);
  }

  /// Hands over one message after the other.
  async::Awaitable<> read(async::QueueSender<WebsocketResult<WebsocketMessage>> incoming, async::Cell<Heard> heard) {
    stream_.control_callback([heard](beast::websocket::frame_type kind, auto) mutable {
      const BootInstant now = BootClock::now();
      heard.set({now, kind == beast::websocket::frame_type::pong ? now : heard.get().answer});
    });
    for (;;) {
      WebsocketMessage message;
      auto buffer = boost::asio::dynamic_buffer(message.content);
      const auto [error, size] = co_await stream_.async_read(buffer, as_result);
      if (error) {
        co_await incoming.send(tl::unexpected(end_by(error)));
        co_return;
      }
      heard.set({BootClock::now(), heard.get().answer});
      message.is_text = stream_.got_text();
      co_await incoming.send(std::move(message));
    }
  }

  async::Awaitable<> write(async::QueueReceiver<Outgoing> outgoing) {
    while (auto next = co_await outgoing.receive()) {
      if (next->kind == Outgoing::Kind::goodbye) {
        co_await async::within(goodbye_limit, say_goodbye());
        line().close();
        co_return;
      }
      line().begin_message();
      const auto error = co_await write(*next);
      line().end_message();
      next->reply.send(error ? WebsocketResult<void>(tl::unexpected(end_by(error))) : WebsocketResult<void>());
    }
  }

  async::Awaitable<boost::system::error_code> write(const Outgoing& outgoing) {
    if (outgoing.kind == Outgoing::Kind::ping) {
      const auto [error] = co_await stream_.async_ping({}, as_result);
      co_return error;
    }
    const auto bytes = outgoing.text.bytes();
    const auto [error, size] = co_await stream_.async_write(boost::asio::buffer(bytes.data(), bytes.size()), as_result);
    co_return error;
  }

  async::Awaitable<> say_goodbye() {
    if (stream_.is_open()) co_await stream_.async_close(beast::websocket::close_code::none, as_result);
  }

  WebsocketEnd end_by(const boost::system::error_code& error) {
    // The answer to a close frame may fail, when the other side has hung up already; the frame counts all the same.
    const auto code = stream_.reason().code;
    if (error == beast::websocket::error::closed || code != beast::websocket::close_code::none) {
      return {Cause::closed, static_cast<std::uint16_t>(code)};
    }
    if (error == beast::error::timeout) return {Cause::stalled};
    return {is_protocol_error(error) ? Cause::invalid : Cause::disconnected};
  }

  Line& line() { return stream_.next_layer(); }

  beast::websocket::stream<Line> stream_;
};

async::Awaitable<WebsocketResult<Websocket>> Websocket::connect(Url url, std::optional<Url> proxy,
                                                                WebsocketSettings settings) {
  auto incoming = async::make_queue<WebsocketResult<WebsocketMessage>>(1);
  auto outgoing = async::make_queue<Outgoing>(1);
  auto opened = async::make_one_shot<WebsocketResult<void>>();
  Websocket websocket;
  websocket.incoming_ = std::move(incoming.receiver);
  websocket.outgoing_ = std::move(outgoing.sender);
  websocket.owner_ =
      async::spawn(co_await boost::asio::this_coro::executor,
                   Owner::run(std::move(url), std::move(proxy), settings, std::move(opened.reply), websocket.heard_,
                              std::move(incoming.sender), std::move(outgoing.receiver)));
  const auto result = co_await opened.answer.receive();
  if (!result) throw async::TaskEnded();
  if (!*result) co_return tl::unexpected(result->error());
  co_return websocket;
}

async::Awaitable<WebsocketResult<void>> Websocket::send(SecretText text) {
  return send(Outgoing{Outgoing::Kind::text, std::move(text)});
}

async::Awaitable<WebsocketResult<void>> Websocket::ping() {
  return send(Outgoing{Outgoing::Kind::ping});
}

async::Awaitable<WebsocketResult<void>> Websocket::send(Outgoing outgoing) {
  auto [reply, answer] = async::make_one_shot<WebsocketResult<void>>();
  outgoing.reply = std::move(reply);
  co_await outgoing_.send(std::move(outgoing));
  co_return (co_await answer.receive()).value_or(tl::unexpected(WebsocketEnd{Cause::disconnected}));
}

async::Task<> Websocket::say_goodbye() && {
  // Where messages still wait to leave, no close frame would get through.
  if (outgoing_.try_send(Outgoing{Outgoing::Kind::goodbye}) != async::Sent::yes) owner_.abort();
  incoming_ = {};
  return std::move(owner_);
}

}  // namespace zelto::net
