/*
 * Runs LoginService against private message buses and hand-written session records under /run, so
 * no real login service or desktop is needed. run_with_own_bus prepares the surroundings, writes
 * session 7 for display :1007 and starts an OwnBus, which puts its address into the environment; a
 * StandIn or a LoginService created after that connects there. A StandIn answers on a thread of
 * its own and notes the calls it gets, and the tests compare that log and the result of restart or
 * lock with what they expect. Helper threads change the surroundings in the middle of a lock,
 * mostly once a noted call or a touched file shows that the lock has begun.
 */
#include "platform/linux/login_service.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

#include "platform/linux/x11_connection.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "support/own_run.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// A message bus of the test's own, which stands for the one of the computer and the one of a person's desktop.
class OwnBus {
public:
  // Starts dbus-daemon under the person's user ID with its socket in that person's runtime folder,
  // such as /run/user/0/bus. The daemon prints its address once it listens, so the blocking read
  // below also makes sure that clients can connect when the constructor returns.
  explicit OwnBus(uid_t person = 0) {
    const std::string account = std::to_string(person), folder = "/run/user/" + account;
    std::filesystem::create_directories(folder);
    EXPECT_EQ(chown(folder.c_str(), person, person), 0);
    std::array<int, 2> ends;
    // Both ends close when the daemon is executed; it keeps only the copy made as its standard
    // output, because a duplicated descriptor doesn't inherit that flag.
    EXPECT_EQ(pipe2(ends.data(), O_CLOEXEC), 0);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    const std::string user = "--reuid=" + account, group = "--regid=" + account;
    const std::string door = "--address=unix:path=" + folder + "/bus";
    const char* arguments[] = {"setpriv",  user.c_str(),         group.c_str(), "--clear-groups",
                               "env",      "XDG_DATA_HOME=/run", "dbus-daemon", "--session",
                               "--nofork", "--print-address=1",  door.c_str(),  nullptr};
    EXPECT_EQ(posix_spawnp(&process_, arguments[0], &actions, nullptr, const_cast<char**>(arguments), environ), 0);
    posix_spawn_file_actions_destroy(&actions);
    // With this end still open here, the read below would wait forever if the daemon ended without
    // printing anything.
    close(ends[1]);
    std::array<char, 512> text;
    const ssize_t size = read(ends[0], text.data(), text.size());
    close(ends[0]);
    // The last character is the line break after the address. A read that fails or finds nothing
    // gives an empty address.
    const std::string address(text.data(), size > 0 ? static_cast<std::size_t>(size) - 1 : 0);
    // One daemon plays both buses. A second OwnBus overrides these variables, so later connections
    // go to the newer one.
    for (const char* bus : {"DBUS_SYSTEM_BUS_ADDRESS", "DBUS_SESSION_BUS_ADDRESS"}) setenv(bus, address.c_str(), 1);
  }
  ~OwnBus() {
    for (const char* bus : {"DBUS_SYSTEM_BUS_ADDRESS", "DBUS_SESSION_BUS_ADDRESS"}) unsetenv(bus);
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
  }
  OwnBus(const OwnBus&) = delete;
  OwnBus& operator=(const OwnBus&) = delete;

  pid_t process() const { return process_; }

private:
  pid_t process_ = 0;
};

/// A program that has taken a name on the bus. It notes what it is asked, and answers as the test wants.
class StandIn {
public:
  // `works_in_silence` changes the lock state but sends no reply, while `says_nothing` notes the
  // call and does nothing else. Questions about the lock state are answered in every mood.
  enum class Mood { works, works_in_silence, refuses, says_nothing };

