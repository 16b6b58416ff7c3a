#include <gmock/gmock.h>

#include "features/chat/chat.hpp"
#include "peer/session/played_session.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

std::vector<std::string> chat_of(const PlayedEngine& engine) {
  std::vector<std::string> texts;
  for (const auto& line : engine.session->part<features::Chat>()->messages()) texts.push_back(line.text);
  return texts;
}

template <class Condition>
bool soon(Condition condition) {
  for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
  return condition();
}

TEST(SessionFeatures, people_write_to_each_other_across_renewals) {
  PlayedSession session({.chat = true});
  const auto can_write = [&] {
    return session.host.session->part<features::Chat>()->transport() &&
           session.viewer.session->part<features::Chat>()->transport();
  };
  auto first = session.connect();
  ASSERT_TRUE(soon(can_write));
  session.run(features::send_chat_message(session.viewer.session, "hello"));
  EXPECT_TRUE(soon([&] { return chat_of(session.host) == std::vector<std::string>{"hello"}; }));

  auto second = session.connect(&first);
  EXPECT_EQ(session.reason_of_end(first.viewer), "");
  EXPECT_EQ(session.reason_of_end(first.host), "");
  ASSERT_TRUE(soon(can_write));
  session.run(features::send_chat_message(session.host.session, "hi"));
  EXPECT_TRUE(soon([&] { return chat_of(session.viewer) == std::vector<std::string>{"hello", "hi"}; }));
}

}  // namespace
}  // namespace zelto::peer
