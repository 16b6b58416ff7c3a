/*
 * Lets programs install releases that the local services offer, with shell scripts in the place of
 * installers. A test publishes a release, then starts a copy of the updating host, calls the
 * update commands on its own engine, or does both. What the scripts and the new application write
 * into files is the evidence. The installer may work on after the application has ended, so the
 * tests poll for those files. A release published without a version counts as 2.3.0.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "interface.hpp"
#include "platform/programs.hpp"
#include "support/local_services.hpp"

// The application is replaced by a newer one.
namespace zelto::test {
namespace {

using platform::WatchedProgram;

class Update : protected LocalServices, public Interface {
protected:
  void publish(const json::Value& release) { control("release", release); }

  /// A copy of a program at its own place.
  static std::string install(const std::filesystem::path& from, const std::filesystem::path& to) {
    std::filesystem::create_directories(to.parent_path());
    // A copy, because the installers overwrite the program or delete its folder. copy_file throws
    // when the place is taken.
    std::filesystem::copy_file(from, to);
    return to;
  }

  /// An application updates itself, and ends with this exit code.
  void replaces_application(std::map<std::string, std::optional<std::string>> environment, int exit_code) {
    // The inner script stands in single quotes, so its variables are filled in when the new
    // application runs, not while it is installed. It is written beside the old program and then
    // moved over it. Exit code 3 needs the arguments to read /S, and the log below has to show it.
    publish(json::object({{"program", R"(#!/bin/sh
echo '#!/bin/sh
echo "new as ${0##*/}, channel $ZELTO_UPDATE_CHANNEL, in $PWD, with $# arguments: $*" >"$XDG_DATA_HOME/started"' >"$ZELTO_UPDATE_APP.new"
chmod +x "$ZELTO_UPDATE_APP.new"
mv "$ZELTO_UPDATE_APP.new" "$ZELTO_UPDATE_APP"
[ "$*" = /S ] && exit 3
)"}}));
    const std::string program = install(ZELTO_UPDATING_HOST, home_ / "installed" / "application");
    WatchedProgram helper({install("/bin/sleep", home_ / "installed" / "zelto-remote-helper"), "60"});
    // Same name but another folder: the helper beside the application has to be killed, while this
    // one has to live on.
    WatchedProgram foreign_helper({install("/bin/sleep", home_ / "elsewhere" / "zelto-remote-helper"), "60"});
    environment["ZELTO_UPDATE_CHANNEL"] = "beta";
    std::filesystem::create_symlink(program, home_ / "called");
    // The space and the dollar sign would not survive if a shell read the arguments again on their
    // way to the new application.
    WatchedProgram application({home_ / "called", "a b", "$HOME"},
                               {.environment = environment, .folder = home_, .output_file = home_ / "answer"});

    constexpr std::chrono::seconds patience(20);
    EXPECT_EQ(application.wait(patience), exit_code);
    EXPECT_EQ(helper.wait(patience), 128 + SIGKILL);
    for (int look = 0; look < 1000 && content(home_ / "started").empty(); ++look) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(foreign_helper.wait(Duration(0)), std::nullopt);
    foreign_helper.end(Duration(0));
    EXPECT_EQ(content(home_ / "answer"), "null\n");
    // The host has changed to / before it installs, yet the new application has to start under the
    // name the old one was called by, in the folder that one was started in, and without its
    // channel.
    EXPECT_EQ(content(home_ / "started"),
              fmt::format("new as called, channel , in {}, with 2 arguments: a b $HOME\n", home_.string()));
    EXPECT_THAT(content(home_ / "cache/Zelto Remote/zelto-remote-updates/update.log"),
                testing::MatchesRegex("[0-9]{10} installing 2.3.0 from channel beta\n"
                                      "[0-9]{10} installed 2.3.0\n"
                                      "installer started [0-9]{13}\n"
                                      "installer exit 3 [0-9]{13}\n"
                                      "app started [0-9]{13}\n"));
    EXPECT_THAT(names_in(home_ / "cache/Zelto Remote/zelto-remote-updates/2.3.0"), testing::IsEmpty());
  }
};

TEST_F(Update, replaces_an_application_that_quits) {
  replaces_application({}, 0);
}

TEST_F(Update, replaces_an_application_that_hangs) {
  replaces_application({{"FROZEN", "1"}}, 128 + SIGKILL);
}

