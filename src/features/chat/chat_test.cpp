/*
 * Tests the chat first in pieces, then between two whole computers, then against a peer played by
 * hand. The fixture runs the real chat task on both sides and watches what either session lists;
 * as messages cross on other threads, it polls for an expected state instead of reading once. The
 * hostile cases run the real task on the viewer alone, while the test takes the host's keys and
 * speaks the records itself. There the outcome is read from whether the viewer's session still has
 * a chat transport.
 */
#include <gmock/gmock.h>

#include <thread>

#include "async/within.hpp"
#include "features/chat/chat.hpp"
#include "features/chat/chat_task.hpp"
#include "features/chat/message_rate.hpp"
#include "features/joined_computers_test.hpp"
#include "wire/chat_record.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using Connection = JoinedComputers::Connection;

TEST(MessageRate, begins_anew_a_second_after_its_first_message) {
  MessageRate rate(2);
  const Instant start = SteadyClock::now();
  // With a limit of 2, the calls at 0 and 900 ms use up the first second, so the one at 999 ms is
  // refused and told to wait the last millisecond. The refusal is not counted: at 1 s a new second
  // begins with room for two again.
  EXPECT_FALSE(rate.delay_for(start));
  EXPECT_FALSE(rate.delay_for(start + 900ms));
  EXPECT_EQ(rate.delay_for(start + 999ms), 1ms);
  EXPECT_FALSE(rate.delay_for(start + 1s));
  EXPECT_FALSE(rate.delay_for(start + 1s));
  EXPECT_EQ(rate.delay_for(start + 1s), 1s);
  // Two still under way fill the new second from the start, so even its first message has to wait.
  // The second begins at 2 s all the same, which is why a whole second is left. At 3 s with one
  // under way, one more fits and the next does not.
  EXPECT_EQ(rate.delay_for(start + 2s, 2), 1s) << "those may arrive together with the next ones";
  EXPECT_FALSE(rate.delay_for(start + 3s, 1));
  EXPECT_EQ(rate.delay_for(start + 3s), 1s);
}

class ChatBetweenTwo : public testing::Test {
protected:
  // Returns as soon as both tasks are started, before the two sides have agreed on the chat. A
  // message sent right after this may still be refused, so tests begin with `send_soon`.
  Connection chat() {
    Connection connection = computers.connect();
    connection.host->tasks.start(run_chat_task(connection.host->live));
    connection.viewer->tasks.start(run_chat_task(connection.viewer->live));
    return connection;
  }

  /// What the application is told.
  std::string send(const std::shared_ptr<session::Session>& session, std::string text) {
    try {
      computers.run(send_chat_message(session, std::move(text)));
      return "sent";
    } catch (const EngineError& error) {
      return error.what();
    }
  }
  // Tries for about five seconds and gives up without a word; the expectation that follows then
  // fails. Refused tries must leave no line behind, or the numbers in the expected lists would be
  // off.
  void send_soon(const std::shared_ptr<session::Session>& session, const std::string& text) {
    for (int i = 0; i < 500 && send(session, text) != "sent"; ++i) std::this_thread::sleep_for(10ms);
  }

  // One string for a line, such as "1 > hello" for the session that wrote it and "1 < hello" for
  // the one that received it.
  static std::vector<std::string> messages(const session::Session& session) {
    std::vector<std::string> lines;
    for (const auto& line : session.part<Chat>()->messages()) {
      lines.push_back(std::to_string(line.id) + (line.mine ? " > " : " < ") + line.text);
    }
    return lines;
  }
  static testing::AssertionResult shows(const session::Session& session, const std::vector<std::string>& expected) {
    // Ends at the first match, or after about five seconds. On failure it prints what was there
    // instead.
    for (int i = 0; i < 500 && messages(session) != expected; ++i) std::this_thread::sleep_for(10ms);
    return messages(session) == expected ? testing::AssertionSuccess()
                                         : testing::AssertionFailure() << testing::PrintToString(messages(session));
  }

  JoinedComputers computers;
};

constexpr const char* unavailable = "Chat is unavailable for this session";

