/*
 * Keeps one registration going on a connection that is already open: login, features, sessions
 * from before, readiness, then an endless loop that an exception ends. Each round of the loop does
 * the timed work once and then takes commands, server messages and errands one at a time until a
 * 250 ms tick is due. All steps share one RegistrationState and are awaited in turn, so a slow
 * handler delays whatever comes after it. A message is first offered to the colleague handling and
 * then goes to the `handle` overload for its type.
 */
#include "registration/run_registration.hpp"

#include <fmt/format.h>

#include <chrono>

#include "base/product.hpp"
#include "platform/log.hpp"
#include "registration/computer/device_login.hpp"
#include "registration/handlers.hpp"
#include "registration/sessions/failed_renewal.hpp"
#include "wire/device_proof.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

async::Awaitable<> log_in(RegistrationState& state) {
  // The key is looked up when the challenge comes, not before. The lambda refers to `state`, which
  // has to outlive the login.
  const auto sign = [&](const wire::DeviceLoginChallenge& challenge) {
    const auto key = account::current_device_identity(*state.registration.identity);
    return wire::sign_enrolled_device_login_preimage(challenge, key);
  };
  co_await log_in_device(state.connection, state.device.ticket, sign);
  platform::append_log_line("signaling", fmt::format("registered device_id={}", state.device.enrollment.connection_id));
  state.ready_at = state.authorization_renewed_at = state.renewal_attempted_at = state.now().instant;
  // This one is on the boot clock because check_service subtracts it from a BootClock reading. The
  // first ping is thus due a little over 20 s after login.
  state.pinged_at = BootClock::now();
  state.line.sent_away.note_new_line(*state.ready_at);
  state.authorization_expires_at = state.device.ticket.expires_at;
}

async::Awaitable<> introduce(RegistrationState& state) {
  std::vector<std::string> features = {"join"};
  if (state.device.ticket.version != wire::startup_host_ticket) features.emplace_back("switch");
  for (const char* feature : {"ending", "policy", "resume", "signed", "earlyice", "prewarm", "renewagain"}) {
    features.emplace_back(feature);
  }
  co_await state.send(wire::client::Capabilities{std::move(features)});
  co_await state.send(wire::client::AppVersion{std::string(product::version),
                                               fmt::format("{}-{}", product::platform, product::architecture)});
}

async::Awaitable<> resume_session(RegistrationState& state, LinkId session) {
  co_await state.send(wire::client::Resume{session});
  // Noted after the send, so a send that throws leaves no record of a resume that did not go out.
  state.resumed_sessions.push_back({session, state.now().instant});
}

async::Awaitable<> resume_sessions(RegistrationState& state) {
  for (const auto& ended : state.line.ended_sessions) {  // only to close them
    co_await state.send(wire::client::Resume{ended.session});
    state.ended_while_held.push_back({ended.session, state.now().instant});
  }
  if (state.line.main_session) co_await resume_session(state, state.line.main_session->session_id());
  for (const PeerSessionRecord& record : state.line.further_sessions) {
    co_await resume_session(state, record.session_id());
  }
}

async::Awaitable<> handle_command(RegistrationState& state, session::RegistrationCommand command) {
  // True means that the command has been dealt with and must not reach its own handler as well.
  if (co_await handle_held_command(state, command)) co_return;
  co_await std::visit([&](auto& any) { return handle(state, std::move(any)); }, command);
}

/// What is wrong with a message about a session concerns this session alone, unless a `SessionError` says otherwise.
template <class Message>
async::Awaitable<> handle_alone(RegistrationState& state, Message message) {
  if constexpr (requires { message.session; }) {
    // Copied first, because the same call below moves the message away. This function is no
    // coroutine: its `message` is gone once it returns, so `handle` has to own what it is given.
    const LinkId session = message.session;
    return give_up_at_failure(state, session, handle(state, std::move(message)));
  } else {
    return handle(state, std::move(message));
  }
}

async::Awaitable<> handle_message(RegistrationState& state, wire::ServerMessage message) {
  if (co_await handle_colleague_message(state, message)) co_return;
  co_await std::visit([&](auto& any) { return handle_alone(state, std::move(any)); }, message);
}

