/*
 * Tests sending and listing chat messages through the engine's commands, for a session this
 * computer views and one it hosts. The test first has no transport, then lets a second thread play
 * its part, and at last ends both sessions to see them refused.
 */
#include <fmt/format.h>

#include "engine/engine_test.hpp"
#include "features/chat/chat.hpp"

namespace zelto::engine {
namespace {

class ChatCommands : public TestEngine {
protected:
  // Returns the second part of the result, which holds the answer or the sentence of a failure.
  // The text enters the JSON unescaped, so it must contain no quotes or backslashes.
  std::string send(const Uuid& id, const std::string& text) {
    return call("remote_chat_send", fmt::format(R"({{"session":"{}","text":"{}"}})", id.text(), text).c_str()).second;
  }
  std::string messages(const Uuid& id) {
    return call("remote_chat_messages", fmt::format(R"({{"session":"{}"}})", id.text()).c_str()).second;
  }
};

constexpr const char* not_current = "Chat requires a current, accepted session";

TEST_F(ChatCommands, reach_the_session_on_either_side) {
  const Uuid viewed = open_active_session(), hosted = Uuid::random();
  const auto session = new_session(hosted, true);
  // The hosted session is put into the shared state by hand: status and link must name the same
  // id, and the phase must be active.
  change([&](EngineSharedState& shared) {
    shared.status.session = hosted;
    shared.status.phase = Phase::active;
    shared.status.sharing = true;
    shared.linked_session = hosted;
    shared.link.session = session;
  });
  EXPECT_EQ(messages(hosted), "[]");
  EXPECT_EQ(messages(viewed), "[]");
  EXPECT_EQ(messages(Uuid::random()), not_current);
  // Reading works without a transport, as above, but sending does not.
  EXPECT_EQ(send(hosted, "hello"), "Chat is unavailable for this session");

  const auto chat = session->part<features::Chat>();
  auto requests = async::make_queue<features::ChatSendRequest>(1);
  const auto registration = features::Chat::register_transport(chat, std::move(requests.sender));
  // `send` blocks this thread until its request is answered, so the answer has to come from
  // another thread with a runtime of its own. That thread also appends the message, which is why
  // the list shows it.
  std::thread other([&] {
    async::Runtime runtime({.name = "other"});
    auto request = runtime.spawn(requests.receiver.receive()).wait().value();
    chat->append_message(true, request->text);
    request->answer.send({});
  });
  EXPECT_EQ(send(hosted, "hello"), "null");
  other.join();
  EXPECT_EQ(messages(hosted), R"([{"id":1,"mine":true,"text":"hello"}])");
  EXPECT_EQ(messages(viewed), "[]");
  EXPECT_EQ(send(hosted, ""), "Enter a plain-text message of up to 2,048 bytes");
  EXPECT_EQ(call("remote_chat_send", fmt::format(R"({{"session":"{}"}})", hosted.text()).c_str()).second,
            "Missing or invalid argument: text");

  change([](EngineSharedState& shared) { shared.status.phase = Phase::closing; });
  EXPECT_EQ(messages(hosted), not_current);
  // The hosted session stopped counting when its phase changed; the viewed one does so when its
  // stop is raised.
  change([&](EngineSharedState& shared) { find_session_entry(shared.sessions, viewed)->link.stop->raise(); });
  EXPECT_EQ(messages(viewed), not_current);
}

}  // namespace
}  // namespace zelto::engine
