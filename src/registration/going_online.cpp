#include "registration/going_online.hpp"

#include <limits>

#include "account/device_identity.hpp"
#include "async/blocking.hpp"
#include "async/task.hpp"
#include "backend/service_config.hpp"
#include "media/display_selection.hpp"
#include "registration/computer/account_identity.hpp"
#include "registration/going_offline.hpp"
#include "registration/supervisor.hpp"
#include "session/requests/unattended_off.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::EngineStatus;
using session::Phase;
using session::RegistrationKind;
using session::UnattendedDisplay;

RegistrationKind kind_of(const RegistrationMode& mode) {
  return static_cast<RegistrationKind>(mode.index());
}

/// What viewers get while nobody sits here; nothing when this computer has no screen that can be shown. Its monitor may
/// be off.
async::Awaitable<std::optional<UnattendedDisplay>> choose_unattended_display(std::shared_ptr<platform::Seat> seat) {
  const auto displays = co_await async::blocking([=] {
    seat->open_input();  // releases what viewers held when the engine crashed
    return media::list_displays(seat->displays());
  });
  if (!displays) co_return std::nullopt;
  if (displays->empty()) co_return UnattendedDisplay{std::string(media::later_display_id), true};
  co_return UnattendedDisplay{media::display_selection_id(displays->front()), true};
}

EngineStatus first_status(const RegistrationMode& mode, std::optional<UnattendedDisplay> display) {
  EngineStatus status;
  if (const auto* host = std::get_if<mode::SupportHost>(&mode)) {
    status.phase = Phase::ready;
    status.message = "Share this ID with the person helping you";
    status.host = host->enrollment.connection_id;
  } else {
    status.phase = Phase::connecting;
    status.message = "Verifying enrolled identity and connecting securely";
    status.unattended_display = std::move(display);
  }
  return status;
}

/// True when the person's computer is registered already, false when nothing is.
bool is_registered(const EngineSharedState& shared, RegistrationKind kind) {
  if (!shared.commands && !shared.cleaning_up.get()) return false;
  require(kind == RegistrationKind::attended && shared.registered_as == kind && !shared.cleaning_up.get(),
          "This device is already registered or connecting");
  return true;
}

/// Whether this computer is only there for people who may help its person, and nobody does now.
bool waits_for_help(const EngineSharedState& shared) {
  const Phase phase = shared.status.phase;
  return shared.commands && shared.registered_as == RegistrationKind::support_host &&
         (phase == Phase::ready || phase == Phase::connecting);
}

}  // namespace

async::Awaitable<> start_registration(session::EngineCore core, RegistrationMode mode,
                                      std::shared_ptr<account::IdentityCell> identity) {
  const RegistrationKind kind = kind_of(mode);
  if (is_registered(*co_await core.shared->lock(), kind)) co_return;
  std::optional<UnattendedDisplay> display;
  if (kind == RegistrationKind::attended) display = co_await choose_unattended_display(core.seat);

  const auto shared = co_await core.shared->lock();
  if (is_registered(*shared, kind)) co_return;
  account::current_device_identity(*identity);
  const backend::ServiceConfig config = backend::built_in_service_config();
  std::vector<net::Url> endpoints = connection_service_endpoints(config);
  require(shared->generation < std::numeric_limits<std::uint64_t>::max(), "Connection generation exhausted");
  ++shared->generation;
  std::optional<account::AccountAuthorization> authorization;
  if (kind == RegistrationKind::attended) {
    authorization = co_await account::current_account_authorization(core.account);
    // Only now, since the person may turn it off while the displays are listed.
    if (co_await async::blocking(session::unattended_access_turned_off)) display.reset();
  }

  auto [commands, receiver] = async::make_queue<session::RegistrationCommand>(session::registration_queue_capacity);
  shared->stopping = {};
  shared->commands = commands;
  shared->registered_as = kind;
  if (const auto* host = std::get_if<mode::SupportHost>(&mode)) shared->support_enrollment = host->enrollment;
  shared->status = first_status(mode, std::move(display));
  Registration registration{.core = core,
                            .generation = shared->generation,
                            .stopping = shared->stopping,
                            .mode = mode,
                            .account = mode_account_identity(mode, authorization),
                            .identity = std::move(identity),
                            .endpoints = std::move(endpoints),
                            .force_relay = config.relay_only,
                            .commands = std::move(commands)};
  shared->supervisor = async::spawn(co_await boost::asio::this_coro::executor,
                                    registration_task(std::move(registration), std::move(receiver)));
}

async::Awaitable<> connect_device(session::EngineCore core, std::shared_ptr<account::IdentityCell> identity) {
  if (waits_for_help(*co_await core.shared->lock())) co_await disconnect_device(core);
  co_await start_registration(std::move(core), mode::Attended(), std::move(identity));
}

}  // namespace zelto::registration
