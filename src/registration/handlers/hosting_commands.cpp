/*
 * Carries out the commands that concern hosting, mostly by sending one message each to the
 * service. Presence queries that arrive while the service is busy wait in later_queries until
 * send_later_queries passes them through the same handler again. wants_visits holds the latest
 * wish for unattended access, which ask_again_for_visits repeats after a busy spell. Preparing a
 * transport has to pass may_prepare_transport first.
 */
#include "registration/handlers.hpp"
#include "session/prewarm.hpp"

namespace zelto::registration {
namespace {

constexpr std::size_t most_presence_queries = 16;

// Needs an idle line without pending requests, a service that has announced prewarming and leave
// from the transports. An unasked attempt is refused as well once the application decides for
// itself.
bool may_prepare_transport(RegistrationState& state, bool is_asked) {
  const bool is_free = !state.line.main_session && state.pending_requests.size() == 0 &&
                       state.line.further_sessions.size() < session::max_sessions;
  return (is_asked || !state.transports.application_decides()) && state.service_prewarm && session::prewarm_enabled() &&
         is_free && state.transports.may_ask(state.now().instant);
}

}  // namespace

// The exchange stores the wish in each case. Only a repeated true goes unsent; false is sent even
// when it was false before.
async::Awaitable<> handle(RegistrationState& state, command::SetUnattended command) {
  // The service was asked for it when the computer came back, and a second answer would turn it off.
  if (std::exchange(state.wants_visits, command.enabled) && command.enabled) co_return;
  co_await state.send(wire::client::ConfigureUnattended{command.enabled});
}

async::Awaitable<> handle(RegistrationState& state, command::CheckPairing command) {
  if (command.confirm) co_return co_await state.send(wire::client::ConfirmPairing{*command.confirm});
  co_await state.send(wire::client::CheckPairing{});
}

// Both queues hold 16 entries at most, and a seventeenth pushes out the oldest.
async::Awaitable<> handle(RegistrationState& state, command::QueryPresence command) {
  if (state.now().instant < state.busy_until) {
    if (state.later_queries.size() >= most_presence_queries) state.later_queries.pop_front();
    state.later_queries.push_back(std::move(command));
    co_return;
  }
  if (state.presence_queries.size() >= most_presence_queries) state.presence_queries.pop_front();
  // Copied before the list is moved into the message: the Presence handler takes the front entry
  // to learn what an answer was about, so the order here has to be the order of sending.
  state.presence_queries.push_back(command.connections);
  co_await state.send(wire::client::Presence{std::move(command.connections)});
}

async::Awaitable<> send_later_queries(RegistrationState& state) {
  if (state.now().instant < state.busy_until) co_return;
  // The list is emptied before the loop, so a query that is put off again because the service
  // became busy meanwhile lands in the new list and not in the one being walked.
  for (auto& query : std::exchange(state.later_queries, {})) co_await handle(state, std::move(query));
}

/// A busy service may have refused to let people in while nobody sits here. The answer to a ping comes after everything
/// that was said before it has arrived.
async::Awaitable<> ask_again_for_visits(RegistrationState& state) {
  // With a busy spell until 100, a ping at 95 proves nothing, while one at 105 answered at 106
  // does.
  const bool has_answered = state.pinged_at > state.busy_until && state.connection.last_answered() > state.pinged_at;
  if (state.busy_until == BootInstant() || !has_answered) co_return;
  // Reset before the first wait, so that one busy spell leads to one repetition.
  state.busy_until = {};
  bool is_open = false;
  co_await state.update(
      [&](session::EngineSharedState& shared) { is_open = shared.status.unattended_pending.has_value(); });
  // Sent only while the status still waits for an answer; a settled one needs no second request.
  if (is_open) co_await state.send(wire::client::ConfigureUnattended{state.wants_visits});
}

async::Awaitable<> handle(RegistrationState& state, command::PrewarmTransport command) {
  if (command.asked) state.transports.let_application_decide();
  if (!may_prepare_transport(state, command.asked)) co_return;
  // Marked before sending, so that may_ask already knows of this request while the send is
  // waiting.
  state.transports.mark_asked(state.now().instant);
  co_await state.send(wire::client::Ice{Uuid{}});
}

async::Awaitable<> handle(RegistrationState& state, command::StopPrewarm) {
  state.transports.let_application_decide();
  state.transports.drop();
  co_return;
}

async::Awaitable<> handle(RegistrationState& state, command::AgentReport command) {
  // The result is only lent to the message by pointer; command keeps owning it until it is moved
  // into sent_result below.
  co_await state.send(wire::client::Agent{std::move(command.inventory), command.result.get()});
  if (!command.result.get()) co_return;
  if (state.sent_result) state.sent_result->result.mark_arrived();  // there is a newer one
  state.sent_result.emplace(std::move(command.result), BootClock::now());
}

async::Awaitable<> handle(RegistrationState& state, command::ChangeSupportCode command) {
  if (command.required) co_return co_await state.send(wire::client::GenerateSupportCode{});
  co_await state.send(wire::client::ClearSupportCode{});
}

}  // namespace zelto::registration
