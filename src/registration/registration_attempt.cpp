#include "registration/registration_attempt.hpp"

#include "async/task.hpp"
#include "platform/log.hpp"
#include "registration/computer/authorization_watchdog.hpp"
#include "registration/computer/device_enrollment.hpp"
#include "registration/run_registration.hpp"

namespace zelto::registration {
namespace {

/// Does the work, which ends with a failure, and tells with which. Not even a fault of the engine may take the computer
/// offline for good.
template <class Work>
async::Awaitable<SessionError> failure_of(Work work) {
  std::string fault = "nothing more to do";
  try {
    co_await work();
  } catch (const SessionError& failure) {
    co_return failure;
  } catch (const EngineError& failure) {
    co_return final_session_error(failure.what());
  } catch (const std::exception& unexpected) {
    fault = unexpected.what();
  }
  co_await async::check_aborted();
  platform::append_log_line("diagnostics", "registration fault: " + fault);
  co_return session_error_from_message("The device registration ended unexpectedly");
}

async::Awaitable<> take_leave(ServiceConnection connection, std::vector<LinkId> unwanted,
                              async::Unfinished::Work unfinished) {
  try {
    for (const LinkId& session : unwanted) co_await send_service_message(connection, wire::client::Close{session});
  } catch (const SessionError&) {
    co_return;  // nobody hears it
  }
  unfinished.reset();
  co_await std::move(connection).say_goodbye().join();
}

/// Whoever quits right after sending somebody away means that, too.
void hear_last_words(RegistrationState& state) {
  while (const auto command = state.commands.try_take().value_or(std::nullopt)) {
    const auto* const end = std::get_if<session::command::RemoveColleague>(&*command);
    PeerSessionRecord* const ended = end != nullptr ? state.line.find_session_by_connection(end->session) : nullptr;
    if (ended != nullptr) ended->stop_requested = true;
  }
}

/// Takes leave of the service, however the attempt ends.
class Goodbye {
public:
  Goodbye(std::optional<RegistrationState>& state, async::Executor executor)
      : state_(state), executor_(std::move(executor)) {}
  ~Goodbye() {
    if (!state_) return;
    std::vector<LinkId> unwanted;
    if (state_->registration.stopping.is_raised()) {
      hear_last_words(*state_);
      // The service would wait for this computer to come back, and so would those whom it asked, or who ask it.
      for (const PeerSessionRecord& record : state_->line.further_sessions) unwanted.push_back(record.session_id());
      const auto& main = state_->line.main_session;
      const bool has_ended = !main || main->stop_requested;  // a moment ago, and the colleagues go, too
      if (main && (has_ended || main->consent == Consent::asking)) unwanted.push_back(main->session_id());
      for (const PeerSessionRecord& colleague : state_->colleague_sessions) {
        if (has_ended || colleague.consent == Consent::asking) unwanted.push_back(colleague.session_id());
      }
    }
    async::spawn(executor_, take_leave(std::move(state_->connection), std::move(unwanted),
                                       state_->registration.core.unfinished.begin()))
        .detach("goodbye to the connection service");
  }
  Goodbye(const Goodbye&) = delete;
  Goodbye& operator=(const Goodbye&) = delete;

private:
  std::optional<RegistrationState>& state_;
  const async::Executor executor_;
};

}  // namespace

async::Awaitable<SessionError> run_registration_attempt(const Registration& registration, net::Url endpoint,
                                                        std::optional<account::AccountAuthorization> authorization,
                                                        SessionLine& line,
                                                        async::QueueReceiver<session::RegistrationCommand>& commands) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  std::optional<RegistrationState> state;
  const Goodbye goodbye(state, executor);
  SessionError failure = co_await failure_of([&]() -> async::Awaitable<> {
    // Both take their time, so neither waits for the other.
    auto connecting = async::spawn(executor, connect_service_with_timeout(endpoint));
    VerifiedDevice device = co_await verify_device_enrollment(registration, authorization);
    ServiceConnection connection = (co_await connecting.join()).value();
    line.extend_permit(device.ticket.expires_at, session::moment_of(registration.core.account->clock).instant);
    state.emplace(RegistrationState{registration, line, std::move(connection), std::move(device),
                                    std::move(authorization), commands, Errands(executor)});
    const auto watchdog = async::spawn(executor, watch_connection_authorization(registration, line.permit));
    co_await run_registration(*state);
  });
  if (state && state->ready_at) {
    failure.connected_for = state->now().instant - *state->ready_at;
    for (const PeerSessionRecord& colleague : state->colleague_sessions) {
      line.sent_away.note_lost(colleague.peer_connection_id, state->now().instant);
    }
  }
  co_return failure;
}

}  // namespace zelto::registration