  // With `locks` false, requests to lock are accepted but the state stays unlocked, as with a
  // service that nobody listens to. The thread starts last, when the name is taken and the filter
  // is in place, so that the connection is used by one thread at a time.
  StandIn(const char* name, Mood mood, bool locks = true)
      : mood_(mood), locks_(locks), wants_message_(name == std::string_view("org.cinnamon.ScreenSaver")) {
    EXPECT_GE(sd_bus_open_system(&bus_), 0);
    EXPECT_GE(sd_bus_request_name(bus_, name, 0), 0);
    sd_bus_add_filter(bus_, nullptr, &StandIn::on_message, this);
    thread_ = std::jthread([this](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        // The wait is in microseconds: an idle thread looks at least every 10 ms whether it has to
        // stop.
        if (sd_bus_process(bus_, nullptr) == 0) sd_bus_wait(bus_, 10'000);
      }
    });
  }
  // The thread uses the connection without a lock, so it has to end before the connection is
  // closed.
  ~StandIn() {
    thread_.request_stop();
    thread_.join();
    sd_bus_flush_close_unref(bus_);
  }
  StandIn(const StandIn&) = delete;
  StandIn& operator=(const StandIn&) = delete;

  // Empties the log as well, so the next check sees only calls that came after this one.
  std::vector<std::string> take_log() {
    const std::lock_guard lock(mutex_);
    return std::exchange(log_, {});
  }

private:
  static int on_message(sd_bus_message* message, void* self, sd_bus_error*) {
    return sd_bus_message_is_method_call(message, nullptr, nullptr) > 0 ? static_cast<StandIn*>(self)->answer(message)
                                                                        : 0;
  }

  int answer(sd_bus_message* message) {
    const std::string member = sd_bus_message_get_member(message);
    if (member == "Get" || member == "GetActive") {
      if (member == "Get") return sd_bus_reply_method_return(message, "v", "b", is_locked_.load());
      return sd_bus_reply_method_return(message, "b", is_locked_.load());
    }
    note(member, message);
    // A positive result marks the call as handled. With 0, sd-bus would answer with an error by
    // itself and the caller wouldn't be left waiting.
    if (mood_ == Mood::says_nothing) return 1;
    if (mood_ == Mood::refuses) return sd_bus_reply_method_errorf(message, SD_BUS_ERROR_ACCESS_DENIED, "No");
    if (member == "Lock" && (sd_bus_message_has_signature(message, "s") > 0) != wants_message_) {
      return sd_bus_reply_method_errorf(message, SD_BUS_ERROR_INVALID_ARGS, "No");
    }
    if (member == "LockSession" || member == "Lock") is_locked_ = locks_;
    if (mood_ == Mood::works_in_silence) return 1;
    // One path does for any session, since the answer to `Get` doesn't depend on the object that
    // was asked.
    if (member == "GetSession") return sd_bus_reply_method_return(message, "o", "/org/freedesktop/login1/session/_37");
    return sd_bus_reply_method_return(message, "");
  }

  // Writes a call as its name and arguments, such as "SetWallMessage why". A 64-bit time becomes
  // words, because its value differs in every run: for a delay of 5 s, slightly less than
  // 5'000'000 microseconds are left on arrival. Other types, such as the flag of SetWallMessage,
  // are read just to get past them.
  void note(std::string line, sd_bus_message* message) {
    char type = 0;
    const char* contents = nullptr;
    while (sd_bus_message_peek_type(message, &type, &contents) > 0) {
      if (type == SD_BUS_TYPE_STRING) {
        const char* text = nullptr;
        sd_bus_message_read_basic(message, type, &text);
        line += fmt::format(" {}", text);
      } else {
        std::uint64_t number = 0;
        sd_bus_message_read_basic(message, type, &number);
        const auto left = static_cast<std::int64_t>(number) - std::chrono::system_clock::now().time_since_epoch() / 1us;
        if (type == SD_BUS_TYPE_UINT64) line += left > 0 && left <= 5'000'000 ? " within 5 s" : " at a wrong time";
      }
    }
    const std::lock_guard lock(mutex_);
    log_.push_back(std::move(line));
  }

  const Mood mood_;
  const bool locks_;
  const bool wants_message_;
  sd_bus* bus_ = nullptr;
  std::atomic<int> is_locked_ = 0;
  std::mutex mutex_;
  std::vector<std::string> log_;
  std::jthread thread_;
};

constexpr const char* login = "org.freedesktop.login1";

