#include <gmock/gmock.h>

#include <fstream>

#include "async/within.hpp"
#include "features/chat/chat.hpp"
#include "features/connection_end_test.hpp"
#include "features/files/file_owner_registry.hpp"
#include "features/printing/host_printing.hpp"
#include "features/sound/own_sound.hpp"
#include "peer/session/played_session_test.hpp"
#include "session/connection/viewer_choices.hpp"
#include "support/eventually.hpp"
#include "support/own_network.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using test::eventually;

std::vector<std::string> chat_of(const PlayedEngine& engine) {
  std::vector<std::string> texts;
  for (const auto& line : engine.session->part<features::Chat>()->messages()) texts.push_back(line.text);
  return texts;
}

void forget_activity(const PlayedEngine& host) {
  host.session->part<session::ViewerActivity>()->note(BootClock::now() - 2h);
}
bool was_active(const PlayedEngine& host) {
  return host.session->part<session::ViewerActivity>()->last() > BootClock::now() - 1h;
}

TEST(SessionFeatures, people_write_to_each_other_across_renewals) {
  PlayedSession session({.chat = true});
  const auto can_write = [&] {
    return session.host.session->part<features::Chat>()->transport() &&
           session.viewer.session->part<features::Chat>()->transport();
  };
  auto first = session.connect();
  ASSERT_TRUE(eventually(can_write));
  forget_activity(session.host);
  session.run(features::send_chat_message(session.viewer.session, "hello"));
  EXPECT_TRUE(eventually([&] { return chat_of(session.host) == std::vector<std::string>{"hello"}; }));
  EXPECT_TRUE(eventually([&] { return was_active(session.host); }));

  auto second = session.connect(&first);
  EXPECT_EQ(session.reason_of_end(first.viewer), "");
  EXPECT_EQ(session.reason_of_end(first.host), "");
  ASSERT_TRUE(eventually(can_write));
  session.run(features::send_chat_message(session.host.session, "hi"));
  EXPECT_TRUE(eventually([&] { return chat_of(session.viewer) == std::vector<std::string>{"hello", "hi"}; }));
}

TEST(SessionFeatures, no_message_is_lost_with_its_connection) {
  test::enter_own_network();
  PlayedSession session({.chat = true});
  auto first = session.connect();
  for (const PlayedEngine* engine : {&session.host, &session.viewer}) {
    ASSERT_TRUE(eventually([&] { return bool(engine->session->part<features::Chat>()->transport()); }));
  }
  test::cut_present_connections();
  session.run(features::send_chat_message(session.viewer.session, "hello"));
  session.run(features::send_chat_message(session.host.session, "hi"));
  auto second = session.connect(&first);
  EXPECT_EQ(session.reason_of_end(first.viewer), "");
  first.host.flags.stop.raise();  // it would notice by itself later
  EXPECT_TRUE(eventually([&] { return chat_of(session.host) == std::vector<std::string>{"hi", "hello"}; }));
  EXPECT_TRUE(eventually([&] { return chat_of(session.viewer) == std::vector<std::string>{"hello", "hi"}; }));
}

TEST(SessionFeatures, many_messages_at_once_after_a_silence_end_no_chat) {
  test::enter_own_network();
  PlayedSession session({.chat = true});
  auto ends = session.connect();
  const auto chat = session.viewer.session->part<features::Chat>();
  ASSERT_TRUE(eventually([&] { return bool(chat->transport()); }));
  ASSERT_EQ(std::system("nft 'add table inet cut; add chain inet cut input { type filter hook input priority 0; }; "
                        "add rule inet cut input meta l4proto udp drop'"),
            0);
  std::vector<std::string> sent;
  try {
    for (int i = 0; i < 24; ++i) {
      session.run(features::send_chat_message(session.viewer.session, std::to_string(i)));
      sent.push_back(std::to_string(i));
    }
  } catch (const EngineError&) {  // the person may try again
  }
  ASSERT_EQ(std::system("nft delete table inet cut"), 0);
  EXPECT_TRUE(eventually([&] { return chat_of(session.host) == sent; }));
  EXPECT_TRUE(chat->transport());
}

TEST(SessionFeatures, a_colleague_gets_neither_sound_nor_documents) {
  session::LiveConnection watching;
  watching.session = features::new_session({.is_host = true, .is_colleague = true});
  watching.peer_capabilities = {"sound", "print"};
  const async::Runtime host({.name = "host"});
  for (const auto feature : {features::send_own_sound, features::watch_print_spool, features::send_print_jobs}) {
    EXPECT_TRUE(host.spawn(async::within(1s, feature(watching))).wait().value()) << "goes on";
  }
}

std::shared_ptr<features::FileOwnerHandle> files_of(const PlayedEngine& engine) {
  return engine.core.part<features::FileOwnerRegistry>()->start_file_owner(engine.session);
}

std::string read(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

TEST(SessionFeatures, a_file_crosses_while_its_connection_is_replaced_and_cut) {
  PlayedSession session({.files = true});
  auto first = session.connect();
  const auto host = files_of(session.host), viewer = files_of(session.viewer);
  const auto is_connected = [&] {
    return host->file_transfer_status().connected && viewer->file_transfer_status().connected;
  };
  ASSERT_TRUE(eventually(is_connected));
  const std::filesystem::path source = session.host.core.data_dir / "file",
                              place = session.viewer.core.data_dir / "new";
  const std::string text(100'000'000, 'x');
  std::ofstream(source) << text;
  session.run(host->files_command_offer(source.string()));
  ASSERT_TRUE(eventually([&] { return viewer->file_transfer_status().incoming.has_value(); }));
  session.run(viewer->files_command_answer(viewer->file_transfer_status().incoming->id, place.string()));
  const auto has_more_than = [&](std::uint64_t bytes) {
    return eventually([&] { return viewer->file_transfer_status().incoming->offset > bytes; }, 60s);
  };
  ASSERT_TRUE(has_more_than(1'000'000));
  forget_activity(session.host);
  ASSERT_TRUE(has_more_than(10'000'000));
  EXPECT_TRUE(was_active(session.host));

  auto second = session.connect(&first);
  EXPECT_EQ(session.reason_of_end(first.viewer), "");
  EXPECT_EQ(session.reason_of_end(first.host), "");

  for (PlayedConnection* end : {&second.host, &second.viewer}) {
    end->flags.hold_end.set(true);
    end->flags.stop.raise();
  }
  ASSERT_TRUE(eventually([&] { return !host->file_transfer_status().connected; }));
  auto third = session.connect(&second);
  const auto is_complete = [&] {
    return host->file_transfer_status().outgoing->phase == features::TransferPhase::complete;
  };
  ASSERT_TRUE(eventually(is_complete, 60s));
  EXPECT_TRUE(read(place) == text);

  session.host.session->end();
  session.viewer.session->end();
  session.run(session.host.core.part<features::FileOwnerRegistry>()->finish_all());
}

}  // namespace
}  // namespace zelto::peer
