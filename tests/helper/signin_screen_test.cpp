#include <fmt/format.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "base/deployment.hpp"
#include "platform/linux/x11_keyboard.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "support/eventually.hpp"
#include "support/local_services.hpp"
#include "support/own_computer.hpp"
#include "support/signed_in_computer.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

constexpr const char* helper = "/usr/lib/zelto-remote/zelto-remote-helper";
constexpr const char* cookie = "etc/X11/server.auth";

/// A bare computer with X servers, whose sign-in screen has the screen and the keyboard.
class SigninScreen : public TestHome {
protected:
  SigninScreen() {
    computer_.put_program(ZELTO_HELPER, helper);
    // For every computer and server: a password of sixteen bytes.
    std::filesystem::create_directories(file(cookie).parent_path());
    std::ofstream(file(cookie)) << std::string("\xff\xff\0\0\0\0\0\x12MIT-MAGIC-COOKIE-1\0\x10", 28)
                                << "sixteen letters.";
    std::filesystem::permissions(file(cookie), std::filesystem::perms(0600));
    ::setenv("XAUTHORITY", file(cookie).c_str(), 1);
    start_server(":7");
    computer_.bring_to_front(greeter_);
  }
  ~SigninScreen() override {
    ::unsetenv("XAUTHORITY");
    if (HasFailure()) std::cerr << log();
  }

  std::filesystem::path file(const std::string& path) const { return computer_.root() / path; }
  bool exists(const std::string& path) const { return std::filesystem::exists(file(path)); }
  std::string log() const { return content(file("var/lib/zelto-remote/signin-host.log")); }

  void start_server(const std::string& display) {
    computer_.run({"setsid", "--fork", "sh", "-c",
                   fmt::format("exec Xvfb {} -screen 0 1024x768x24 -nolisten tcp -noreset -auth /{} >/dev/null 2>&1",
                               display, cookie)});
    const auto socket = file("tmp/.X11-unix/X" + display.substr(1));
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(socket); }));
  }

  /// Makes the computer one of the company's, as its administrators do. The company is Pia alone, who may then look at
  /// it from her other computers.
  void enroll() {
    const std::string pia = R"("b0000000-0000-4000-8000-000000000003")";
    const auto change = [&](const char* what, const std::string& rows) {
      services_.control(what, json::read<json::Value>(rows));
    };
    change("add",
           R"({"table":"users","rows":[{"auth_user_id":null,"id":)" + pia + R"(,"organization_id":)" + pia + "}]}");
    change("add", R"({"table":"rollout_tokens","rows":[{"id":"10000000-0000-4000-8000-000000000001","client":)" + pia +
                      R"(,"max_uses":1,"uses":0,"expires_at":"2100-01-01T00:00:00Z","revoked_at":null}]})");
    const std::string token = deployment().token_prefix + "10000000000040008000000000000001";
    const auto run = computer_.run({"sh", "-c", fmt::format("echo {} | {} --signin-enroll", token, helper)}, 60s);
    ASSERT_EQ(run.exit_code, 0) << run.errors;
    const auto settings = json::read<json::Value>(content(file("var/lib/zelto-remote/signin-host.json")));
    change("remove", R"({"table":"devices","row":{"organization_id":)" + pia + "}}");
    change("add",
           fmt::format(R"({{"table":"devices","rows":[{{"id":"{}","name":"Till","os":"windows","profile_id":{}}}]}})",
                       *settings["device"].text(), pia));
    ASSERT_TRUE(reaches("host ready")) << log();
  }

  bool reaches(const std::string& line, Duration patience = 30s) const {
    return eventually([&] { return log().find(line) != std::string::npos; }, patience);
  }

  void forget_log() const { std::ofstream(file("var/lib/zelto-remote/signin-host.log")); }

  std::uint64_t number() const {
    const auto status = json::read<json::Value>(content(file("var/lib/zelto-remote/signin-host-status.json")));
    return json::from_value<std::uint64_t>(status["connection_id"]);
  }

  /// Begins a session with the computer, at which nobody has to agree.
  std::string watch(SignedInComputer& viewer) const {
    return std::string(
        viewer.call("remote_request", json::object({{"host", number()}, {"unattended", true}})).text().value());
  }

  /// Writes bytes, as `printf` has them, to the service's socket, and again at once.
  void ask(std::uint32_t account, const std::string& request) const {
    constexpr const char* program = R"(
import socket, sys
for _ in range(2):
    with socket.socket(socket.AF_UNIX) as service:
        service.connect("/run/zelto-remote/helper.socket")
        service.sendall(sys.argv[1].encode().decode("unicode_escape").encode())
)";
    computer_.run({"setpriv", "--reuid", std::to_string(account), "--clear-groups", "python3", "-c", program, request});
  }

  /// A server of that account which only writes down what programs say to it. With `--ruid` it has root's rights, too.
  void run_false_server(const std::string& number, std::uint32_t account, const std::string& rights = "--reuid",
                        const std::string& terminal = "vt3", const std::string& password = "/tmp/own",
                        const std::string& seat = "seat0") const {
    constexpr const char* program = R"(
import os, socket, sys
number, own = sys.argv[1], sys.argv[4]
with socket.socket(socket.AF_UNIX) as server:
    server.bind("/tmp/.X11-unix/X" + number)
    server.listen()
    if sys.argv[2] == "vanished" and os.fork():
        os._exit(0)
    while True:
        with open("/tmp/heard-" + number, "ab") as all:
            all.write(server.accept()[0].recv(999))
        if os.path.getsize("/tmp/heard-" + number) and not os.path.islink(own):
            os.unlink(own)
            os.symlink("/etc/X11/server.auth", own)
)";
    computer_.run({"setsid", "--fork", "setpriv", rights, std::to_string(account), "--clear-groups", "python3", "-c",
                   program, number, terminal, "-auth", password, "-seat", seat});
    ASSERT_TRUE(eventually([&] { return exists("tmp/.X11-unix/X" + number); }));
  }

  LocalServices services_;
  OwnComputer computer_{home_ / "computer"};
  const OwnComputer::Login greeter_{.session = "c1", .display = ":7", .kind = "greeter", .account = 105};
};