// Session 7 is active and belongs to root at the start of each test; some tests replace or remove
// it. The bus outlives whatever the test creates in its own scope.
void run_with_own_bus(const std::function<void()>& test) {
  const bool has_own_run = test::with_own_run([&] {
    std::filesystem::create_directories("/run/systemd/sessions");
    std::ofstream("/run/systemd/sessions/7") << "UID=0\nACTIVE=1\nSTATE=active\nTYPE=x11\nCLASS=user\nDISPLAY=:1007\n";
    // The servers of other tests would end when this one asks them who they are before anybody uses them.
    std::filesystem::create_directories("/tmp/.X11-unix");
    EXPECT_EQ(mount("tmpfs", "/tmp/.X11-unix", "tmpfs", 0, nullptr), 0);
    const OwnBus bus;
    test();
  });
  if (!has_own_run) GTEST_SKIP() << "needs the right to mount";
}

TEST(LoginService, RestartsTheComputerAndSaysWhy) {
  run_with_own_bus([] {
    LoginService computer(":1007");
    const Instant start = SteadyClock::now();
    EXPECT_FALSE(computer.restart(5s, "why")) << "there is none";
    for (const auto mood : {StandIn::Mood::works, StandIn::Mood::refuses, StandIn::Mood::says_nothing}) {
      SCOPED_TRACE(static_cast<int>(mood));
      StandIn service(login, mood);
      EXPECT_EQ(computer.restart(5s, "why").has_value(), mood == StandIn::Mood::works);
      EXPECT_THAT(service.take_log(), ElementsAre("SetWallMessage why", "ScheduleShutdown reboot within 5 s"));
    }
    EXPECT_LT(SteadyClock::now() - start, 30s);
  });
}

TEST(LoginService, KeepsNobodyWaitingWhenTheBusHangs) {
  run_with_own_bus([] {
    const OwnBus bus;
    kill(bus.process(), SIGSTOP);
    // Wakes the daemon after 8 s at the latest, beyond the 6 s allowed, so a call that hangs fails
    // the test instead of blocking it. The waker is declared after the bus and thus ends first: a
    // stopped daemon wouldn't act on SIGTERM, and the destructor of the bus would wait for it.
    const std::jthread waker([&](const std::stop_token& stop) {
      for (int i = 0; i < 800 && !stop.stop_requested(); ++i) std::this_thread::sleep_for(10ms);
      kill(bus.process(), SIGCONT);
    });
    const Instant start = SteadyClock::now();
    EXPECT_FALSE(LoginService(":1007").restart(5s, "why"));
    EXPECT_LT(SteadyClock::now() - start, 6s);
  });
}

TEST(LoginService, LocksTheSessionOfItsDisplay) {
  run_with_own_bus([] {
    StandIn service(login, StandIn::Mood::works);
    EXPECT_FALSE(LoginService(":1008").lock()) << "nobody's session, and no screen saver";
    EXPECT_THAT(service.take_log(), IsEmpty());
    EXPECT_TRUE(LoginService(":1007").lock());
    EXPECT_THAT(service.take_log(), ElementsAre("LockSession 7", "GetSession 7"));
    std::ofstream("/run/systemd/sessions/c9")
        << "UID=105\nACTIVE=1\nSTATE=active\nTYPE=x11\nCLASS=greeter\nDISPLAY=:1009\n";
    EXPECT_TRUE(LoginService(":1009").lock()) << "nobody has signed in there";
    EXPECT_THAT(service.take_log(), IsEmpty());

    // Those of sign-in screens that have handed their server on linger, and of people who left programs behind. Another
    // screen is in front.
    std::filesystem::remove("/run/systemd/sessions/7");
    // None of the four is active. Session 5 is passed over because it is closing, and c6 and c8
    // count only until a person's session turns up, so 7 is chosen in whatever order they are
    // listed.
    for (const auto& [session, kind, state] : {std::tuple("5", "user", "closing"),
                                               {"c6", "greeter", "online"},
                                               {"7", "user", "online"},
                                               {"c8", "greeter", "online"}}) {
      std::ofstream(fmt::format("/run/systemd/sessions/{}", session))
          << "UID=0\nACTIVE=0\nTYPE=x11\nDISPLAY=:1007\nCLASS=" << kind << "\nSTATE=" << state << "\n";
    }
    EXPECT_TRUE(LoginService(":1007").lock());
    EXPECT_THAT(service.take_log(), ElementsAre("LockSession 7", "GetSession 7"));
  });
}

