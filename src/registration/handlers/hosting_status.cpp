/*
 * Brings the shared status in line with what the service says about hosting, and asks the service
 * for the kind of hosting that the mode needs. announce_ready makes that request; the
 * UnattendedStatus and SupportHostStatus handlers receive the answers and fail the registration
 * when a mode cannot do without the refused access. Status changes go through state.update, while
 * facts for other handlers, such as wants_visits and service_prewarm, are kept in the registration
 * state. Presence answers are matched to their queries by order alone.
 */
#include <algorithm>
#include <chrono>

#include "async/blocking.hpp"
#include "base/overloaded.hpp"
#include "registration/handlers.hpp"
#include "session/maintenance_agent.hpp"
#include "session/requests/unattended_off.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::EngineStatus;
using session::Phase;
using session::UnattendedChange;

// A support code with this lifetime gets no expiry in the status.
constexpr std::uint16_t without_end = 65'535;
constexpr const char* ready_for_person = "Ready for an attended connection";
constexpr const char* verifying = "Verifying unattended startup sharing";
constexpr std::size_t most_online = 256;

bool is_support_host(const RegistrationState& state) {
  return std::holds_alternative<mode::SupportHost>(state.registration.mode);
}

/// Brings what the status says about access without a person in line with what will be asked of the service.
void begin_unattended_access(EngineStatus& status, const RegistrationMode& mode) {
  // The mode has the last word on the display: a startup host brings its own and a support host
  // has none, whatever the status said before. In other modes the present choice stays.
  if (const auto* host = std::get_if<mode::StartupHost>(&mode)) status.unattended_display = host->display;
  if (std::holds_alternative<mode::SupportHost>(mode)) status.unattended_display.reset();
  if (status.unattended_display) {
    status.unattended_pending = UnattendedChange::enabling;
  } else {
    status.unattended_pending.reset();
    // Cleared at once, as nothing will be asked of the service. While enabling is pending the
    // earlier value stays until the answer comes.
    status.unattended_enabled = false;
  }
}

const char* message_when_ready(const EngineStatus& status, const RegistrationMode& mode) {
  if (std::holds_alternative<mode::SupportHost>(mode)) return "Share this ID with the person helping you";
  return status.unattended_display ? verifying : ready_for_person;
}

// Replaces what is known about the connections asked for and leaves the others. With 1, 2 and 5
// online, a query for 2 and 5 and the answer 5, the list becomes 1 and 5. Removing the answered
// ones first keeps them from appearing twice.
void show_online(std::vector<std::uint32_t>& online, const std::vector<std::uint32_t>& asked,
                 const std::vector<std::uint32_t>& answer) {
  std::erase_if(online, [&](std::uint32_t connection) {
    return std::ranges::find(asked, connection) != asked.end() || std::ranges::find(answer, connection) != answer.end();
  });
  online.insert(online.end(), answer.begin(), answer.end());
  std::ranges::sort(online);
  // A list that has grown too long is emptied and not cut, so no arbitrary part of it is shown as
  // the whole.
  if (online.size() > most_online) online.clear();
}

}  // namespace

// Settles the status first and then sends at most one request. A support host asks for its own
// kind of hosting, others ask for unattended access only if a display is set for it.
async::Awaitable<> announce_ready(RegistrationState& state) {
  const RegistrationMode& mode = state.registration.mode;
  const bool hosts_session = state.line.main_session.has_value();
  bool is_unattended = false;
  co_await state.update([&](EngineSharedState& shared) {
    EngineStatus& status = shared.status;
    begin_unattended_access(status, mode);
    is_unattended = status.unattended_display.has_value();
    status.host = state.device.enrollment.connection_id;
    // During a running session the phase and message belong to that session, so only the access
    // fields and the host number are brought up to date.
    if (hosts_session) return;
    status.phase = Phase::ready;
    status.message = message_when_ready(status, mode);
  });
  if (is_support_host(state)) {
    co_await state.send(wire::client::ConfigureSupportHost{true});
  } else if (is_unattended) {
    // Noted here so that a later SetUnattended with true finds the wish already made and does not
    // send it a second time.
    state.wants_visits = true;
    co_await state.send(wire::client::ConfigureUnattended{true});
  }
}

async::Awaitable<> handle(RegistrationState& state, server::SupportCode message) {
  // Held until the handler ends, so that nobody else who takes this gate changes the marker
  // between reading it and updating the status.
  const auto gate = co_await session::marker_gate().lock();
  const bool was_wanted = co_await async::blocking([has_ended = !message.required] {
    // A password that the service no longer requires is ended before the question whether one is
    // wanted, so the answer already reflects its end.
    if (has_ended) session::end_one_time_password();
    return session::one_time_password_wanted();
  });
  bool is_wanted = true;
  co_await state.update([&](EngineSharedState& shared) {
    EngineStatus& status = shared.status;
    // The service cannot open this computer to people whom nobody here wanted to let in.
    is_wanted = status.code_required || was_wanted;
    // Both sides have to agree. If the service requires a code that nobody here wanted, this stays
    // false and the code that came with it is dropped.
    status.code_required = message.required && is_wanted;
    if (!status.code_required) message.code.reset();
    status.support_code_expiry.reset();
    // A lifetime of 600 gives an expiry 600 s from now. Without a code, or with one without end,
    // the expiry that was just reset stays empty.
    if (message.code && message.lifetime_seconds != without_end) {
      status.support_code_expiry = BootClock::now() + std::chrono::seconds(message.lifetime_seconds);
    }
    status.support_code = std::move(message.code);
  });
  // The person's word may have gone with the line. It is repeated only once, since the service may insist.
  if (message.required && !is_wanted && !std::exchange(state.has_withdrawn_code, true)) {
    // has_withdrawn_code is set only when the first two conditions hold, so ordinary messages do
    // not use up the one repetition.
    co_await state.send(wire::client::ClearSupportCode{});
  }
}

