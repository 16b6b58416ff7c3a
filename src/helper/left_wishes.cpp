#include "helper/left_wishes.hpp"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>

#include "async/blocking.hpp"
#include "base/json.hpp"
#include "host/host_actions.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/signin_files.hpp"
#include "session/view/status_snapshot.hpp"

namespace zelto::helper {
namespace {

using namespace std::chrono_literals;

/// Viewers ask for a minute whether a computer that went away is back.
constexpr std::chrono::seconds longest_absence = 90s;
/// They ask every second, but may have to notice first that it has gone.
constexpr std::chrono::seconds longest_hesitation = 30s;

struct LeftWishes {
  std::uint64_t left_at = 0;
  std::vector<std::string> actions;
};
constexpr auto json_record(json::Tag<LeftWishes>) {
  return json::record(json::field("left_at", &LeftWishes::left_at), json::field("actions", &LeftWishes::actions));
}

std::filesystem::path wishes_path() {
  return platform::program_data_folder() / "session-wishes.json";
}

/// Whether a host has still to read what the last one has left, or does it for sessions that are not back yet. Then it
/// adds nothing, or a host that always fails would hide the screen for ever. A part of the engine.
struct Inheritance {
  explicit Inheritance(const session::EngineCore&) {}
  std::atomic<bool> is_open = false;
};

/// Only for some time: nobody comes back to a host that ended yesterday.
std::vector<std::string> read_left_wishes() try {
  const auto text = platform::read_file(wishes_path(), 4'096);
  const auto wishes = text ? json::try_read<LeftWishes>(*text) : std::nullopt;
  const auto now = static_cast<std::int64_t>(unix_seconds());
  if (!wishes || std::abs(now - static_cast<std::int64_t>(wishes->left_at)) > longest_absence.count()) return {};
  return wishes->actions;
} catch (const platform::FileError&) {
  return {};
}

}  // namespace

void leave_wishes(const session::EngineCore& core) try {
  if (core.part<Inheritance>()->is_open) return;
  const LeftWishes wishes{.left_at = unix_seconds(), .actions = core.part<host::HostActions>()->lasting_actions()};
  std::error_code unreadable;
  if (!wishes.actions.empty()) {
    platform::replace_file(wishes_path(), as_bytes(json::write(wishes).view()), platform::Flush::no);
  } else if (std::filesystem::exists(wishes_path(), unreadable)) {
    platform::remove_file(wishes_path());
  }
} catch (const platform::FileError&) {
  platform::append_signin_host_log("Cannot keep for the next screen what technicians have switched on");
}

async::Awaitable<> take_up_wishes(session::EngineCore core, async::Clock clock) {
  const auto inheritance = core.part<Inheritance>();
  inheritance->is_open = true;
  const std::vector<std::string> wishes = co_await async::blocking(read_left_wishes);
  if (!wishes.empty()) {
    const auto actions = core.part<host::HostActions>();
    const host::HostControl control = actions->begin_control();
    for (const std::string& wish : wishes) control.run_host_action(wish, [](const auto&) {});
    BootInstant out_of_reach = clock.now();
    const BootInstant end = out_of_reach + longest_absence;
    while (actions->live_controls() == 1 && clock.now() < std::min(end, out_of_reach + longest_hesitation)) {
      co_await async::take(clock.after(250ms));
      if ((co_await session::build_remote_status(core)).phase != session::Phase::ready) out_of_reach = clock.now();
    }
  }
  inheritance->is_open = false;
}

async::Awaitable<> renew_wishes(session::EngineCore core, async::Clock clock) {
  while (true) {
    co_await async::take(clock.after(250ms));
    core.part<host::HostActions>()->renew();
  }
}

}  // namespace zelto::helper
