/*
 * Tests that the connection choices survive restarts, damaged files, several threads, failed saves
 * and sudden death. The choices are cached for the life of a process, so a case prepares the disk,
 * lets a child process read or set them, and in some cases the parent then looks at the file or
 * the log.
 */
#include "account/connection_prefs.hpp"

#include <gtest/gtest.h>

#include "base/error.hpp"
#include "platform/log.hpp"
#include "support/processes.hpp"
#include "support/test_home.hpp"

namespace zelto::account {
namespace {

class ConnectionPrefs : public test::TestHome {
protected:
  /// The choices are read once for each process, so each case has a process of its own.
  template <class Work>
  static void in_new_process(Work work) {
    // A failed expectation is recorded in the child's memory, out of the parent's sight, so the
    // exit code has to carry it.
    EXPECT_EQ(test::run_processes(1,
                                  [&](int) {
                                    work();
                                    return testing::Test::HasFailure() ? 1 : 0;
                                  }),
              std::vector<int>{0});
  }

  void store(const std::string& text) const {
    std::filesystem::create_directories(file_.parent_path());
    std::ofstream(file_) << text;
  }

  const std::filesystem::path file_ = home_ / "Zelto Remote" / "connection-prefs.json";
};

TEST_F(ConnectionPrefs, a_file_counts_whole_or_not_at_all) {
  const struct {
    std::string text;
    bool relay_only;
    std::uint32_t idle_timeout;
  } cases[] = {
      {R"({"relay_only": true, "idle_timeout_minutes": 15, "other": []})", true, 15},
      {R"({"idle_timeout_minutes": 1000})", false, 480},
      {R"({"relay_only": "yes", "idle_timeout_minutes": 15})", false, 0},
      {R"({"relay_only": true, "idle_timeout_minutes": -1})", false, 0},
      {R"({"relay_only": true, "relay_only": true})", false, 0},
      {"", false, 0},
  };
  // The defaults are false and 0, and one bad value also discards the good one beside it: "yes"
  // costs the 15 minutes their effect. An unknown key does no harm, and 1000 minutes come back as
  // 480. Reading must leave even a useless text as it was.
  for (const auto& [text, relay_only, idle_timeout] : cases) {
    store(text);
    in_new_process([&] {
      EXPECT_EQ(relay_only_pref(), relay_only) << text;
      EXPECT_EQ(idle_timeout_pref(), idle_timeout) << text;
    });
    EXPECT_EQ(content(file_), text);
  }
}

TEST_F(ConnectionPrefs, a_choice_is_kept_and_logged) {
  in_new_process([] {
    set_relay_only_pref(true);
    set_idle_timeout_pref(600);
    EXPECT_EQ(idle_timeout_pref(), 480u);
  });
  EXPECT_EQ(content(file_), "{\n  \"relay_only\": true,\n  \"idle_timeout_minutes\": 480\n}");
  in_new_process([] { EXPECT_TRUE(relay_only_pref()); });
  const std::string log = content(*platform::log_folder_path() / "zelto-remote.log");
  EXPECT_NE(log.find("[settings] relay_only=true\n"), std::string::npos);
  EXPECT_NE(log.find("[settings] idle_timeout_minutes=480\n"), std::string::npos);
}

TEST_F(ConnectionPrefs, choices_of_several_threads_all_reach_the_file) {
  in_new_process([] {
    std::thread other([] {
      for (std::uint32_t i = 0; i <= 50; ++i) set_idle_timeout_pref(i);
    });
    // Both threads save to the same file. The last values are true, since 50 % 2 == 0, and 50; a
    // save with an outdated copy of the other choice could leave an older one there.
    for (int i = 0; i <= 50; ++i) set_relay_only_pref(i % 2 == 0);
    other.join();
  });
  EXPECT_EQ(content(file_), "{\n  \"relay_only\": true,\n  \"idle_timeout_minutes\": 50\n}");
}

TEST_F(ConnectionPrefs, a_choice_that_cannot_be_saved_still_holds) {
  // A plain file takes the folder's name, so the folder can't be made and saving fails.
  std::ofstream(home_ / "Zelto Remote") << "no folder";
  in_new_process([] {
    try {
      set_relay_only_pref(true);
      ADD_FAILURE();
    } catch (const EngineError& error) {
      EXPECT_STREQ(error.what(), "Cannot create preferences dir: File exists");
    }
    EXPECT_TRUE(relay_only_pref());
  });
}

TEST_F(ConnectionPrefs, a_killed_process_never_loses_a_choice) {
  const std::string relay_only = R"({"relay_only": true})";
  store(relay_only);
  // The second function checks that the earlier choice is still readable after a death, then puts
  // back the starting state, so that leftovers don't change the next run.
  test::kill_at_each_step([] { set_idle_timeout_pref(30); },
                          [&] {
                            in_new_process([] { EXPECT_TRUE(relay_only_pref()); });
                            std::filesystem::remove_all(file_.parent_path());
                            store(relay_only);
                          });
}

}  // namespace
}  // namespace zelto::account
