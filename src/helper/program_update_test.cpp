#include "helper/program_update.hpp"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "async/runtime.hpp"
#include "base/crypto.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "helper/signin_installation.hpp"
#include "helper/update_test.hpp"
#include "support/full_disk.hpp"

namespace zelto::helper {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;

class ProgramUpdate : public UpdateTest {
protected:
  void update(bool may_disturb = true) {
    const auto answer = [=]() -> async::Awaitable<bool> { co_return may_disturb; };
    runtime_.spawn(install_newer_program(answer)).wait().value();
  }

  async::Runtime runtime_{{"test"}};
};

TEST_F(ProgramUpdate, puts_the_new_program_in_place_and_starts_it) {
  publish(R"(,"version":"2.2.9")");
  update();
  EXPECT_EQ(installed() + log(), "old") << "it is no newer one";

  std::ofstream opened_by_others(platform::signin_program_folder() / ".zelto-remote-signin.new");
  publish();
  update();
  EXPECT_EQ(installed(), "new");
  opened_by_others << "theirs" << std::flush;
  EXPECT_EQ(installed(), "new") << "only the system writes what the system runs";
  EXPECT_THAT(started(), HasSubstr("restart ZeltoRemoteSignIn"));
  EXPECT_THAT(log(), HasSubstr(" updating always-on access 2.2.9 -> 2.3.0\n"));
  EXPECT_THAT(log(), EndsWith(" always-on program replaced\n"));
  struct stat found{};
  ::stat(platform::installed_signin_program_path().c_str(), &found);
  EXPECT_EQ(found.st_mode & 07777, 0755u);
}

TEST_F(ProgramUpdate, changes_nothing_when_anything_is_wrong) {
  struct Case {
    std::string release;
    std::string told;
    bool may_disturb = true;
  };
  const Case cases[] = {
      {R"(,"key":"somebody else")", "update check: The update is not signed by Zelto"},
      {R"(,"signer":"localhost")", "update not installed: The update is not signed by Zelto"},
      {R"(,"sha256":")" + std::string(64, 'a') + '"',
       "update not installed: The downloaded update does not match its signature"},
      {"", "update not installed: A session has begun", false},
  };
  for (const Case& each : cases) {
    publish(each.release);
    update(each.may_disturb);
    EXPECT_THAT(log(), EndsWith(" " + each.told + "\n"));
    EXPECT_EQ(installed() + started(), "old") << each.told;
  }

  for (const char* version : {"2.2.9", ">&-"}) {
    publish("", version);
    update();
    EXPECT_THAT(log(), EndsWith(" update not installed: The update does not run on this computer\n"));
    EXPECT_EQ(installed() + started(), "old") << version;
    services_.requests();
    update();
    EXPECT_EQ(services_.requests().size(), 1u) << "only the announcement is fetched again";
  }

  publish();
  {
    const test::FullDisk full(100);
    update();
  }
  EXPECT_EQ(installed() + started(), "old") << "the disk is full";
}

TEST_F(ProgramUpdate, waits_for_a_set_up_that_writes_the_same_files) {
  publish();
  auto set_up = begin_set_up();
  std::thread updating([&] { update(); });
  const auto staged = platform::program_data_folder() / "update-pending";
  for (int look = 0; look < 1000 && !std::filesystem::exists(staged); ++look) std::this_thread::sleep_for(10ms);
  std::this_thread::sleep_for(500ms);
  EXPECT_EQ(installed() + started(), "old");
  set_up.reset();
  updating.join();
  EXPECT_EQ(installed(), "new");
}

TEST_F(ProgramUpdate, says_once_why_there_is_no_news) {
  const auto lines = [&] { return std::ranges::count(log(), '\n'); };
  for (const char* failure : {"one", "one", "other", "one"}) log_update_check_failure(failure);
  EXPECT_EQ(lines(), 3);
}

TEST_F(ProgramUpdate, keeps_only_a_copy_that_is_the_announced_one) {
  const std::filesystem::path download = home_ / "download";
  const auto stage = [&](const std::string& sha256) -> std::string {
    try {
      return stage_always_on_update(download, sha256).filename();
    } catch (const EngineError& failure) {
      return failure.what();
    }
  };
  const std::filesystem::path staged = platform::program_data_folder() / "update-pending";
  std::ofstream(staged) << "an earlier one";
  EXPECT_EQ(stage(std::string(64, '0')), "Cannot read the update");
  EXPECT_EQ(content(staged), "an earlier one");
  std::ofstream(download) << "unsigned";
  EXPECT_EQ(stage(std::string(64, '0')), "The update changed after it was checked");
  EXPECT_FALSE(std::filesystem::exists(staged));
  std::string digest = to_hex(sha256(as_bytes("unsigned")));
  std::ranges::transform(digest, digest.begin(), ::toupper);
  EXPECT_EQ(stage(digest), "The update is not signed by Zelto");
}

}  // namespace
}  // namespace zelto::helper