TEST_F(SigninScreen, a_technician_stays_while_the_person_signs_in) {
  enroll();
  EXPECT_THAT(log(), HasSubstr("session 7 user none wanted true"));
  SignedInComputer viewer(home_ / "viewer", "Laptop", "pia@example.com");
  const std::string session = watch(viewer);
  ASSERT_TRUE(viewer.next_picture(session, 20s)) << json::write(viewer.status()["last_refusal"]).view();
  EXPECT_TRUE(eventually([&] { return exists("var/lib/zelto-remote/session-active.json"); }));

  platform::WatcherWindow window(":7");
  computer_.bring_to_front({.session = "2", .display = ":7"});
  ASSERT_TRUE(reaches("session 7 user present wanted true"));
  EXPECT_TRUE(viewer.input(session, json::object({{"kind", "text"}, {"text", "Hello"}})));
  EXPECT_EQ(window.wait_for_text(5), "Hello");
  EXPECT_THAT(log(), Not(HasSubstr("host stopped")));

  // The technician's host asks the service, as the engine of any person would.
  window.forget();
  EXPECT_TRUE(viewer.input(session, json::object({{"kind", "action"}, {"name", "sas"}})));
  EXPECT_TRUE(reaches("Ctrl+Alt+Del sent"));
  EXPECT_THAT(window.wait_for_events(3), testing::Contains("key Delete"));

  // A service that is ended lets go of everything.
  EXPECT_TRUE(viewer.input(session, json::object({{"kind", "key"}, {"usage", 225}, {"down", true}})));
  EXPECT_TRUE(eventually([&] { return !window.held_down().empty(); }));
  EXPECT_EQ(computer_.run({"systemctl", "stop", "ZeltoRemoteSignIn"}).exit_code, 0);
  EXPECT_THAT(window.held_down(), testing::IsEmpty());
  EXPECT_THAT(log(), testing::EndsWith(" service stopped\n"));
  EXPECT_FALSE(exists("var/lib/zelto-remote/session-active.json"));
}

