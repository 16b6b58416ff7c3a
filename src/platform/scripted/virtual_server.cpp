/*
 * Starts an Xvfb server as a child process and works on it through one X connection. `start` picks
 * a display number, spawns the server, waits for it to write its number into a pipe, and then
 * connects; when a step fails it cleans up, so that the constructor can try again. Reading pixels
 * and dividing the screen use that connection, so they must not be called after `stop`.
 */
#include "platform/scripted/virtual_server.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/randr.h>
#include <xcb/xcbext.h>

#include <array>
#include <cstring>
#include <random>

#include "base/error.hpp"
#include "platform/linux/x11_connection.hpp"

extern char** environ;

namespace zelto::platform {
namespace {

// The first number after the three standard streams; the server is told to write its display
// number there.
constexpr int display_descriptor = 3;
constexpr int longest_start_ms = 20'000;

/// The number that the server writes when it is ready; empty when it failed.
std::string read_display_number(int descriptor) {
  std::string number;
  std::array<char, 16> bytes;
  // The number may arrive in pieces: "12" and then "34\n" give "1234". The time limit holds for
  // each piece, not for the whole. A read of 0 bytes means that the server has closed its end
  // without finishing the number.
  while (!number.ends_with('\n')) {
    pollfd wanted{descriptor, POLLIN, 0};
    if (poll(&wanted, 1, longest_start_ms) <= 0) return {};
    const ssize_t size = read(descriptor, bytes.data(), bytes.size());
    if (size <= 0) return {};
    number.append(bytes.data(), static_cast<std::size_t>(size));
  }
  number.pop_back();
  return number;
}

/// A request of RandR as it goes over the wire. The function that XCB has for it breaks the connection.
struct SetMonitor {
  // The fields have to lie as the protocol has them. XCB writes the two codes and the length
  // itself, so they can stay 0 here.
  std::uint8_t major_code = 0;
  std::uint8_t minor_code = 0;
  std::uint16_t length = 0;
  xcb_window_t window = 0;
  xcb_randr_monitor_info_t monitor{};
  xcb_randr_output_t output = 0;
};

xcb_void_cookie_t send_checked(const X11Connection& x, SetMonitor request) {
  const xcb_protocol_request_t kind{.count = 1, .ext = &xcb_randr_id, .opcode = XCB_RANDR_SET_MONITOR, .isvoid = 1};
  // The output belongs to the request only if the monitor counts one: 36 bytes with it, 32
  // without. XCB derives the length field from this size, so it has to agree with `nOutput`.
  const std::size_t size = sizeof(request) - (request.monitor.nOutput == 0 ? sizeof(request.output) : 0);
  std::array<iovec, 3> parts{};  // XCB uses the two before the first one
  parts[2] = {&request, size};
  return {xcb_send_request(x, XCB_REQUEST_CHECKED, &parts[2], &kind)};
}

}  // namespace

VirtualServer::VirtualServer() : VirtualServer(Options{}) {}

VirtualServer::VirtualServer(const Options& options) {
  // The number may be taken.
  for (int attempt = 0; attempt < 3; ++attempt) {
    if (start(options)) return;
  }
  throw EngineError("The virtual server did not start");
}

bool VirtualServer::start(const Options& options) {
  // The server ends when its last client leaves, so the connection below keeps it, and nothing is left after a crash.
  // Its number is one that no other test has, or has just had: whoever still looks for a server that has ended must not
  // find another one.
  const std::string display = fmt::format(":{}", 1'000 + std::random_device()() % 50'000);
  std::vector<std::string> arguments = {"Xvfb",
                                        display,
                                        "-displayfd",
                                        std::to_string(display_descriptor),
                                        "-screen",
                                        "0",
                                        fmt::format("{}x{}x24", options.width, options.height),
                                        "-nolisten",
                                        "tcp",
                                        "-terminate"};
  arguments.insert(arguments.end(), options.arguments.begin(), options.arguments.end());
  // The pointers lead into `arguments`, which must not grow from here on.
  std::vector<char*> pointers;
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);

