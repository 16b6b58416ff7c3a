#include "registration/failed_renewal.hpp"

#include <fmt/format.h>

#include "registration/diagnostic_line.hpp"
#include "registration/link_handover.hpp"

namespace zelto::registration {

async::Awaitable<bool> give_up_renewal(RegistrationState& state, Uuid session_id, std::string reason) {
  const bool renew_again = state.service_renew_again;
  const BootInstant now = state.now().instant;
  if (!adopt_renewed_peer_transport(state.line, session_id, renew_again, now)) co_return false;
  state.recent_session_ids.remember(session_id, now);
  print_diagnostic_line(
      fmt::format("QA renewal attempt failed: {}; the transport before carries on ({})", reason,
                  renew_again ? "renewed again later" : "older connection service: not renewed again"));
  if (renew_again) {
    co_await state.send(wire::client::RenewalFailed{session_id});
  } else {
    co_await state.send(wire::client::Close{session_id});
  }
  co_return true;
}

}  // namespace zelto::registration