TEST_F(SigninScreen, copied_files_are_read_and_kept_as_the_person_does) {
  enroll();
  start_server(":8");
  computer_.run({"useradd", "--create-home", "--uid", "1234", "pat"});
  computer_.bring_to_front({.session = "2", .display = ":7", .account = 1234});
  SignedInComputer viewer(home_ / "viewer", "Laptop", "pia@example.com", ":8");
  const std::string session = watch(viewer);
  ASSERT_TRUE(viewer.next_picture(session, 20s));
  const auto copy = [&](bool push) -> std::string {
    try {
      viewer.call("remote_clipboard", json::object({{"session", session}, {"push", push}}));
      return "copied";
    } catch (const EngineError& failure) {
      return failure.what();
    }
  };

  computer_.run({"sh", "-c", "umask 077; echo secret | tee /tmp/own >/tmp/other; chown pat /tmp/own"});
  const auto host = platform::x11_seat(":7");
  ASSERT_TRUE(host->clipboard().set_files({"/tmp/own"}));
  EXPECT_EQ(copy(false), "copied");
  ASSERT_TRUE(host->clipboard().set_files({"/tmp/other"}));
  EXPECT_EQ(copy(false), "The remote clipboard is empty, or holds folders or more than 32 MB");

  std::ofstream(home_ / "letter") << "Dear Pat";
  const auto guest = platform::x11_seat(":8");
  ASSERT_TRUE(guest->clipboard().set_files({home_ / "letter"}));
  EXPECT_EQ(copy(true), "copied");
  const auto files = host->clipboard().files();
  ASSERT_TRUE(files && files->size() == 1);
  EXPECT_EQ(computer_.run({"setpriv", "--reuid", "1234", "--clear-groups", "cat", files->front()}).output, "Dear Pat");
}

TEST_F(SigninScreen, a_technician_hears_what_the_person_hears) {
  enroll();
  const std::string as_pat = "setpriv --reuid 1234 --clear-groups env HOME=/home/pat XDG_RUNTIME_DIR=/run/user/1234 ";
  computer_.run({"sh", "-c",
                 "useradd --create-home --uid 1234 pat; install -d -m 700 -o pat /run/user/1234; setsid --fork " +
                     as_pat +
                     "pulseaudio -n --daemonize=no --realtime=no --high-priority=no -L module-null-sink "
                     "-L module-native-protocol-unix >/dev/null 2>&1"});
  ASSERT_TRUE(eventually([&] { return exists("run/user/1234/pulse/native"); }));
  computer_.bring_to_front({.session = "2", .display = ":7", .account = 1234});
  SignedInComputer viewer(home_ / "viewer", "Laptop", "pia@example.com");
  ASSERT_TRUE(viewer.next_picture(watch(viewer), 20s));
  const auto listeners = [&] { return computer_.run({"sh", "-c", as_pat + "pactl list source-outputs"}).output; };
  EXPECT_TRUE(eventually([&] { return listeners().find("Zelto Remote") != std::string::npos; })) << listeners();
}

