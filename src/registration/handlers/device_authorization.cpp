/*
 * Keeps the device's delegated authorization with the service alive for as long as a registration
 * lasts. renew_device_authorization compares the account, asks is_due and sends an errand that
 * fetches a ticket; the step returned by that errand later runs present_ticket on the registration
 * state. Presenting a ticket sets authorization_deadline, and the Renewed handler clears it and
 * moves the expiry forward. A set deadline therefore means that one renewal awaits its
 * confirmation. check_device_authorization throws once the expiry or that deadline has passed.
 */
#include <fmt/format.h>

#include <chrono>

#include "account/device_ticket.hpp"
#include "platform/log.hpp"
#include "registration/computer/account_identity.hpp"
#include "registration/handlers.hpp"
#include "registration/sessions/peer_identity.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using Authorization = std::optional<account::AccountAuthorization>;

constexpr const char* expired = "Device authorization expired; reconnecting";

// Nothing is due while a confirmation is awaited or within 31 s of the last attempt, however near
// the expiry is. Otherwise age or expiry decides: with an expiry at 10,000 the renewal is due from
// 9,820.
bool is_due(const RegistrationState& state, const Authorization& authorization, const session::Moment& now) {
  if (state.authorization_deadline || now.instant - state.renewal_attempted_at < 31s) return false;
  if (now.instant - state.authorization_renewed_at >= 600s) return true;
  if (now.unix_time + 180 >= state.authorization_expires_at) return true;
  // A new access token makes a renewal due early, but only if there was one before and there is
  // one now.
  return authorization && state.authorization && authorization->access_token != state.authorization->access_token;
}

async::Awaitable<> present_ticket(RegistrationState& state, wire::DeviceTicket ticket, Authorization authorization) {
  // Version and staff are overwritten with the present values, so a difference in just these two
  // does not count as another identity.
  wire::DeviceTicket same_kind = ticket;
  same_kind.version = state.device.ticket.version;
  same_kind.staff = state.device.ticket.staff;
  if (!identity_matches_expected(same_kind, state.device.ticket)) {
    throw final_session_error("Device identity changed during renewal");
  }
  state.check_permit();
  // Stored before the early return below, so that is_due no longer sees a token difference when
  // the ticket is not sent.
  state.authorization = std::move(authorization);
  const BootInstant now = state.now().instant;
  const bool is_longer = ticket.expires_at > state.authorization_expires_at;
  // A ticket that lasts no longer than the present one is dropped until 600 s have passed since
  // the last renewal. After 100 s with an equal expiry nothing is sent and no deadline starts.
  if (!is_longer && now - state.authorization_renewed_at < 600s) co_return;

  auto token = wire::encode_delegated_authorization(ticket);
  if (!token) throw final_session_error("Cannot encode delegated device renewal");
  co_await state.send(wire::client::Renew{std::move(*token)});
  // The Renewed handler compares its message with this ticket's expiry, so the new ticket has to
  // be in place for the confirmation to count.
  state.device.ticket = std::move(ticket);
  state.authorization_deadline = state.now().instant + 20s;
}

/// A ticket that cannot be had now is asked for again while the present one lasts.
async::Awaitable<Errands::Step> fetch_ticket(std::shared_ptr<account::IdentityCell> identity,
                                             account::DeviceBinding binding, Authorization authorization) {
  std::optional<wire::DeviceTicket> ticket;
  try {
    ticket = co_await request_device_ticket(std::move(identity), std::move(binding), authorization);
  } catch (const EngineError& failure) {
    // The failure ends here: the ticket stays empty, the step below does nothing, and is_due
    // permits another attempt after 31 s.
    platform::append_log_line("signaling", fmt::format("no new device ticket: {}", failure.what()));
  }
  co_return [ticket = std::move(ticket),
             authorization = std::move(authorization)](RegistrationState& state) mutable -> async::Awaitable<> {
    if (ticket) co_await present_ticket(state, *std::move(ticket), std::move(authorization));
  };
}

}  // namespace

void check_device_authorization(RegistrationState& state) {
  const session::Moment now = state.now();
  const bool is_unconfirmed = state.authorization_deadline && now.instant >= *state.authorization_deadline;
  if (now.unix_time >= state.authorization_expires_at || is_unconfirmed) throw session_error_from_message(expired);
}

async::Awaitable<> renew_device_authorization(RegistrationState& state) {
  const Registration& registration = state.registration;
  Authorization authorization;
  try {
    authorization = co_await current_mode_authorization(registration);
  } catch (const EngineError&) {
    throw session_error_from_message("Sign-in is renewing; reconnecting registration");
  }
  // Compared before is_due, so that a changed account ends the registration even when no renewal
  // is due.
  if (!is_same_account(mode_account_identity(registration.mode, authorization), state.device.enrollment.identity)) {
    throw session_error_from_message("Account authorization changed; reconnecting registration");
  }
  const session::Moment now = state.now();
  if (!is_due(state, authorization, now)) co_return;
  // Noted before the errand starts, so that further calls do not start a second fetch while the
  // first is under way.
  state.renewal_attempted_at = now.instant;
  state.errands.send(
      fetch_ticket(registration.identity, device_binding(state.device.enrollment), std::move(authorization)));
}

// Counts only while a deadline is set and only for the expiry of the ticket that was presented;
// anything else leaves the state as it is.
async::Awaitable<> handle(RegistrationState& state, server::Renewed message) {
  // The service may say it twice.
  if (!state.authorization_deadline || message.expires_at != state.device.ticket.expires_at) co_return;
  state.authorization_deadline.reset();
  state.authorization_expires_at = message.expires_at;
  state.authorization_renewed_at = state.now().instant;
  state.line.extend_permit(message.expires_at, state.authorization_renewed_at);
  co_return;
}

}  // namespace zelto::registration
