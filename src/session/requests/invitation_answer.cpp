/*
 * Applies the answer to the request waiting at this computer and passes it to the registration. An
 * acceptance is checked and queued before the phase changes. A rejection closes the link first, so
 * it holds even when the command cannot be queued.
 */
#include "session/requests/invitation_answer.hpp"

#include "base/error.hpp"
#include "media/display_selection.hpp"
#include "session/requests/post_command.hpp"

namespace zelto::session {
namespace {

/// Whether nobody needs to be asked: what is shown is exactly what was chosen for that.
bool keeps_to_unattended_choice(const EngineStatus& status, const Decision& decision) {
  if (!status.unattended_enabled && !status.code_required) return false;
  // Without a stored choice, whatever is shown fits. With one, both parts must match: a choice of
  // a display without control does not cover a decision that grants control.
  const auto& choice = status.unattended_display;
  return !choice || (choice->display == decision.source && choice->control == decision.control);
}

void check_acceptance(const EngineStatus& status, const Decision& decision) {
  require(!status.unattended_session || keeps_to_unattended_choice(status, decision),
          "Unattended sharing permission changed");
  require(decision.confirm && media::is_valid_display_id(decision.source),
          "Select and confirm the source to share before Accept");
}

}  // namespace

async::Awaitable<> decide_invitation(const EngineCore& core, Decision decision) {
  const auto shared = co_await core.shared->lock();
  EngineStatus& status = shared->status;
  require(status.phase == Phase::incoming && status.session == decision.session,
          "This invitation is no longer pending");
  // Kept apart because `decision` is moved into the command, and the phase and message after it
  // still depend on the answer.
  const bool accept = decision.accept;
  if (accept) {
    check_acceptance(status, decision);
  } else {
    shared->link.close();
    status.phase = Phase::closing;
    status.message = "Rejected locally; notifying the connection service";
  }
  post_registration_command(*shared, command::Decide{std::move(decision)}, "The device is disconnected",
                            accept ? service_is_busy : "Invitation rejected locally; the connection service is busy");
  status.phase = accept ? Phase::deciding : Phase::closing;
  status.message = accept ? "Sending acceptance for this invitation" : "Rejecting invitation";
}

}  // namespace zelto::session
