#include "session/requests/unattended_sharing.hpp"

#include "async/blocking.hpp"
#include "base/error.hpp"
#include "media/display_selection.hpp"
#include "session/requests/post_command.hpp"
#include "session/requests/stop_session.hpp"
#include "session/requests/unattended_off.hpp"

namespace zelto::session {
namespace {

async::Awaitable<> write_marker(bool off) {
  co_await async::blocking([off] { set_unattended_off_marker(off); });
}

async::Awaitable<> check_display(std::shared_ptr<platform::Seat> seat, std::string source) {
  require(source != test_display, "The view-only QA test window is unavailable");
  bool is_there = false;
  try {
    is_there = co_await async::blocking([=] { return media::display_is_available(*seat, source); });
  } catch (const std::exception&) {
    throw EngineError("Cannot verify the selected display");
  }
  require(is_there, "Select an available display first");
}

void turn_on(EngineSharedState& shared, std::string source, bool control) {
  EngineStatus& status = shared.status;
  require(status.phase == Phase::ready, "Make this computer available before enabling unattended sharing");
  require(!status.unattended_pending && !status.unattended_display,
          "Turn off unattended sharing and wait for confirmation before enabling it");
  post_registration_command(shared, command::SetUnattended{true}, connect_first);
  status.unattended_display = {std::move(source), control};
  status.unattended_pending = UnattendedChange::enabling;
}

void turn_off(EngineSharedState& shared) {
  EngineStatus& status = shared.status;
  if (!std::exchange(status.unattended_display, std::nullopt)) return;
  status.unattended_enabled = false;
  if (status.unattended_session) {
    // Its colleagues have to go at once, and not only when its connection has ended.
    if (shared.commands && status.session) shared.commands.try_send(word_for_end(status));
    shared.link.close();
    status.phase = Phase::closing;
  }
  const bool was_enabling = status.unattended_pending == UnattendedChange::enabling;
  status.unattended_pending.reset();
  if (!shared.commands) return;
  if (shared.commands.try_send(command::SetUnattended{false}) == async::Sent::yes) {
    status.unattended_pending = was_enabling ? UnattendedChange::disabling_after_enable : UnattendedChange::disabling;
    return;
  }
  status.phase = Phase::closing;
  shared.stopping.raise();
  throw EngineError("Unattended sharing stopped. The broker queue was busy, so this computer is going offline.");
}

}  // namespace

async::Awaitable<> set_unattended_sharing(const EngineCore& core, std::optional<std::string> source, bool control) {
  if (source) co_await check_display(core.seat, *source);
  const auto gate = co_await marker_gate().lock();
  if (!source) co_await write_marker(true);
  {
    const auto shared = co_await core.shared->lock();
    if (source) {
      turn_on(*shared, std::move(*source), control);
    } else {
      turn_off(*shared);
    }
  }
  if (source) co_await write_marker(false);
}

}  // namespace zelto::session