TEST_F(ChatBetweenTwo, both_write_and_what_they_wrote_outlasts_their_connections) {
  EXPECT_EQ(send(computers.host, "too early"), unavailable);
  Connection first = chat();
  send_soon(computers.host, "hello");
  EXPECT_TRUE(shows(*computers.viewer, {"1 < hello"}));
  EXPECT_EQ(send(computers.viewer, "hi\nthere"), "sent");
  // A line break within a message passes, but a message of nothing but blanks is refused and must
  // not show up in the lists below.
  EXPECT_EQ(send(computers.viewer, " \n"), "Enter a plain-text message of up to 2,048 bytes");
  EXPECT_TRUE(shows(*computers.host, {"1 > hello", "2 < hi\nthere"}));

  Connection second = chat();
  // Nothing the test could poll tells that the second connection has taken up the chat, so it gets
  // a moment before the first one is cut.
  std::this_thread::sleep_for(200ms);
  computers.cut(first);
  EXPECT_TRUE(shows(*computers.host, {"1 > hello", "2 < hi\nthere"})) << "after a renewal";
  computers.cut(second);
  // Without a connection the list reads as empty, but the messages are kept: the third connection
  // brings them back, and numbering goes on at 3.
  EXPECT_TRUE(shows(*computers.host, {})) << "nobody would get an answer";
  EXPECT_EQ(send(computers.host, "too late"), unavailable);
  const Connection third = chat();
  send_soon(computers.viewer, "back again");
  EXPECT_TRUE(shows(*computers.host, {"1 > hello", "2 < hi\nthere", "3 < back again"})) << "after a cut line";
}