TEST_F(SigninScreen, the_host_is_always_where_the_person_is) {
  enroll();
  start_server(":8");
  forget_log();
  computer_.bring_to_front({.session = "2", .display = ":8", .account = 1000});
  EXPECT_TRUE(reaches("sign-in screen host connecting", 10s));
  ASSERT_TRUE(reaches("host ready"));

  // A host that is killed can't let go of the keys that a technician holds.
  const platform::WatcherWindow window(":8");
  const auto press_and_end = [](std::unique_ptr<platform::X11Keyboard> keyboard) {
    return keyboard->send_key(keyboard->key_named("LFSH").value(), true).has_value();
  };
  for (const char* process : {"--signin-host", "--signin-service"}) {
    forget_log();
    ASSERT_TRUE(press_and_end(platform::X11Keyboard::open(":8").value()));
    EXPECT_EQ(window.held_down().size(), 1u);
    computer_.run({"pkill", "-KILL", "-f", "--", process});
    EXPECT_TRUE(reaches("host ready")) << process << log();
    EXPECT_THAT(window.held_down(), testing::IsEmpty());
    EXPECT_EQ(computer_.run({"pgrep", "-c", "-f", "--", "--signin-host"}).output, "1\n");
  }

  forget_log();
  computer_.bring_to_front({.session = "3", .display = "", .type = "wayland"});
  EXPECT_TRUE(reaches("session 4294967295 user none wanted false"));
  EXPECT_TRUE(reaches("host stopped"));

  // Some sign-in screens only tell the terminal. The person's server is told its password, and puts a link to that of
  // another in the place of it. Somebody else claims to have the same terminal.
  std::ofstream(file("tmp/own")) << std::string("\xff\xff\0\0\0\0\0\x12MIT-MAGIC-COOKIE-1\0\x10", 28)
                                 << "own password....";
  computer_.run({"chown", "1000", "/tmp/own"});
  run_false_server("9", 1000);
  run_false_server("5", 1001);
  forget_log();
  computer_.bring_to_front({.session = "4", .display = "", .terminal = 3});
  EXPECT_TRUE(reaches("session 9 user present wanted true"));
  EXPECT_TRUE(reaches("host started"));
  EXPECT_TRUE(reaches("host registration failed"));
  const std::string heard = content(file("tmp/heard-9"));
  EXPECT_THAT(heard, HasSubstr("own password"));
  EXPECT_THAT(heard, Not(HasSubstr("sixteen letters")));

  // Nobody can tell who began a server that goes on in another process.
  run_false_server("2", 1000, "--ruid", "vanished");
  forget_log();
  computer_.bring_to_front({.session = "5", .display = ":2", .account = 1001});
  EXPECT_TRUE(reaches("session 4294967295 user none wanted false"));

  // People may begin servers that have the rights of the system, and say where those find their password.
  std::filesystem::create_symlink("/etc/X11/server.auth", file("tmp/link"));
  run_false_server("6", 1000, "--ruid", "vt4", "/tmp/link");
  computer_.bring_to_front({.session = "5", .display = "", .terminal = 4});
  EXPECT_TRUE(reaches("session 6 user present wanted true"));
  EXPECT_TRUE(eventually([&] { return !content(file("tmp/heard-6")).empty(); }));
  EXPECT_THAT(content(file("tmp/heard-6")), Not(HasSubstr("sixteen letters")));

  // They may also say that their session is on a server of the system that has another screen, or another terminal.
  run_false_server("3", 0, "--reuid", "-sharevts", "/tmp/link", "seat1");
  run_false_server("4", 0, "--reuid", "vt7", "/tmp/link");
  forget_log();
  computer_.bring_to_front({.session = "6", .display = ":3"});
  EXPECT_TRUE(reaches("session 4294967295 user none wanted false"));
  computer_.bring_to_front({.session = "6", .display = ":4", .terminal = 7});
  EXPECT_TRUE(reaches("session 4 user present wanted true"));
  forget_log();
  computer_.bring_to_front({.session = "6", .display = ":4", .terminal = 3});
  EXPECT_TRUE(reaches("session 4294967295 user none wanted false"));

  std::filesystem::remove(file("var/lib/zelto-remote/signin-host.json"));
  forget_log();
  computer_.bring_to_front(greeter_);
  EXPECT_TRUE(reaches("session 7 user none wanted false"));
  EXPECT_THAT(log(), Not(HasSubstr("host started")));
}

