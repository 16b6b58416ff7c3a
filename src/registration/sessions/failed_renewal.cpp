#include "registration/sessions/failed_renewal.hpp"

#include <fmt/format.h>

#include "registration/diagnostic_line.hpp"
#include "registration/sessions/link_handover.hpp"
#include "registration/sessions/session_end.hpp"

namespace zelto::registration {

async::Awaitable<> refuse_renewal(RegistrationState& state, LinkId session_id) {
  if (!state.service_renew_again) co_return co_await close_unwanted(state, session_id);
  state.recent_session_ids.remember(session_id, state.now().instant);
  co_await state.send(wire::client::RenewalFailed{session_id});
}

async::Awaitable<bool> give_up_renewal(RegistrationState& state, LinkId session_id, std::string reason) {
  const bool renew_again = state.service_renew_again;
  const BootInstant now = state.now().instant;
  if (!adopt_renewed_peer_transport(state.line, session_id, renew_again, now)) co_return false;
  print_diagnostic_line(
      fmt::format("QA renewal attempt failed: {}; the transport before carries on ({})", reason,
                  renew_again ? "renewed again later" : "older connection service: not renewed again"));
  co_await refuse_renewal(state, session_id);
  co_return true;
}

async::Awaitable<> give_up_connection(RegistrationState& state, LinkId session_id, std::string reason) {
  if (!co_await give_up_renewal(state, session_id, reason)) co_await end_session(state, session_id, std::move(reason));
}

async::Awaitable<> give_up_at_failure(RegistrationState& state, LinkId session_id, async::Awaitable<> step) {
  std::string failure;
  try {
    co_return co_await std::move(step);
  } catch (const SessionError&) {
    throw;  // the line to the service is at fault
  } catch (const EngineError& error) {
    failure = error.what();
  }
  co_await give_up_connection(state, session_id, std::move(failure));
}

}  // namespace zelto::registration
