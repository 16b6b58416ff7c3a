#include <gmock/gmock.h>

#include <cstdlib>
#include <random>

#include "media/png.hpp"
#include "peer/session/played_session_test.hpp"
#include "platform/files.hpp"
#include "session/connection/viewer_choices.hpp"
#include "session/requests/clipboard_delivery.hpp"
#include "support/own_network.hpp"

namespace zelto::peer {
namespace {

/// Two computers, each with a screen and a clipboard of its own.
class SharedClipboard : public testing::Test {
protected:
  SharedClipboard() {
    session_.viewer.core.seat = platform::x11_seat(viewer_screen_.display());
    ::setenv("XDG_CACHE_HOME", (session_.host.core.data_dir / "cache").c_str(), 1);
  }
  ~SharedClipboard() override { ::unsetenv("XDG_CACHE_HOME"); }

  /// What the application at the viewer is told.
  std::string cross(bool push) {
    return session_.run(ask(session_.viewer.core, session_.viewer.session->facts.peer_id, push));
  }

  PlayedSession session_{{.clipboard = true}};
  const platform::VirtualServer viewer_screen_;

  // Other programs on the two computers.
  const std::shared_ptr<platform::Seat> at_host_ = platform::x11_seat(session_.screen->display());
  const std::shared_ptr<platform::Seat> at_viewer_ = platform::x11_seat(viewer_screen_.display());

private:
  static async::Awaitable<std::string> ask(session::EngineCore core, Uuid session, bool push) {
    try {
      co_await session::send_clipboard(core, session, push);
      co_return "done";
    } catch (const EngineError& error) {
      co_return error.what();
    }
  }
};

SecretBytes noise_picture(unsigned seed) {
  media::BgraFrame frame;
  frame.width = 1000;
  frame.height = 700;
  frame.stride = 4000;
  frame.pixels.resize(4 * 1000 * 700);
  std::ranges::generate(frame.pixels, std::mt19937(seed));
  return media::png_of(frame);
}

TEST_F(SharedClipboard, carries_text_pictures_and_files_both_ways) {
  session_.connect();
  ASSERT_TRUE(session_.next_picture());
  const auto activity = session_.host.session->part<session::ViewerActivity>();
  activity->note(BootClock::now() - std::chrono::hours(1));
  EXPECT_EQ(cross(false), "The remote clipboard is empty, or holds folders or more than 32 MB");
  EXPECT_EQ(cross(true), "The clipboard holds no text, picture or files");

  const std::filesystem::path folder = session_.host.core.data_dir;
  const struct {
    bool push;
    platform::Clipboard& from;
    platform::Clipboard& to;
    std::string_view text;
    const char* file;
  } ways[] = {{false, at_host_->clipboard(), at_viewer_->clipboard(), "Größe: 你好", "Übersicht 1.txt"},
              {true, at_viewer_->clipboard(), at_host_->clipboard(), "Жук\n2", "Übersicht 2.txt"}};
  for (const auto& way : ways) {
    SCOPED_TRACE(way.push ? "to the host" : "to the viewer");
    ASSERT_TRUE(way.from.set_text(SecretText(way.text)));
    EXPECT_EQ(cross(way.push), "done");
    EXPECT_EQ(way.to.text().value(), way.text);

    const SecretBytes picture = noise_picture(way.push);
    ASSERT_GT(picture.size(), 1'500'000u) << "more than programs hand over at once";
    ASSERT_TRUE(way.from.set_picture(picture));
    EXPECT_EQ(cross(way.push), "done");
    EXPECT_TRUE(way.to.picture().value() == picture);

    platform::replace_file(folder / way.file, as_bytes(way.text));
    ASSERT_TRUE(way.from.set_files({folder / way.file}));
    EXPECT_EQ(cross(way.push), "done");
    const auto files = way.to.files().value();
    ASSERT_EQ(files.size(), 1u);
    EXPECT_EQ(files[0].filename(), way.file);
    EXPECT_NE(files[0].parent_path(), folder);
    EXPECT_EQ(as_text(platform::read_file(files[0], 100).value()), way.text);
  }

  std::string_view next = "A";
  for (const bool push : {true, false, false}) {
    const std::string_view text = std::exchange(next, next == "A" ? "B" : "A");
    ASSERT_TRUE((push ? at_viewer_ : at_host_)->clipboard().set_text(SecretText(text)));
    EXPECT_EQ(cross(push), "done");
    EXPECT_EQ((push ? at_host_ : at_viewer_)->clipboard().text().value(), text) << "not what was there before";
  }
  for (const bool push : {true, false}) {
    ASSERT_TRUE((push ? at_viewer_ : at_host_)->clipboard().set_picture(SecretBytes(100, 7)));
    EXPECT_EQ(cross(push), push ? "The clipboard picture could not be read" : "The received picture is damaged");
  }
  ASSERT_TRUE(at_viewer_->clipboard().set_files({folder}));
  EXPECT_EQ(cross(true), "The clipboard holds a folder; use the Files tab for folders, many files or more than 32 MB");
  EXPECT_LT(activity->last(), BootClock::now() - std::chrono::minutes(59)) << "applications do all this by themselves";
}

struct OwnNetwork {
  OwnNetwork() { test::enter_own_network(); }
};

class ClipboardOnABadLine : OwnNetwork, public SharedClipboard {};

TEST_F(ClipboardOnABadLine, crosses_by_the_connection_before_when_the_next_one_was_given_up) {
  auto first = session_.connect();
  ASSERT_TRUE(session_.next_picture());
  ASSERT_EQ(std::system("nft 'add table inet cut; add chain inet cut input { type filter hook input priority 0; }; "
                        "add rule inet cut input meta l4proto udp @th,64,2 2 drop'"),
            0)
      << "no more pictures";
  auto second = session_.connect(&first);
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  for (PlayedConnection* end : {&second.host, &second.viewer}) {
    end->flags.hold_end.set(true);
    end->flags.stop.raise();
    session_.reason_of_end(*end);
  }
  ASSERT_TRUE(at_viewer_->clipboard().set_text(SecretText("text")));
  EXPECT_EQ(cross(true), "done");
}

TEST_F(ClipboardOnABadLine, crosses_by_the_next_connection_when_its_own_ends_meanwhile) {
  auto ends = session_.connect();
  ASSERT_TRUE(session_.next_picture());
  platform::Clipboard &host = at_host_->clipboard(), &viewer = at_viewer_->clipboard();
  for (const bool push : {true, false}) {
    SCOPED_TRACE(push ? "to the host" : "to the viewer");
    ASSERT_TRUE((push ? viewer : host).set_text(SecretText(push ? "there" : "back")));
    test::cut_present_connections();
    std::thread person([&] { EXPECT_EQ(cross(push), "done"); });
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    auto next = session_.connect(&ends);
    person.join();
    EXPECT_EQ((push ? host : viewer).text().value(), push ? "there" : "back");
    ends.host.flags.stop.raise();  // it would notice by itself later
    session_.reason_of_end(ends.host);
    ends = std::move(next);
  }

  ASSERT_TRUE(viewer.set_text(SecretText("newer")));
  const auto last = session_.connect(&ends);
  session_.reason_of_end(ends.viewer);
  EXPECT_EQ(cross(false), "done");
  EXPECT_EQ(viewer.text().value(), "newer") << "than what is still at the host";
}

}  // namespace
}  // namespace zelto::peer