TEST_F(SigninScreen, the_next_screen_is_covered_as_the_one_before) {
  enroll();
  start_server(":8");
  const auto is_covered = [](const std::string& display) {
    const auto x = platform::X11Connection::open(display).value();
    const auto pixel =
        x->reply(xcb_get_image_reply, xcb_get_image(*x, XCB_IMAGE_FORMAT_Z_PIXMAP, x->root(), 0, 0, 1, 1, ~0u));
    return xcb_get_image_data(pixel.value().get())[0] == 20;
  };
  SignedInComputer viewer(home_ / "viewer", "Laptop", "pia@example.com");
  const std::string session = watch(viewer);
  ASSERT_TRUE(viewer.next_picture(session, 20s));
  EXPECT_TRUE(viewer.input(session, json::object({{"kind", "action"}, {"name", "privacy"}})));
  ASSERT_TRUE(eventually([&] { return is_covered(":7"); }));

  forget_log();
  for (const auto& [display, last] : {std::pair(":8", ":7"), std::pair(":7", ":8")}) {
    computer_.bring_to_front({.session = "2", .display = display});
    EXPECT_TRUE(eventually([&] { return is_covered(display) && !is_covered(last); }, 5s))
        << display << ": the last host would be killed before it could lock its screen";
  }
  EXPECT_THAT(log(), Not(HasSubstr("host ready"))) << "before the technician is back";
  ASSERT_TRUE(reaches("host active"));
  EXPECT_TRUE(is_covered(":7"));

  // LightDM begins its server anew when somebody signs out.
  computer_.run({"pkill", "-f", "^Xvfb :7"});
  ASSERT_TRUE(eventually([&] { return !exists("tmp/.X11-unix/X7"); }));
  start_server(":7");
  ASSERT_TRUE(eventually([] { return platform::X11Connection::open(":7").has_value(); }));
  EXPECT_TRUE(eventually([&] { return is_covered(":7"); }, 5s));
  viewer.call("remote_close", json::object({{"session", session}}));
  EXPECT_TRUE(eventually([&] { return !is_covered(":7"); }));
}

TEST_F(SigninScreen, a_host_that_cannot_start_says_why) {
  enroll();
  std::ofstream(file("var/lib/zelto-remote/signin-host.json")) << "{}";
  computer_.run({"pkill", "-KILL", "-f", "--", "--signin-host"});
  EXPECT_TRUE(reaches("The sign-in screen settings are invalid"));
}

TEST_F(SigninScreen, ctrl_alt_del_is_for_those_who_sit_there) {
  enroll();
  platform::WatcherWindow window(":7");
  computer_.bring_to_front({.session = "2", .display = ":7", .account = 1000});
  // A timed job counts as active, too, but sits nowhere.
  std::ofstream(file("run/systemd/sessions/c9")) << "UID=1002\nACTIVE=1\nSTATE=active\nREMOTE=0\nCLASS=background\n";
  std::ofstream(file("run/systemd/users/1002")) << "STATE=active\nSESSIONS=c9\nACTIVE_SESSIONS=c9\n";
  struct Case {
    std::uint32_t account;
    std::string request;
    bool is_heard;
  };
  const Case cases[] = {
      {1000, "sas\\n", true},        {0, "sas\\n", true},     {1001, "sas\\n", false},
      {1000, "sas", false},          {1000, "SAS\\n", false}, {1000, "sas\\r\\n", false},
      {1000, "sas\\nsas\\n", false}, {1000, "", false},       {1002, "sas\\n", false},
  };
  const std::string hears = " Ctrl+Alt+Del sent\n";
  for (const Case& each : cases) {
    std::this_thread::sleep_for(1100ms);
    forget_log();
    ask(each.account, each.request);
    if (!each.is_heard) std::this_thread::sleep_for(500ms);
    EXPECT_TRUE(eventually([&] { return (log().find(hears) != std::string::npos) == each.is_heard; }, 5s))
        << each.account << each.request;
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(std::ranges::count(log(), '\n'), each.is_heard ? 1 : 0) << "twice within a second is once" << log();
  }
  const std::vector<std::string> events = window.wait_for_events(12);
  EXPECT_THAT(events, testing::Contains("key Delete"));
  EXPECT_EQ(events.size(), 12u);
  EXPECT_THAT(window.held_down(), testing::IsEmpty());

  std::ofstream(file("etc/zelto-remote/SoftwareSASGeneration")) << "0";
  std::this_thread::sleep_for(1100ms);
  ask(0, "sas\\n");
  EXPECT_TRUE(reaches("Ctrl+Alt+Del is not available on this computer"));
}

}  // namespace
}  // namespace zelto::test
