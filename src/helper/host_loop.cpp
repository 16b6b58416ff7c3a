#include "helper/host_loop.hpp"

#include <fmt/format.h>

#include <chrono>
#include <system_error>

#include "account/failure_of.hpp"
#include "async/blocking.hpp"
#include "helper/host_pace.hpp"
#include "helper/program_update.hpp"
#include "media/display_selection.hpp"
#include "platform/files.hpp"
#include "platform/signin_files.hpp"
#include "registration/going_offline.hpp"
#include "registration/going_online.hpp"
#include "session/update_gate.hpp"
#include "session/view/status_snapshot.hpp"

namespace zelto::helper {
namespace {

using namespace std::chrono_literals;
using platform::append_signin_host_log;
using session::EngineStatus;
using session::Phase;

/// Tells the people of this computer whether a technician works on it now.
void write_session_active_marker(bool active) {
  const std::filesystem::path marker = platform::signin_session_marker_path();
  try {
    if (!active) return platform::remove_file(marker);
    platform::replace_file(marker, as_bytes(fmt::format(R"({{"since":{}}})", unix_seconds())), platform::Flush::no,
                           platform::Readers::everybody);
  } catch (const platform::FileError&) {
    // The session matters more.
  }
}

/// What viewers see first.
std::string first_display(platform::Seat& seat) {
  const auto displays = media::list_displays(seat.displays());
  if (!displays) throw EngineError(media::capture_error_text(displays.error()));
  require(!displays->empty(), "No display is available");
  return media::display_selection_id(displays->front());
}

class HostLoop {
public:
  HostLoop(session::EngineCore core, const wire::SigninSettings& settings,
           std::shared_ptr<account::IdentityCell> identity, async::Clock clock)
      : core_(std::move(core)), settings_(settings), identity_(std::move(identity)), clock_(std::move(clock)) {}

  async::Awaitable<> run() {
    while (true) {
      const auto failure = co_await account::failure_of(register_host());
      if (failure) {
        append_signin_host_log(fmt::format("host registration failed: {}", failure->what()));
      } else {
        append_signin_host_log("sign-in screen host connecting");
        co_await watch_registration();
      }
      co_await async::take(clock_.after(pace_.next_pause()));
    }
  }

private:
  async::Awaitable<> register_host() {
    // Something of the last registration may still be ending, and would refuse the next one.
    co_await registration::disconnect_for_good(core_);
    const std::string display = co_await async::blocking([seat = core_.seat] { return first_display(*seat); });
    const backend::DeviceEnrollment enrollment{
        .identity = {.profile = settings_.profile, .organization = settings_.tenant},
        .device = settings_.device,
        .generation = settings_.generation,
        .connection_id = settings_.connection_id,
        .key = account::current_device_identity(*identity_).public_key()};
    const registration::mode::StartupHost mode{enrollment, {display, settings_.control}};
    co_await registration::start_registration(core_, mode, identity_);
  }

  async::Awaitable<> watch_registration() {
    pace_.begin_registration();
    last_phase_.reset();
    while (true) {
      co_await async::take(clock_.after(5s));
      const Phase phase = co_await show_status();
      if (phase == Phase::error || phase == Phase::offline) co_return;
      if (phase == Phase::ready && co_await may_update(phase) && pace_.is_update_check_due(clock_.now())) {
        co_await install_newer_program([this] { return is_still_idle(); });
      }
    }
  }

  async::Awaitable<Phase> show_status() {
    const EngineStatus status = co_await session::build_remote_status(core_);
    if (last_phase_ != status.phase) {
      last_phase_ = status.phase;
      append_signin_host_log(fmt::format("host {}: {}", json::word_of(status.phase), status.message));
      co_await async::blocking([active = status.phase == Phase::active] { write_session_active_marker(active); });
    }
    co_return status.phase;
  }

  static async::Awaitable<bool> may_update(Phase phase) {
    const auto decision = co_await async::blocking(
        [is_live = session::session_phase_is_live(phase)] { return session::update_install_gate(is_live); });
    co_return decision.answer == session::UpdateDecision::Answer::go;
  }

  /// A session can begin while an update is fetched.
  async::Awaitable<bool> is_still_idle() {
    const Phase phase = co_await show_status();
    co_return co_await may_update(phase);
  }

  const session::EngineCore core_;
  const wire::SigninSettings settings_;
  const std::shared_ptr<account::IdentityCell> identity_;
  const async::Clock clock_;
  HostPace pace_;
  std::optional<Phase> last_phase_;
};

}  // namespace

async::Awaitable<> run_host_loop(session::EngineCore core, wire::SigninSettings settings,
                                 std::shared_ptr<account::IdentityCell> identity, async::Clock clock) {
  HostLoop loop(std::move(core), settings, std::move(identity), std::move(clock));
  co_await loop.run();
}

}  // namespace zelto::helper
