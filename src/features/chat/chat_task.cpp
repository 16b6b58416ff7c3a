#include "features/chat/chat_task.hpp"

#include <chrono>
#include <deque>

#include "async/task_group.hpp"
#include "async/within.hpp"
#include "features/chat/chat.hpp"
#include "features/chat/message_rate.hpp"
#include "session/connection/viewer_choices.hpp"
#include "wire/chat_record.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using session::LiveConnection;

constexpr const char* channel_label = "zelto-chat-v1";
constexpr std::size_t most_waiting_messages = 4;
constexpr std::uint32_t most_messages_a_second = 16;

/// The encrypted channel of one connection, shared by the task that sends and the one that receives.
struct ChatLink {
  ChatLink(const LiveConnection& connection, rtc::DataChannel way)
      : session(connection.session),
        chat(session->part<Chat>()),
        channel(std::move(way), connection.keys->take_chat_channel_keys(),
                {"Oversized chat record", "The chat connection closed"}, wire::largest_sealed_chat_record) {}
  /// A text that arrived just now may come twice, but none is lost.
  ~ChatLink() {
    forget_arrived();
    chat->add_lost_texts(sent);
  }
  ChatLink(const ChatLink&) = delete;
  ChatLink& operator=(const ChatLink&) = delete;

  void forget_arrived() {
    constexpr std::size_t permissions = 1;  // came first
    for (; !sent.empty() && forgotten + permissions < channel.arrived(); ++forgotten) sent.pop_front();
  }
  std::uint32_t under_way() {
    forget_arrived();
    return static_cast<std::uint32_t>(sent.size());
  }

  const std::shared_ptr<session::Session> session;
  const std::shared_ptr<Chat> chat;
  session::SealedChannel channel;
  std::deque<std::string> sent;  // those that may still be on their way
  std::size_t forgotten = 0;
};

async::Awaitable<> send_chat_record(ChatLink& link, SecretBytes record, Instant deadline) {
  async::Sent sent;
  try {
    sent = co_await link.channel.send(record, deadline - SteadyClock::now());
  } catch (const wire::RecordChannelError&) {
    throw EngineError("Cannot protect the chat message");
  }
  require(sent != async::Sent::full, "Chat transmission timed out");
  require(sent == async::Sent::yes, "Chat transmission failed");
}

async::Awaitable<> say(ChatLink& link, std::string_view word) {
  return send_chat_record(link, SecretBytes(word.begin(), word.end()), SteadyClock::now() + 2s);
}

/// The host allows the chat, and the viewer answers. Only who holds the keys of the session can say either.
async::Awaitable<std::shared_ptr<ChatLink>> exchange_chat_permission(LiveConnection connection,
                                                                     rtc::DataChannel channel) {
  co_await session::until_open(channel, "Chat channel did not open");
  const auto link = std::make_shared<ChatLink>(connection, std::move(channel));
  const bool is_host = link->session->facts.is_host;
  if (is_host) co_await say(*link, wire::chat_grant);
  const SecretBytes word = co_await link->channel.receive();
  require(link->session->may_continue() && as_text(word) == (is_host ? wire::chat_ready : wire::chat_grant),
          "Chat permission was not authenticated");
  if (!is_host) co_await say(*link, wire::chat_ready);
  co_return link;
}

async::Awaitable<> send_text(ChatLink& link, const std::string& text, Instant deadline) {
  SecretBytes record(wire::chat_text_prefix.begin(), wire::chat_text_prefix.end());
  record.insert(record.end(), text.begin(), text.end());
  return send_chat_record(link, std::move(record), deadline);
}

async::Awaitable<> send_messages(std::shared_ptr<ChatLink> link, async::QueueReceiver<ChatSendRequest> requests) {
  // Half of what the other side bears: some may reach it late, together with the next ones.
  MessageRate rate(most_messages_a_second / 2);
  auto lost_texts = link->chat->lost_texts();
  while (true) {
    auto ready = co_await async::race(lost_texts, requests);
    if (ready.index() == 0 && std::get<0>(ready).empty()) continue;
    while (const auto delay = rate.delay_for(SteadyClock::now(), link->under_way())) {
      co_await take(async::after(*delay));
    }
    if (ready.index() == 0) {
      if (auto text = link->chat->take_lost_text()) {
        link->sent.push_back(*text);
        co_await send_text(*link, *text, SteadyClock::now() + 3s);
      }
      continue;
    }
    auto& request = std::get<1>(ready);
    if (!request) co_return;
    if (!link->session->may_continue() || SteadyClock::now() >= request->deadline || !request->answer.is_wanted()) {
      request->answer.send(tl::unexpected(EngineError("The chat message expired")));
      continue;
    }
    try {
      co_await send_text(*link, request->text, request->deadline);
    } catch (const EngineError& error) {
      request->answer.send(tl::unexpected(error));
      throw;
    }
    link->sent.push_back(request->text);
    link->chat->append_message(true, std::move(request->text));
    request->answer.send({});
  }
}

async::Awaitable<> receive_messages(std::shared_ptr<ChatLink> link) {
  MessageRate rate(most_messages_a_second);
  const auto activity = link->session->part<session::ViewerActivity>();
  while (true) {
    const SecretBytes record = co_await link->channel.receive();
    require(link->session->may_continue(), "The chat session ended");
    require(!rate.delay_for(SteadyClock::now()), "The peer exceeded the chat rate limit");
    link->chat->append_message(false, std::string(wire::read_chat_message(as_text(record))));
    activity->note();
  }
}

/// Goes on until something ends it, with an `EngineError`.
async::Awaitable<> carry_chat(LiveConnection connection, rtc::DataChannel channel) {
  require(session::is_session_channel(channel.settings(), channel_label) && connection.may_continue(),
          "Chat is unavailable");
  const std::shared_ptr<ChatLink> link =
      require(co_await async::within(6s, exchange_chat_permission(connection, std::move(channel))),
              "Chat permission exchange timed out");
  auto requests = async::make_queue<ChatSendRequest>(most_waiting_messages);
  const auto registration = Chat::register_transport(link->chat, std::move(requests.sender));
  async::TaskGroup tasks(co_await boost::asio::this_coro::executor);
  tasks.start(send_messages(link, std::move(requests.receiver)));
  tasks.start(receive_messages(link));
  std::rethrow_exception(co_await take(tasks));
}

}  // namespace

async::Awaitable<> run_chat_task(LiveConnection connection) {
  const session::SessionFacts& facts = connection.session->facts;
  if (facts.is_host && !facts.grants.chat) co_return;
  std::optional<rtc::DataChannel> channel;
  if (facts.is_host) {
    channel = connection.channels->open(channel_label);
  } else {
    channel = co_await async::within(8s, connection.channels->accept(channel_label));
  }
  if (!channel) co_return;
  try {
    co_await carry_chat(connection, *channel);
  } catch (const EngineError&) {  // the application sees that there is no chat any more
  }
  co_await async::within(1s, channel->close());
}

}  // namespace zelto::features