// The new link is relative and lies in the home folder, so newer/application is found from there.
// The old folder is deleted last, and the start has to go through the link.
TEST_F(Update, may_move_an_application_to_another_folder) {
  publish(json::object({{"program", R"(#!/bin/sh
cd "$XDG_DATA_HOME"
mkdir newer
echo '#!/bin/sh
echo "$0 in $PWD" >"$XDG_DATA_HOME/started"' >newer/application
chmod +x newer/application
ln -sfn newer/application called
rm -r "${ZELTO_UPDATE_APP%/*}"
)"}}));
  std::filesystem::create_symlink(install(ZELTO_UPDATING_HOST, home_ / "installed" / "application"), home_ / "called");
  WatchedProgram application({home_ / "called"}, {.folder = home_, .output_file = home_ / "answer"});
  EXPECT_EQ(application.wait(std::chrono::seconds(20)), 0);
  for (int look = 0; look < 1000 && content(home_ / "started").empty(); ++look) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(content(home_ / "started"), fmt::format("{0}/called in {0}\n", home_.string()));
}

TEST_F(Update, runs_nothing_that_another_application_downloaded) {
  const auto program_that_says = [](std::string_view word) {
    return fmt::format("#!/bin/sh\necho {} >\"$XDG_DATA_HOME/ran\"\n", word);
  };
  publish(json::object({{"program", program_that_says("good")}}));
  const std::string program = install(ZELTO_UPDATING_HOST, home_ / "installed" / "application");
  WatchedProgram application({program}, {.output_file = home_ / "answer"});
  const auto wait_for = [&](const std::filesystem::path& file, std::string_view text) {
    while (content(file).find(text) == std::string::npos) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  };
  wait_for(home_ / "answer", "null\n");
  // The host stays for a second after its answer. Meanwhile the test's own engine meets another
  // release of the same version, which must not run in place of the one already accepted.
  publish(json::object({{"program", program_that_says("bad")}, {"signer", nullptr}}));
  EXPECT_EQ(call("update_install"), Result(1, "The update is not signed by Zelto"));
  application.wait(std::chrono::seconds(20));
  std::filesystem::remove(program);  // or it would start again
  wait_for(home_ / "cache/Zelto Remote/zelto-remote-updates/update.log", "installer exit");
  EXPECT_NE(content(home_ / "ran"), "bad\n");
}

TEST_F(Update, is_offered_when_there_is_one) {
  const std::string offer = R"({"idle_seconds_left":null,"installable":true,"keeps_sign_in":true,)"
                            R"("needs_password":false,"silent":true,"version":"2.2.10","waits_for_session":false})";
  publish(json::object({{"program", ""}, {"version", "2.2.10"}}));
  EXPECT_EQ(call("update_check"), Result(0, offer));

  // As text, 2.2.10 would sort before 2.2.9, so the two checks together demand that the parts are
  // compared as numbers.
  publish(json::object({{"program", ""}, {"version", "2.2.9"}}));
  EXPECT_EQ(call("update_check"), Result(0, "null"));
  EXPECT_EQ(call("update_install"), Result(1, "This is already the newest version"));

  publish(json::object({{"program", ""}, {"key", "somebody else"}}));
  EXPECT_EQ(call("update_check"), Result(0, "null"));
  EXPECT_EQ(call("update_install"), Result(1, "The update is not signed by Zelto"));
}

TEST_F(Update, is_installed_by_one_at_a_time) {
  const Result unsigned_one(1, "The update is not signed by Zelto");
  publish(json::object({{"program", "#!/bin/sh\n"}, {"signer", nullptr}}));
  EXPECT_EQ(call("update_install"), unsigned_one);
  // Called for its effect, not its answer: is_downloading must not find the setup.exe request of
  // the attempt before.
  requests();

  spoil("/storage/v1/object/public/remote-updates/files/zelto-remote-2.3.0-setup.exe", R"({"deliver":3})");
  std::thread stuck([this] { call("update_install"); });
  const Result busy(1, "An update is already being installed");
  const auto is_downloading = [this] {
    return std::ranges::any_of(requests(),
                               [](const std::string& request) { return request.find("setup.exe") != request.npos; });
  };
  while (!is_downloading()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(call("update_install"), busy);
  // Freeing the engine ends the stuck call, which join would otherwise wait for. engine_ stays
  // null until the new one is there.
  zelto_engine_free(std::exchange(engine_, nullptr));
  stuck.join();
  ASSERT_EQ(zelto_engine_new(folder_.c_str(), &engine_, nullptr), 0);
  EXPECT_EQ(call("update_install"), unsigned_one);
  // Three attempts got as far as this version, and still a single entry lies in its folder.
  EXPECT_EQ(names_in(home_ / "cache/Zelto Remote/zelto-remote-updates/2.3.0").size(), 1);
}

}  // namespace
}  // namespace zelto::test