  std::array<int, 2> ends;
  // Both ends close by themselves in the server. The copy made on the fixed descriptor lacks that
  // flag and stays open.
  if (pipe2(ends.data(), O_CLOEXEC) != 0) return false;
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
  posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
  posix_spawn_file_actions_adddup2(&actions, ends[1], display_descriptor);
  const int failure = posix_spawnp(&process_, pointers[0], &actions, nullptr, pointers.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  // The write end has to be closed here before reading. Otherwise the end of a server that failed
  // would not show as the end of the pipe, and the read would wait for its full time.
  close(ends[1]);
  const std::string number = failure == 0 ? read_display_number(ends[0]) : "";
  close(ends[0]);
  // 0 stands for no process. A failed spawn may leave anything in `process_`, which `stop` would
  // then signal.
  if (failure != 0) process_ = 0;
  if (!number.empty()) {
    display_ = ":" + number;
    if (auto connection = X11Connection::open(display_)) connection_ = std::move(*connection);
  }
  // A server that runs but gave no number or no connection is ended here, before the next attempt
  // overwrites `process_`.
  if (!connection_) stop();
  return connection_ != nullptr;
}

VirtualServer::~VirtualServer() {
  stop();
}

void VirtualServer::stop() {
  connection_ = nullptr;
  // This makes a second call harmless, and matters for more than that: `kill` with 0 would signal
  // the caller's own process group.
  if (process_ == 0) return;
  kill(process_, SIGTERM);
  waitpid(process_, nullptr, 0);
  process_ = 0;
}

std::vector<std::uint32_t> VirtualServer::shown(const Rectangle& area) const {
  const auto narrow = [](auto value) { return static_cast<std::uint16_t>(value); };
  const auto image = connection_->reply(
      xcb_get_image_reply,
      xcb_get_image(*connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, connection_->root(), static_cast<std::int16_t>(area.left),
                    static_cast<std::int16_t>(area.top), narrow(area.width), narrow(area.height), ~0u));
  if (!image) throw EngineError("The virtual server shows nothing there");
  // At depth 24 the server sends four bytes for each pixel, so the rows have no padding and can be
  // copied in one go.
  std::vector<std::uint32_t> pixels(std::size_t{area.width} * area.height);
  std::memcpy(pixels.data(), xcb_get_image_data(image->get()), 4 * pixels.size());
  // The top byte carries no color: 0xff123456 becomes 0x123456.
  for (std::uint32_t& pixel : pixels) pixel &= 0xffffff;
  return pixels;
}

void VirtualServer::set_monitors(const std::vector<Monitor>& monitors) {
  const X11Connection& x = *connection_;
  // The old monitors go first, which frees their names and the output for the new ones. Those that
  // this object did not make stay.
  for (const std::string& name : monitors_) {
    x.check(xcb_randr_delete_monitor_checked(x, x.root(), x.atom(name)));
  }
  monitors_.clear();
  for (const Monitor& monitor : monitors) {
    const auto [left, top, width, height] = monitor.area;
    SetMonitor wanted;
    wanted.window = x.root();
    wanted.monitor.name = x.atom(monitor.name);
    wanted.monitor.x = static_cast<std::int16_t>(left);
    wanted.monitor.y = static_cast<std::int16_t>(top);
    wanted.monitor.width = static_cast<std::uint16_t>(width);
    wanted.monitor.height = static_cast<std::uint16_t>(height);
    // The first one takes the server's only output, which would show up as one more monitor otherwise.
    if (monitors_.empty()) {
      // The list was emptied above, so this is done for the first monitor alone. Without an output
      // the request is still sent, with a count of 0.
      const auto resources =
          x.reply(xcb_randr_get_screen_resources_current_reply, xcb_randr_get_screen_resources_current(x, x.root()));
      if (resources && (*resources)->num_outputs > 0) {
        wanted.monitor.nOutput = 1;
        wanted.output = *xcb_randr_get_screen_resources_current_outputs(resources->get());
      }
    }
    if (!x.check(send_checked(x, wanted))) throw EngineError("The virtual server refused a monitor");
    // A name is kept only once the server has accepted the monitor. If a later one is refused, the
    // next call still removes those made so far.
    monitors_.push_back(monitor.name);
  }
}

}  // namespace zelto::platform
