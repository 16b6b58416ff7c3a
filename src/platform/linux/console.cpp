#include "platform/console.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <systemd/sd-login.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <set>
#include <string_view>
#include <vector>

#include "async/blocking.hpp"
#include "base/bytes.hpp"
#include "base/text.hpp"
#include "platform/files.hpp"
#include "platform/helper_service.hpp"
#include "platform/linux/descriptor.hpp"
#include "platform/linux/login_session.hpp"
#include "platform/linux/x11_keyboard.hpp"

namespace zelto::platform {
namespace {

struct Free {
  void operator()(char* text) const { std::free(text); }
};
using Text = std::unique_ptr<char, Free>;

/// What the login service knows of a session; empty when it does not.
template <class Read>
std::string property(Read read, const std::string& session) {
  char* value = nullptr;
  if (read(session.c_str(), &value) < 0 || value == nullptr) return {};
  return Text(value).get();
}

std::string active_session() {
  char* session = nullptr;
  if (sd_seat_get_active("seat0", &session, nullptr) < 0 || session == nullptr) return {};
  return Text(session).get();
}

std::optional<std::uint32_t> read_number(std::string_view digits) {
  std::uint32_t number = 0;
  const char* const end = digits.data() + digits.size();
  const auto read = std::from_chars(digits.data(), end, number);
  return read.ec == std::errc() && read.ptr == end ? std::optional(number) : std::nullopt;
}

/// The process at the other end of a local socket, as it was when they met.
std::optional<ucred> peer_of(int socket) {
  ucred process{};
  socklen_t size = sizeof(process);
  if (::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &process, &size) != 0) return std::nullopt;
  return process;
}

/// Who began a process. A server that a person began may have the rights of the system, and still does what that person
/// says.
uid_t beginner_of(pid_t process) {
  std::ifstream status(fmt::format("/proc/{}/status", process));
  uid_t person = std::numeric_limits<uid_t>::max();  // nobody, when the process has gone
  for (std::string line; std::getline(status, line);) {
    if (std::sscanf(line.c_str(), "Uid: %u", &person) == 1) break;
  }
  return person;
}

std::optional<ucred> server_process(std::uint32_t number) {
  const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  fmt::format_to_n(address.sun_path, sizeof(address.sun_path) - 1, "/tmp/.X11-unix/X{}", number);
  if (::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) return std::nullopt;
  auto server = peer_of(socket);
  if (server && server->uid == 0) server->uid = beginner_of(server->pid);
  return server;
}

std::vector<std::string> command_line_of(pid_t process) {
  std::optional<SecretBytes> line;
  try {
    line = read_file(fmt::format("/proc/{}/cmdline", process), 65'536);
  } catch (const FileError&) {
  }
  std::vector<std::string> words;
  for (std::string_view rest = line ? as_text(*line) : ""; !rest.empty();) {
    words.emplace_back(rest.substr(0, rest.find('\0')));
    rest.remove_prefix(std::min(words.back().size() + 1, rest.size()));
  }
  return words;
}

/// A server that has the screen is the system's, or its person's. Anybody else can run one under a free name, and
/// people may say that their session is on the server of another: somebody who has left for a while has another
/// terminal, and somebody who sits beside them another seat.
bool may_serve(const ucred& server, const std::string& session) {
  uid_t person = 0;
  if (server.uid != 0) return sd_session_get_uid(session.c_str(), &person) >= 0 && server.uid == person;
  const std::vector<std::string> words = command_line_of(server.pid);
  const auto seat = std::ranges::find(words, "-seat");
  if (words.end() - seat > 1 && seat[1] != "seat0") return false;
  unsigned terminal = 0;
  if (sd_session_get_vt(session.c_str(), &terminal) < 0 || terminal == 0) return true;
  return std::ranges::none_of(words, [&](std::string_view word) {
    if (!word.starts_with("vt")) return false;
    const auto servers = read_number(word.substr(2));
    return servers && *servers != terminal;
  });
}

/// What a person's server takes for its password, where that person can't replace it by a link to what others keep.
std::filesystem::path copy_of_authority(const std::string& file, uid_t person, std::uint32_t number) try {
  constexpr std::size_t largest_file = 65'536;
  const Descriptor found(::open(file.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));  // which opens no device
  struct stat info{};
  if (found < 0 || ::fstat(found, &info) != 0 || !S_ISREG(info.st_mode) || info.st_uid != person) return {};
  const auto content = read_file(fmt::format("/proc/self/fd/{}", static_cast<int>(found)), largest_file);
  std::filesystem::path copy = helper_socket_path().parent_path() / fmt::format("authority-{}", number);
  replace_file(copy, *content, Flush::no);
  return copy;
} catch (const FileError&) {
  return {};
}

/// Servers name the file in their command line.
std::filesystem::path authority_of(const ucred& server, std::uint32_t number) {
  const std::vector<std::string> words = command_line_of(server.pid);
  const auto option = std::ranges::find(words, "-auth");
  if (option == words.end() || option + 1 == words.end() || !option[1].starts_with('/')) return {};
  return server.uid == 0 ? std::filesystem::path(option[1]) : copy_of_authority(option[1], server.uid, number);
}

/// Servers are told their terminal.
std::optional<std::uint32_t> server_at(unsigned terminal, const std::function<bool(const ucred&)>& is_wanted) try {
  std::error_code ignored;
  for (const auto& socket : std::filesystem::directory_iterator("/tmp/.X11-unix", ignored)) {
    const auto number = read_number(std::string_view(socket.path().filename().native()).substr(1));
    const auto server = number ? server_process(*number) : std::nullopt;
    if (!server || !is_wanted(*server)) continue;
    const std::vector<std::string> words = command_line_of(server->pid);
    if (std::ranges::find(words, fmt::format("vt{}", terminal)) != words.end()) return number;
  }
  return std::nullopt;
} catch (const std::filesystem::filesystem_error&) {
  return std::nullopt;  // the next look may succeed
}

/// Some sign-in screens don't tell the login service which server a session has.
std::optional<std::uint32_t> server_at_terminal_of(const std::string& session) {
  unsigned terminal = 0;
  if (sd_session_get_vt(session.c_str(), &terminal) < 0) return std::nullopt;
  return server_at(terminal, [&](const ucred& server) { return may_serve(server, session); });
}

/// Simple sign-in screens have no session, only a server of the system on the terminal in front.
std::optional<Console> console_without_session() {
  std::string name;
  std::ifstream("/sys/class/tty/tty0/active") >> name;
  const auto terminal =
      read_number(std::string_view(name).substr(std::min(name.size(), std::string_view("tty").size())));
  const auto number =
      terminal ? server_at(*terminal, [](const ucred& server) { return server.uid == 0; }) : std::nullopt;
  const auto server = number ? server_process(*number) : std::nullopt;
  if (!server || server->uid != 0) return std::nullopt;
  return Console{
      .number = *number, .display = fmt::format(":{}", *number), .authority = authority_of(*server, *number)};
}

/// Works on a server that may never answer, since anybody can run one. Gives up after a moment, and then begins nothing
/// else there until the server answers or ends.
Result<void> work_on(const Console& console, std::function<Result<void>(const Console&)> work) {
  constexpr std::chrono::seconds patience(2);
  struct Turns {
    std::mutex mutex;
    std::condition_variable changed;
    std::set<std::uint32_t> taken;  // the servers
  };
  static Turns& turns = *new Turns;
  const auto is_free = [&] { return !turns.taken.contains(console.number); };
  std::unique_lock lock(turns.mutex);
  if (!turns.changed.wait_for(lock, patience, is_free)) return tl::unexpected(Failure::access_lost());
  turns.taken.insert(console.number);
  const auto result = std::make_shared<Result<void>>();
  async::run_blocking([console, work = std::move(work), result] {
    *result = work(console);
    const std::lock_guard done(turns.mutex);
    turns.taken.erase(console.number);
    turns.changed.notify_all();
  });
  if (!turns.changed.wait_for(lock, patience, is_free)) return tl::unexpected(Failure::access_lost());
  return *result;
}

Result<void> strike_ctrl_alt_del(const Console& console) {
  const auto keyboard = X11Keyboard::open(console.display, console.authority);
  if (!keyboard) return tl::unexpected(keyboard.error());
  std::vector<xcb_keycode_t> keys;
  for (const char* name : {"LCTL", "LALT", "DELE"}) {
    const auto key = (*keyboard)->key_named(name);
    if (!key) return tl::unexpected(Failure::not_found());
    keys.push_back(*key);
  }
  Result<void> result;
  for (const xcb_keycode_t key : keys) {
    if (result) result = (*keyboard)->send_key(key, true);
  }
  for (auto key = keys.rbegin(); key != keys.rend(); ++key) {
    const auto released = (*keyboard)->send_key(*key, false);
    if (result) result = released;
  }
  return result;
}

Result<void> let_go_of_unmarked(const Console& console) {
  const auto connected = X11Connection::open(console.display, console.authority);
  if (!connected) return tl::unexpected(connected.error());
  const X11Connection& x = **connected;
  if (!x.has_input_test()) return tl::unexpected(Failure::not_found());
  // The extension has a keyboard and a mouse of its own, so this leaves alone what a person holds.
  constexpr std::uint8_t buttons = 9;
  const xcb_setup_t& setup = *xcb_get_setup(x);
  for (unsigned key = setup.min_keycode; key <= setup.max_keycode; ++key) {
    release_unmarked(x, XCB_KEY_RELEASE, static_cast<std::uint8_t>(key));
  }
  for (std::uint8_t button = 1; button <= buttons; ++button) release_unmarked(x, XCB_BUTTON_RELEASE, button);
  return {};
}

}  // namespace

std::optional<Console> present_console() {
  const std::string session = active_session();
  if (session.empty()) return console_without_session();
  if (property(sd_session_get_type, session) != "x11") return std::nullopt;
  const std::string display = property(sd_session_get_display, session);
  const auto number = display.empty() ? server_at_terminal_of(session) : read_number(x11_server_number(display));
  if (!number) return std::nullopt;
  const auto server = server_process(*number);
  if (server && !may_serve(*server, session)) return std::nullopt;
  Console console{.number = *number};
  console.display = fmt::format(":{}", console.number);
  if (server) console.authority = authority_of(*server, console.number);
  console.has_user = property(sd_session_get_class, session) == "user";
  if (uid_t account = 0; sd_session_get_uid(session.c_str(), &account) >= 0) console.account = account;
  return console;
}

std::string session_by_terminal(std::string_view display) {
  const auto number = read_number(x11_server_number(display));
  char** list = nullptr;
  if (!number || sd_get_sessions(&list) <= 0) return {};
  std::string found;
  for (char** entry = list; *entry != nullptr; ++entry) {
    const Text session(*entry);
    const bool is_candidate = found.empty() && property(sd_session_get_type, session.get()) == "x11" &&
                              property(sd_session_get_display, session.get()).empty() && !has_signed_out(session.get());
    if (is_candidate && server_at_terminal_of(session.get()) == number) found = session.get();
  }
  std::free(list);
  return found;
}

Result<void> press_ctrl_alt_del(const Console& console) {
  return work_on(console, strike_ctrl_alt_del);
}

void release_pressed_keys(const Console& console) {
  (void)work_on(console, let_go_of_unmarked);
}

bool comes_from_present_person(int socket) {
  const auto peer = peer_of(socket);
  if (!peer || peer->uid == 0) return peer.has_value();
  char** list = nullptr;
  if (sd_uid_get_sessions(peer->uid, 1, &list) <= 0) return false;
  bool is_present = false;
  for (char** entry = list; *entry != nullptr; ++entry) {
    const Text session(*entry);
    // Without a seat it is a timed job or the like, and always counts as active.
    const bool has_seat = !property(sd_session_get_seat, session.get()).empty();
    is_present = is_present || (has_seat && sd_session_is_remote(session.get()) == 0);
  }
  std::free(list);
  return is_present;
}

}  // namespace zelto::platform