async::Awaitable<> handle_message(RegistrationState& state, ServiceConnection::value_type message) {
  // An error in place of a message ends the whole registration, since run_registration catches
  // nothing.
  if (!message) throw std::move(message.error());
  co_await handle_message(state, std::move(*message));
}

async::Awaitable<> handle_held_messages(RegistrationState& state) {
  while (!state.held_messages.empty()) {
    // Taken out of the queue before it is handled: the handler may hold further messages, and this
    // loop goes on until those are done too.
    wire::ServerMessage message = std::move(state.held_messages.front());
    state.held_messages.pop_front();
    co_await handle_message(state, std::move(message));
  }
}

/// The loop may have been busy for long. What has come meanwhile counts before a deadline does.
async::Awaitable<> catch_up(RegistrationState& state) {
  // The limit keeps a busy line from putting off the deadlines for good. What is left after 100
  // messages waits for the main loop.
  for (int count = 0; count < 100; ++count) {
    auto message = state.connection.try_take();
    if (!message) co_return;
    co_await handle_message(state, std::move(*message));
    co_await handle_held_messages(state);
  }
}

async::Awaitable<> check_service(RegistrationState& state) {
  const BootInstant now = BootClock::now();
  if (now - state.connection.last_heard() > 50s) {
    platform::append_log_line("signaling", "heartbeat expired after 50s — reconnecting");
    throw session_error_from_message("Connection-service heartbeat expired");
  }
  // The answer to a ping comes after everything that was said before it has arrived.
  if (state.sent_result && state.pinged_at > state.sent_result->sent_at &&
      state.connection.last_answered() > state.pinged_at) {
    // A result sent at 10 s, a ping at 12 s and an answer at 12.1 s prove arrival. A ping at 9 s
    // would prove nothing. This has to come before the next ping, which moves pinged_at past the
    // answer.
    state.sent_result->result.mark_arrived();
    state.sent_result.reset();
  }
  if (now - state.pinged_at <= 20s) co_return;
  co_await state.connection.ping();
  state.pinged_at = now;
}

/// What time alone brings about, four times a second.
async::Awaitable<> pass_time(RegistrationState& state) {
  co_await catch_up(state);
  state.check_permit();
  require(state.now().unix_time != 0, "System clock is unavailable");
  forget_old_leases(state);
  co_await request_queued_leases(state);
  check_device_authorization(state);
  co_await check_service(state);
  co_await send_later_queries(state);
  co_await ask_again_for_visits(state);
  co_await repeat_requests(state);
  co_await end_unconfirmed_sessions(state);
  co_await close_ended_sessions(state);
  co_await watch_main_session(state);
  co_await watch_further_sessions(state);
  co_await watch_colleagues(state);
  co_await forget_old_invitations(state);
  co_await renew_device_authorization(state);
}

}  // namespace

async::Awaitable<> run_registration(RegistrationState& state) {
  co_await log_in(state);
  co_await introduce(state);
  co_await resume_sessions(state);  // before anything that may be refused: nobody says what a refusal is for
  co_await announce_ready(state);
  while (true) {
    co_await pass_time(state);
    // Set once per round, outside the inner loop, so that steady traffic cannot push the tick
    // back.
    const async::At next_tick = async::after(250ms);
    while (true) {
      auto ready = co_await async::race_fairly(next_tick, state.commands, state.connection, state.errands);
      if (ready.index() == 0) break;
      if (auto* command = std::get_if<1>(&ready)) {
        if (*command) co_await handle_command(state, std::move(**command));
      } else if (auto* message = std::get_if<2>(&ready)) {
        co_await handle_message(state, std::move(*message));
      } else {
        co_await std::get<3>(ready)(state);
      }
      // After commands and errands too, not just after messages, so that nothing held waits for
      // the next message to come.
      co_await handle_held_messages(state);
    }
  }
}

// Challenges belong to the login, which is over when messages get here. The co_return after the
// throw makes this a coroutine, so the error comes out of the co_await and not out of the call.
async::Awaitable<> handle(RegistrationState&, server::DeviceChallenge) {
  throw EngineError("Unexpected connection-service state transition");
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Ready) {
  throw EngineError("Unexpected connection-service state transition");
  co_return;
}

}  // namespace zelto::registration