// Neither session names a display, so the search by display finds nothing and the one by terminal
// has to decide. Both have terminal 3, but 11 is closing, which leaves 12. The other server wasn't
// given a terminal, so no session is asked to lock.
TEST(LoginService, LocksTheSessionWhoseDisplayNobodyTold) {
  run_with_own_bus([] {
    std::filesystem::create_directories("/run/systemd/seats");
    std::ofstream("/run/systemd/seats/seat0") << "IS_SEAT0=1\nACTIVE=12\nACTIVE_UID=0\nSESSIONS=12\n";
    std::ofstream("/run/systemd/sessions/12")
        << "UID=0\nACTIVE=1\nSTATE=active\nTYPE=x11\nCLASS=user\nSEAT=seat0\nVTNR=3\n";
    std::ofstream("/run/systemd/sessions/11")  // signed out, but something still runs
        << "UID=0\nACTIVE=0\nSTATE=closing\nTYPE=x11\nCLASS=user\nSEAT=seat0\nVTNR=3\n";
    const VirtualServer server({640, 480, {"-fp", "vt3"}});  // this one has no terminal, but the word for it
    const VirtualServer other;
    StandIn service(login, StandIn::Mood::works);
    EXPECT_FALSE(LoginService(other.display()).lock());
    EXPECT_THAT(service.take_log(), IsEmpty());
    EXPECT_TRUE(LoginService(server.display()).lock());
    EXPECT_THAT(service.take_log(), ElementsAre("LockSession 12", "GetSession 12"));

    std::ofstream("/run/systemd/seats/seat0") << "IS_SEAT0=1\nSESSIONS=12\n";  // a text terminal is in front
    EXPECT_TRUE(LoginService(server.display()).lock());
    EXPECT_THAT(service.take_log(), ElementsAre("LockSession 12", "GetSession 12"));
  });
}

TEST(LoginService, AsksTheScreenSaverWhenNobodyLocks) {
  run_with_own_bus([] {
    const StandIn service(login, StandIn::Mood::works, false);
    EXPECT_FALSE(LoginService(":1007").lock());
    StandIn idle("org.freedesktop.ScreenSaver", StandIn::Mood::works, false);
    {
      // It never replies to the wish to lock, yet reports itself active afterwards. That report is
      // what counts for lock(), not the reply.
      StandIn screen_saver("org.mate.ScreenSaver", StandIn::Mood::works_in_silence);
      const Instant start = SteadyClock::now();
      EXPECT_TRUE(LoginService(":1007").lock());
      // lock() waits 400 ms after it has seen the lock; the bound is a little lower.
      EXPECT_GT(SteadyClock::now() - start, 300ms) << "people still see the desktop when the screen saver says so";
      EXPECT_THAT(screen_saver.take_log(), ElementsAre("Lock"));
    }
    // Drops what the earlier locks left in the log, or the thread below would act before the new
    // one has begun.
    idle.take_log();
    const std::jthread sign_in_screen([&](const std::stop_token& stop) {
      while (!stop.stop_requested() && idle.take_log().empty()) std::this_thread::sleep_for(10ms);
      // Has to come after the wish to lock: lock() first notes that the session is in front, and
      // takes it as locked when it no longer is.
      std::ofstream("/run/systemd/sessions/7") << "UID=1000\nACTIVE=0\nSTATE=online\nTYPE=x11\nDISPLAY=:1007\n";
    });
    EXPECT_TRUE(LoginService(":1007").lock()) << "it has come to the front";
  });
}

TEST(LoginService, LocksADesktopThatIsJustStarting) {
  run_with_own_bus([] {
    StandIn service(login, StandIn::Mood::works, false);
    const std::jthread desktop([&](const std::stop_token& stop) {
      while (!stop.stop_requested() && service.take_log().empty()) std::this_thread::sleep_for(10ms);
      std::this_thread::sleep_for(500ms);
      // Appears about 500 ms after the first round of requests, which it therefore misses. It
      // reports itself unlocked until lock() has waited its 2 s and asks a second time.
      const StandIn screen_saver("org.mate.ScreenSaver", StandIn::Mood::works_in_silence);
      while (!stop.stop_requested()) std::this_thread::sleep_for(10ms);
    });
    EXPECT_TRUE(LoginService(":1007").lock());
  });
}

