#include "account/saved_sign_in.hpp"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <thread>

#include "account/protected_record.hpp"
#include "base/error.hpp"
#include "support/processes.hpp"
#include "support/test_home.hpp"

namespace zelto::account {
namespace {

class SavedSignIn : public test::TestHome {
protected:
  template <class Work>
  static std::string failure(Work work) {
    try {
      work();
      return "";
    } catch (const EngineError& error) {
      return error.what();
    }
  }

  const std::filesystem::path folder_ = home_ / "Zelto-Remote-Vara-QA";
  const std::filesystem::path file_ = folder_ / "session-v1.dpapi";
};

TEST_F(SavedSignIn, the_newest_token_comes_back_until_it_is_removed) {
  remove_saved_session();
  EXPECT_EQ(load_saved_session(), std::nullopt);
  save_session("first");
  save_session(std::string(2048, '~'));
  EXPECT_EQ(*load_saved_session(), std::string(2048, '~'));
  for (const std::string& refused : {std::string(), std::string("a b"), std::string("a\n"), std::string(2049, 'a')}) {
    EXPECT_EQ(failure([&] { save_session(refused); }), "Invalid session");
  }
  EXPECT_EQ(*load_saved_session(), std::string(2048, '~'));
  EXPECT_EQ(names_in(folder_), std::vector<std::string>{"session-v1.dpapi"});
  remove_saved_session();
  EXPECT_EQ(load_saved_session(), std::nullopt);
}

TEST_F(SavedSignIn, an_unreadable_one_is_told_and_kept) {
  save_session("token");
  const auto store = [&](BytesView blob) { std::ofstream(file_, std::ios::binary) << as_text(blob); };
  store(protect_record(as_bytes("a b"), platform::ProtectionScope::user));
  EXPECT_EQ(failure(load_saved_session), "Saved session is invalid");
  store({});
  EXPECT_EQ(failure(load_saved_session), "Invalid encrypted identity size");
  std::filesystem::remove(file_);
  std::filesystem::create_directory(file_);
  EXPECT_EQ(failure(load_saved_session), "Cannot read the saved session");
  EXPECT_EQ(failure([] { save_session("token"); }), "Cannot save the session");
  EXPECT_TRUE(std::filesystem::exists(file_));
}

TEST_F(SavedSignIn, needs_no_second_file_on_a_full_disk) {
  std::filesystem::create_directory(folder_);
  // Only root has such a disk.
  std::thread([&] {
    if (::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0) {
      ::mount("tmpfs", folder_.c_str(), "tmpfs", 0, "nr_inodes=2");
    }
    save_session("a-longer-one");
    save_session("new");
    EXPECT_EQ(*load_saved_session(), "new");
  }).join();
}

TEST_F(SavedSignIn, a_killed_save_keeps_a_token_and_a_removal_clears_all) {
  save_session("old");
  test::kill_at_each_step([] { save_session("new"); },
                          [&] {
                            const auto found = load_saved_session();
                            EXPECT_TRUE(found && (*found == "old" || *found == "new"));
                            remove_saved_session();
                            EXPECT_EQ(names_in(folder_), std::vector<std::string>{});
                            save_session("old");
                          });
}

}  // namespace
}  // namespace zelto::account