TEST_F(ChatBetweenTwo, somebody_who_writes_much_is_slowed_down_and_old_messages_go) {
  const Connection connection = chat();
  send_soon(computers.host, "1");
  std::vector<std::thread> people;
  for (int i = 0; i < 3; ++i) {
    people.emplace_back([&] {
      // Each thread expects "sent", so a sender over the limit has to be held up and not refused.
      // Together with the first message that makes 1 + 3 * 7 = 22, more than the 16 at once that a
      // receiver puts up with in the hostile cases below. If they were not spread out, the viewer
      // would end the chat before it had them all.
      for (int n = 0; n < 7; ++n) EXPECT_EQ(send(computers.host, "more"), "sent");
    });
  }
  for (std::thread& person : people) person.join();
  EXPECT_EQ(messages(*computers.host).size(), 22u);
  for (int i = 0; i < 500 && messages(*computers.viewer).size() < 22; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(messages(*computers.viewer).size(), 22u);

  const auto chat = computers.host->part<Chat>();
  // Appended straight to the list, past the limit on sending. 22 + 59 = 81 is one more than is
  // kept, so the message with number 1 goes and number 2 comes first.
  for (int i = 0; i < 59; ++i) chat->append_message(true, "x");
  EXPECT_EQ(messages(*computers.host).size(), 80u);
  EXPECT_EQ(messages(*computers.host).front(), "2 > more");
}

bool has_chat(const session::Session& session) {
  return static_cast<bool>(session.part<Chat>()->transport());
}

TEST(ChatGrant, without_it_there_is_no_chat) {
  const JoinedComputers computers({.files = true});
  const Connection connection = computers.connect();
  connection.viewer->tasks.start(run_chat_task(connection.viewer->live));
  // The host's task must end by itself when the grant lacks chat, so it runs in the foreground
  // with a time limit. The viewer's task waits in the background for an offer that does not come.
  EXPECT_TRUE(computers.run(async::within(2s, run_chat_task(connection.host->live))));
  EXPECT_FALSE(has_chat(*computers.viewer));
}

/// A peer that does not keep to the rules loses the chat, and only that.
TEST(HostileChat, ends_with_the_first_breach) {
  const auto say = [](session::SealedChannel& channel, std::string_view record) -> async::Awaitable<> {
    co_await channel.send(as_bytes(record));
  };
  using Channel = session::SealedChannel;
  // 2,200 bytes of text after the prefix, above the 2,048 that a message may have.
  const std::string too_long = "ZCH1:text:" + std::string(2200, 'x');
  // A case ends the chat unless it says otherwise. The first two mark the limit from both sides:
  // 16 messages in a row are accepted, the 17th is a breach.
  const struct {
    const char* name;
    std::function<async::Awaitable<>(rtc::DataChannel&, Channel&)> breach;
    bool ends = true;
  } cases[] = {
      {"keeps to them",
       [&](auto&, Channel& peer) -> async::Awaitable<> {
         for (int i = 0; i < 16; ++i) co_await say(peer, "ZCH1:text:x");
       },
       false},
      {"talks too much",
       [&](auto&, Channel& peer) -> async::Awaitable<> {
         for (int i = 0; i < 17; ++i) co_await say(peer, "ZCH1:text:x");
       }},
      {"no message", [&](auto&, Channel& peer) { return say(peer, "ZCH1:grant"); }},
      {"no text", [&](auto&, Channel& peer) { return say(peer, "ZCH1:text:\x1b[2J"); }},
      {"too long", [&](auto&, Channel& peer) { return say(peer, too_long); }},
      {"not sealed",
       [&](rtc::DataChannel& channel, Channel&) -> async::Awaitable<> { co_await channel.send(Bytes(100)); }},
  };
  for (const auto& [name, breach, ends] : cases) {
    const JoinedComputers computers;
    const Connection connection = computers.connect();
    connection.viewer->tasks.start(run_chat_task(connection.viewer->live));
    // Plays the host up to the agreed state, and breaches only after the viewer's answer, so that
    // what is tested is a running chat and not its beginning. The channel is handed back to be
    // still held during the checks; the case that keeps to the rules needs it open.
    const auto until_here =
        computers.run([](const session::LiveConnection& host, auto breach) -> async::Awaitable<rtc::DataChannel> {
          rtc::DataChannel channel = host.channels->open("zelto-chat-v1");
          Channel peer(channel, host.keys->take_chat_channel_keys(), {"", ""});
          co_await session::until_open(channel, "");
          co_await peer.send(as_bytes(wire::chat_grant));
          EXPECT_EQ(as_text(co_await peer.receive()), wire::chat_ready);
          co_await breach(channel, peer);
          co_await take(async::after(100ms));
          co_return channel;
        }(connection.host->live, breach));
    EXPECT_EQ(has_chat(*computers.viewer), !ends) << name;
    // The session must outlast the lost chat.
    EXPECT_TRUE(computers.viewer->may_continue());
  }
}

TEST(HostileChat, begins_only_as_agreed) {
  const struct {
    const char* name;
    rtc::ChannelSettings settings;
    std::string_view word;
    bool begins;
  } cases[] = {
      {"as agreed", {.label = "zelto-chat-v1"}, wire::chat_grant, true},
      {"wrong word", {.label = "zelto-chat-v1"}, wire::chat_ready, false},
      {"unordered", {.label = "zelto-chat-v1", .ordered = false}, wire::chat_grant, false},
      {"another channel", {.label = "zelto-chat-v2"}, wire::chat_grant, false},
  };
  for (const auto& [name, settings, word, begins] : cases) {
    const JoinedComputers computers;
    const Connection connection = computers.connect();
    connection.viewer->tasks.start(run_chat_task(connection.viewer->live));
    // Made directly on the peer connection, as the cases need settings that differ from the agreed
    // ones.
    rtc::DataChannel channel = connection.host->peer_connection->create_data_channel(settings);
    {
      session::SealedChannel peer(channel, connection.host->live.keys->take_chat_channel_keys(), {"", ""});
      computers.run([](auto& peer, std::string_view word) -> async::Awaitable<> {
        // Does not wait for the viewer's answer, since in the cases that must fail none is due.
        // The pause gives the viewer time to take up the chat or to decline.
        co_await peer.send(as_bytes(word));
        co_await take(async::after(200ms));
      }(peer, word));
    }
    EXPECT_EQ(has_chat(*computers.viewer), begins) << name;
  }
}

}  // namespace
}  // namespace zelto::features