TEST(LoginService, AsksTheScreenSaverOfAnXServer) {
  run_with_own_bus([] {
    const VirtualServer server;
    const auto x = X11Connection::open(server.display()).value();
    const auto set_status = [&](xcb_atom_t status) {
      x->check(xcb_change_property_checked(*x, XCB_PROP_MODE_REPLACE, x->root(), x->atom("_SCREENSAVER_STATUS"),
                                           XCB_ATOM_INTEGER, 32, 1, &status));
    };
    const xcb_atom_t lock = x->atom("LOCK");
    set_status(lock);
    EXPECT_FALSE(LoginService(server.display()).lock()) << "as one has left it that ended while it locked the screen";
    // Clears the leftover, so that only the thread below can make the next lock succeed.
    set_status(XCB_ATOM_NONE);

    // Stands for the window of a running xscreensaver, which is recognised by its version
    // property. It needn't be shown for that.
    const xcb_window_t window = xcb_generate_id(*x);
    xcb_create_window(*x, XCB_COPY_FROM_PARENT, window, x->root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
    x->check(xcb_change_property_checked(*x, XCB_PROP_MODE_REPLACE, window, x->atom("_SCREENSAVER_VERSION"),
                                         XCB_ATOM_STRING, 8, 4, "6.06"));
    // Plays the screen saver: it answers a client message that asks for LOCK by setting the status
    // on the root window, where lock() looks for it.
    const std::jthread screen_saver([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*x)};
        const auto* const wish = reinterpret_cast<const xcb_client_message_event_t*>(event.get());
        if (wish != nullptr && wish->type == x->atom("SCREENSAVER") && wish->data.data32[0] == lock) set_status(lock);
        std::this_thread::sleep_for(10ms);
      }
    });
    EXPECT_TRUE(LoginService(server.display()).lock());
  });
}

TEST(LoginService, LocksTheDesktopsOfOthersWithTheRightsOfTheSystem) {
  run_with_own_bus([] {
    constexpr uid_t person = 65'534;
    std::ofstream("/run/systemd/sessions/7") << "UID=65534\nACTIVE=1\nSTATE=active\nTYPE=x11\nDISPLAY=:1007\n";
    const OwnBus desktop(person);
    ASSERT_EQ(syscall(SYS_setresuid, -1, person, -1), 0);  // of this thread
    const StandIn screen_saver("org.mate.ScreenSaver", StandIn::Mood::works_in_silence);
    ASSERT_EQ(syscall(SYS_setresuid, -1, 0, -1), 0);
    EXPECT_TRUE(LoginService(":1007").lock());
  });
}

TEST(LoginService, StartsTheScreenSaverOfCinnamon) {
  run_with_own_bus([] {
    const std::filesystem::path services = "/run/dbus-1/services", is_wanted = "/run/wanted";
    std::filesystem::create_directories(services);
    // The daemon looks for services below XDG_DATA_HOME, which OwnBus sets to /run. The command
    // only leaves a mark that the start was asked for; the thread below then takes the name in its
    // place, while lock() keeps repeating its wish for up to 2 s.
    std::ofstream(services / "org.cinnamon.ScreenSaver.service")
        << "[D-BUS Service]\nName=org.cinnamon.ScreenSaver\nExec=/usr/bin/touch " << is_wanted.string() << '\n';
    const StandIn service(login, StandIn::Mood::works, false), desktop("org.Cinnamon", StandIn::Mood::works);
    const std::jthread started([&](const std::stop_token& stop) {
      while (!stop.stop_requested() && !exists(is_wanted)) std::this_thread::sleep_for(10ms);
      StandIn screen_saver("org.cinnamon.ScreenSaver", StandIn::Mood::works);
      while (!stop.stop_requested()) std::this_thread::sleep_for(10ms);
    });
    EXPECT_TRUE(LoginService(":1007").lock());
  });
}

}  // namespace
}  // namespace zelto::platform
