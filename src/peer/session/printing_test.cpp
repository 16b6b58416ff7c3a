#include <gmock/gmock.h>

#include <fstream>

#include "features/printing/received_print_jobs.hpp"
#include "peer/session/played_session_test.hpp"
#include "platform/folders.hpp"
#include "support/eventually.hpp"
#include "support/test_home.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

/// A host with a printer for its viewer.
class Printing : public test::TestHome {
protected:
  Printing() {
    add_program("lpstat", "exit 0");
    ::setenv("ProgramData", home_.c_str(), 1);
    ::setenv("XDG_CACHE_HOME", (home_ / "cache").c_str(), 1);
    std::filesystem::create_directories(platform::print_spool_folder());
  }
  ~Printing() override {
    ::unsetenv("ProgramData");
    ::unsetenv("XDG_CACHE_HOME");
  }

  /// As the printer does it: a whole document, and never in place of another.
  void print(const std::string& document) const {
    const std::filesystem::path folder = platform::print_spool_folder();
    std::ofstream(folder / "new") << document;
    const Instant end = SteadyClock::now() + 20s;
    std::error_code error;
    do {
      std::filesystem::create_hard_link(folder / "new", folder / "job.pdf", error);
      if (error) std::this_thread::sleep_for(10ms);
    } while (error && SteadyClock::now() < end);
    std::filesystem::remove(folder / "new");
    EXPECT_FALSE(error) << "the one before was not taken";
  }

  /// The documents at the viewer, once there are so many.
  static std::vector<std::string> received(const PlayedSession& session, std::size_t count) {
    const auto files = session.viewer.session->part<features::ReceivedPrintJobs>()->files();
    test::eventually([&] { return files.get().size() >= count; }, 30s);
    std::vector<std::string> documents;
    for (const std::string& file : files.get()) documents.push_back(content(file));
    return documents;
  }
};

std::string document(char letter, std::size_t size) {
  return "%PDF-1.7 " + std::string(size, letter);
}

TEST_F(Printing, comes_out_at_the_viewer_in_order_whatever_becomes_of_the_connections) {
  print(document('0', 100));  // before the session
  PlayedSession session;
  auto first = session.connect();
  ASSERT_TRUE(session.next_picture());
  std::this_thread::sleep_for(500ms);
  // The first one is still on its way when the connection is replaced.
  const std::string large = document('a', 30'000'000);
  print(large);
  print(document('b', 100));
  auto second = session.connect(&first);
  EXPECT_EQ(session.reason_of_end(first.viewer), "");
  print(document('c', 100));
  const auto received_now = received(session, 3);
  ASSERT_EQ(received_now.size(), 3u);
  EXPECT_TRUE(received_now[0] == large);
  EXPECT_EQ(received_now[1], document('b', 100));
  EXPECT_EQ(received_now[2], document('c', 100));
}

}  // namespace
}  // namespace zelto::peer