// A failure outweighs a confirmation, and that outweighs the lack of a request. A request that is
// still pending shows no text, since the status carries the request itself.
async::Awaitable<> handle(RegistrationState& state, server::PairingStatus message) {
  co_await state.update([&](EngineSharedState& shared) {
    std::optional<std::string>& text = shared.status.pairing_message;
    text.reset();
    if (message.failed) {
      text = "Device pairing is unavailable. Ask the company owner to resend the request.";
    } else if (message.confirmed) {
      text = "This computer is paired. Its connection ID stays the same.";
    } else if (!message.pending) {
      text = "No current pairing request.";
    }
    shared.status.pairing = std::move(message.pending);
  });
}

async::Awaitable<> handle(RegistrationState& state, server::UnattendedStatus message) {
  const bool is_startup_host = state.device.ticket.version == wire::startup_host_ticket;
  co_await state.update([&](EngineSharedState& shared) {
    EngineStatus& status = shared.status;
    settle_unattended_status(status, message.enabled);
    // The wish follows what is left in the status after settling, so that ask_again_for_visits
    // repeats the settled choice and not an outdated one.
    state.wants_visits = status.unattended_display.has_value();
    // Replaced only if it is still the verifying text, which leaves the message of a session that
    // has begun meanwhile alone.
    if (!is_startup_host && status.message == verifying) status.message = ready_for_person;
    if (is_startup_host && message.enabled) status.message = "Ready for policy-approved unattended access";
  });
  // Checked after the update, so that the status shows the refusal even though the registration
  // fails. Only a startup host depends on this access; elsewhere a refusal is an ordinary answer.
  require(!is_startup_host || message.enabled, "The broker refused unattended startup sharing");
}

async::Awaitable<> handle(RegistrationState& state, server::SupportHostStatus message) {
  require(message.enabled || !is_support_host(state), "The broker refused Rapid Assist hosting");
  co_return;
}

// The message does not say which connections were asked about, so the oldest query is taken to be
// the one answered. Without a query, the connections named are only added.
async::Awaitable<> handle(RegistrationState& state, server::Presence message) {
  std::vector<std::uint32_t> asked;
  if (!state.presence_queries.empty()) {
    asked = std::move(state.presence_queries.front());
    state.presence_queries.pop_front();
  }
  // Somebody who looks who is online may soon want a session. It matters little if that finds no room.
  if (!message.online.empty()) state.registration.commands.try_send(command::PrewarmTransport{});
  co_await state.update([&](EngineSharedState& shared) { show_online(shared.status.online, asked, message.online); });
}

async::Awaitable<> handle(RegistrationState& state, server::Agent message) {
  const auto agent = state.registration.core.agent;
  if (!message.command || !agent) co_return;
  // Gathered before the errand starts, so that the errand needs nothing from the registration
  // state. The lock on the shared status lasts only for this statement.
  const session::CommandedComputer computer{
      .device = state.device.enrollment.device,
      .connection_id = state.device.enrollment.connection_id,
      .unattended_access = (co_await state.registration.core.shared->lock())->status.unattended_enabled};
  // It may wait for other applications of this person.
  state.errands.send([](auto agent, auto computer, auto command) -> async::Awaitable<Errands::Step> {
    // The values arrive as parameters and not as captures: the outer lambda is a temporary that is
    // gone after the statement, while parameters live on in the coroutine itself.
    co_await async::blocking([agent, computer, command = std::move(command)]() mutable {
      agent->accept_agent_command(std::move(command), computer);
    });
    // An errand has to return a step for the registration to run; here nothing is left to do.
    co_return [](RegistrationState&) -> async::Awaitable<> { co_return; };
  }(agent, computer, *std::move(message.command)));
}

async::Awaitable<> handle(RegistrationState& state, server::DevicePolicy message) {
  co_await state.update(
      [&](EngineSharedState& shared) { shared.status.unattended_allowed = message.unattended_allowed; });
}

// Until this has been said, handle_request does not ask for relay details ahead of the decision.
async::Awaitable<> handle(RegistrationState& state, server::EarlyIce) {
  state.service_early_ice = true;
  co_return;
}

// may_prepare_transport refuses even an asked-for prewarm until this has been said.
async::Awaitable<> handle(RegistrationState& state, server::Prewarm) {
  state.service_prewarm = true;
  co_return;
}

async::Awaitable<> handle(RegistrationState& state, server::RenewAgain) {
  state.service_renew_again = true;
  co_return;
}

}  // namespace zelto::registration
