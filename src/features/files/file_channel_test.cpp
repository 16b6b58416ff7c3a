#include "features/files/file_channel.hpp"

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "async/within.hpp"
#include "features/files/file_owner_registry.hpp"
#include "features/joined_computers_test.hpp"
#include "support/eventually.hpp"
#include "support/test_home.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using test::eventually;
namespace fs = std::filesystem;
using Connection = JoinedComputers::Connection;

class FileChannel : public test::TestHome {
protected:
  FileChannel() {
    for (const char* folder : {"host", "viewer"}) fs::create_directory(home_ / folder);
  }

  Connection connect() {
    Connection connection = computers.connect();
    connection.host->tasks.start(run_file_channel_task(connection.host->live));
    connection.viewer->tasks.start(run_file_channel_task(connection.viewer->live));
    return connection;
  }

  std::shared_ptr<FileOwnerHandle> owner(bool of_host) const {
    const session::EngineCore& core = of_host ? computers.host_core : computers.viewer_core;
    return core.part<FileOwnerRegistry>()->find_active_file_owner(of_host ? *computers.host : *computers.viewer);
  }

  /// Whether both sides can send.
  bool is_connected() const {
    return eventually([&] {
      try {
        return owner(true)->file_transfer_status().connected && owner(false)->file_transfer_status().connected;
      } catch (const EngineError&) {  // there are no owners yet
        return false;
      }
    });
  }

  /// Sends a file from one folder to the other, as the two people would.
  bool cross(const std::string& name, const std::string& text, bool from_host) {
    const auto from = owner(from_host), to = owner(!from_host);
    const fs::path source = home_ / name, place = home_ / (from_host ? "viewer" : "host") / name;
    std::ofstream(source) << text;
    computers.run(from->files_command_offer(source.string()));
    const Uuid id = from->file_transfer_status().outgoing->id;
    const auto is_offered = [&] {
      const auto incoming = to->file_transfer_status().incoming;
      return incoming && incoming->id == id && incoming->phase == TransferPhase::offered;
    };
    if (!eventually(is_offered)) return false;
    computers.run(to->files_command_answer(id, place.string()));
    const bool is_over = eventually([&] { return !is_active(from->file_transfer_status().outgoing->phase); }, 60s);
    return is_over && content(place) == text;
  }

  JoinedComputers computers;
};

TEST_F(FileChannel, carries_many_small_files_beside_a_large_one) {
  const Connection connection = connect();
  ASSERT_TRUE(is_connected());
  std::thread large([&] { EXPECT_TRUE(cross("large", std::string(100'000'000, 'x'), true)); });
  for (int i = 0; i < 300; ++i) {
    const std::string name = "small " + std::to_string(i);
    ASSERT_TRUE(cross(name, std::string(i * 30, 'y'), false)) << name;
  }
  large.join();
  EXPECT_EQ(names_in(home_ / "host").size(), 300u);
}

TEST_F(FileChannel, stays_closed_to_a_viewer_who_may_not_exchange_files) {
  const Connection connection = computers.connect();
  connection.host->live.grant.files = false;
  connection.viewer->tasks.start(run_file_channel_task(connection.viewer->live));  // asks all the same
  EXPECT_TRUE(computers.run(async::within(2s, run_file_channel_task(connection.host->live))));
  EXPECT_THROW(owner(true), EngineError);
}

TEST_F(FileChannel, goes_back_to_the_connection_before_when_a_new_one_fails) {
  const Connection first = connect();
  ASSERT_TRUE(is_connected());
  const Connection failing = connect();
  ASSERT_TRUE(cross("before", std::string(5'000'000, 'x'), true));
  computers.cut(failing);
  EXPECT_TRUE(is_connected());
  EXPECT_TRUE(cross("after", std::string(5'000'000, 'y'), true));
  EXPECT_TRUE(cross("back", "z", false));
}

TEST_F(FileChannel, goes_on_by_the_next_connection_when_its_own_ends) {
  const Connection first = connect();
  ASSERT_TRUE(is_connected());
  const Connection next = connect();
  std::thread people([&] { EXPECT_TRUE(cross("file", std::string(20'000'000, 'x'), true)); });
  const auto is_on_its_way = [&] {
    const auto file = owner(true)->file_transfer_status().outgoing;
    return file && file->offset > 0;
  };
  EXPECT_TRUE(eventually(is_on_its_way));
  computers.cut(first);
  people.join();
}

}  // namespace
}  // namespace zelto::features
