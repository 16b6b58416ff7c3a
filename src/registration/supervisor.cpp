/*
 * Runs one registration from its first attempt to its end. A supervisor waits for a file lock tied
 * to the device identity, then attempts the registration in a loop, and after each failure decides
 * which sessions go on and how long to pause. A SessionLine carries the remaining sessions and the
 * queue of repeated requests into the next attempt, while the backoff chooses both the delay and
 * the endpoint. The loop is left by an exception or by an abort once `stopping` is raised; either
 * way the end is written into the shared status under its lock.
 */
#include "registration/supervisor.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <memory>

#include "account/device_identity.hpp"
#include "account/failure_of.hpp"
#include "async/blocking.hpp"
#include "async/task.hpp"
#include "base/encoding.hpp"
#include "features/files/file_owner_registry.hpp"
#include "platform/file_lock.hpp"
#include "platform/log.hpp"
#include "registration/computer/account_identity.hpp"
#include "registration/computer/reconnect_backoff.hpp"
#include "registration/registration_attempt.hpp"
#include "session/maintenance_agent.hpp"
#include "session/update_gate.hpp"
#include "session/view/status_snapshot.hpp"
#include "session/view/status_update.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::EngineStatus;
using session::Phase;

constexpr const char* connection_lost = "Connection lost; sharing stopped";
constexpr const char* disconnected = "Disconnected; remote media has stopped";

void log(const std::string& event) {
  platform::append_log_line("signaling", event);
}

/// No session is the current one any more.
void clear_current_session(EngineStatus& status) {
  // Phase, message and the reconnecting flag are left alone, so each caller has to set them
  // itself.
  status.session.reset();
  status.peer.reset();
  status.requester.reset();
  status.colleagues.clear();
  status.join_request.reset();
}

/// Connects again and again, and tells the person how that goes.
class Supervisor {
public:
  Supervisor(Registration registration, async::QueueReceiver<session::RegistrationCommand> commands)
      : registration_(std::move(registration)), commands_(std::move(commands)) {}

  /// Ends with a failure, when trying again is of no use.
  async::Awaitable<> run() {
    // Held in this frame through all attempts and pauses, so the turn is not given up between two
    // tries.
    const platform::FileLock turn = co_await wait_for_turn();
    while (true) {
      const SessionError failure = co_await attempt();
      log(fmt::format("endpoint={} ended: {}", endpoint().text(), failure.what()));
      // A time above zero is the sign that this attempt did get connected.
      const bool was_connected = failure.connected_for > Duration::zero();
      was_registered_ = was_registered_ || was_connected;
      // A refusal is final only while no attempt has ever been connected; afterwards it is retried
      // like a passing fault. The flag is updated first, so a refusal that ends a connected
      // attempt already counts as one after success.
      if (failure.cause == Cause::overtaken || (failure.cause == Cause::refused && !was_registered_)) throw failure;

      keep_sessions(was_connected, failure.cause == Cause::passing);
      const Duration delay = choose_delay(failure.connected_for);
      if (!line_->is_empty()) {
        co_await show_kept_sessions();
        // With sessions waiting the pause is cut to 2 s: a delay of 8 s becomes 2 s, one of 1 s
        // stays 1 s.
        co_await take(clock().after(std::min<Duration>(delay, 2s)));
      } else {
        co_await show_lost_connection();
        // Made before the clearing up, so that time counts towards the pause: if clearing takes 2
        // s of a 5 s delay, 3 s are left to wait.
        auto end_of_pause = clock().after(delay);
        co_await clear_up(delay);
        co_await take(end_of_pause);
      }
    }
  }

private:
  const async::Clock& clock() const { return registration_.core.account->clock; }
  const net::Url& endpoint() const { return registration_.endpoints[backoff_.address()]; }

  /// Two applications that register with one identity would throw each other out of the service, again and again.
  async::Awaitable<platform::FileLock> wait_for_turn() {
    co_await authorize();  // a sign-out ends the wait
    const PublicKey identity = account::current_device_identity(*registration_.identity).public_key();
    // The lock file lies beside the identity file and bears the public key in its name, so
    // applications with different identities do not wait for each other.
    const std::filesystem::path file = account::identity_file_path(account::IdentityKind::device())
                                           .replace_filename(fmt::format("registration-{}.lock", to_hex(identity)));
    while (true) {
      // The path is captured by value, so the blocking call does not depend on this coroutine's
      // frame.
      auto turn = co_await async::blocking([=] { return platform::try_lock_file(file); });
      if (turn) co_return turn;
      co_await update([](EngineSharedState& shared) {
        shared.status.phase = Phase::connecting;
        shared.status.message = "Another application has registered this computer; waiting for it to quit";
      });
      co_await take(clock().after(500ms));
    }
  }

  async::Awaitable<std::optional<account::AccountAuthorization>> authorize() {
    return current_mode_authorization(
        registration_, account::ProtectedOperation{registration_.stopping, account::ProtectedOperation::Kind::session});
  }

  async::Awaitable<SessionError> attempt() {
    std::optional<account::AccountAuthorization> authorization;
    std::optional<SessionError> failure;
    try {
      authorization = co_await authorize();
    } catch (const EngineError& problem) {
      // The person may be signed in again soon.
      failure.emplace(problem.what(), was_registered_ ? Cause::passing : Cause::refused);
    }
    if (failure) co_return *failure;
    // Checked before every attempt, as the account may have changed during the pause. `overtaken`
    // ends the loop for good.
    if (!is_same_account(mode_account_identity(registration_.mode, authorization), registration_.account)) {
      co_return SessionError("Account authorization changed; register again", Cause::overtaken);
    }
    co_return co_await run_registration_attempt(registration_, endpoint(), std::move(authorization), *line_, commands_);
  }

  /// Begins a new line unless a session in this one can go on for the moment.
  void keep_sessions(bool was_connected, bool is_undisturbed) {
    const session::Moment now = session::moment_of(clock());
    const bool is_kept = was_connected ? is_undisturbed : now.instant - line_->kept_since < 30s;
    const bool may_go_on = is_kept && line_->permit.is_current(now);
    // A failed retry within the 30 s skips this and leaves the line as it was.
    if (was_connected || !may_go_on) line_->keep_usable_sessions(now.instant, may_go_on);
    std::erase_if(line_->ask_again_queue,
                  [&](const auto& repeated) { return repeated.has_host_left || now.instant - repeated.since >= 60s; });
    if (!line_->is_empty()) return;
    // With nothing left to go on, only these five records move to a fresh line; the rest of the
    // old one, its permit included, is destroyed on return. The exchange puts the new line in
    // place at once, so `line_` is never null.
    const auto lost = std::exchange(line_, std::make_unique<SessionLine>());
    line_->ended_sessions = std::move(lost->ended_sessions);
    line_->sent_away = std::move(lost->sent_away);
    line_->remembered_codes = std::move(lost->remembered_codes);
    line_->ask_again_queue = std::move(lost->ask_again_queue);
    line_->ask_again_since = std::move(lost->ask_again_since);
  }

  Duration choose_delay(Duration registered_for) {
    // Must come before `endpoint()` is read again, because the backoff's address selects the
    // endpoint of the next attempt.
    const Duration delay = backoff_.next_reconnect_delay(registered_for);
    const std::size_t count = registration_.endpoints.size();
    if (count > 1) {
      log(fmt::format("failing over to endpoint {}/{}: {}", backoff_.address() + 1, count, endpoint().text()));
    }
    return delay;
  }

  async::Awaitable<> show_kept_sessions() {
    const std::vector<Uuid> kept = line_->session_ids();
    const bool is_hosting = line_->main_session.has_value();
    // The change refers to locals of this frame, so it has to be awaited here and must not be left
    // running.
    co_await update([&](EngineSharedState& shared) {
      close_sessions_except(shared.sessions, kept, connection_lost);
      EngineStatus& status = shared.status;
      status.reconnecting = true;
      const bool is_ending = is_hosting && status.phase == Phase::closing;  // the person here has ended it meanwhile
      if (!is_ending) status.message = "Reconnecting… the session stays open";
      status.colleagues.clear();
      status.join_request.reset();
      // A host keeps its phase and current session on display. Without a main session those fields
      // are cleared and the phase falls back to ready.
      if (is_hosting) return;
      clear_current_session(status);
      status.phase = Phase::ready;
    });
  }

  async::Awaitable<> show_lost_connection() {
    co_await update([&](EngineSharedState& shared) {
      close_sessions_except(shared.sessions, line_->session_ids(), connection_lost);
      EngineStatus& status = shared.status;
      clear_current_session(status);
      status.phase = Phase::connecting;
      // Here the flag tells only whether requests are still queued to be asked again, not that the
      // registration is being retried.
      status.reconnecting = !line_->ask_again_queue.empty();
      status.host.reset();
      status.pairing.reset();
      status.pairing_message.reset();
      if (status.unattended_display) {
        status.unattended_enabled = false;
        status.unattended_pending.reset();
      }
      status.message = fmt::format("{}. Reconnecting registration ({}/6)…", connection_lost, backoff_.step());
    });
  }

  /// Gives the threads of the lost sessions time to end, and forgets what was asked for them. A thread that hangs must
  /// not keep the computer offline.
  async::Awaitable<> clear_up(Duration delay) {
    const session::EngineCore& core = registration_.core;
    // At least 3 s even after a short delay, so the pause can last longer than the backoff asked.
    // Both waits get the full limit, one after the other: with a delay of 1 s they may take 6 s
    // together.
    const Duration limit = std::max<Duration>(delay, 3s);
    // The failure comes back as a value, so one wait that fails is logged and does not keep the
    // other from running.
    const auto media = co_await account::failure_of(core.media_owners->wait_for_prior(std::nullopt, limit));
    const auto files = co_await account::failure_of(core.part<features::FileOwnerRegistry>()->finish_all(limit));
    for (const auto& failure : {media, files}) {
      if (failure) log(failure->what());
    }
    // Commands meant for the lost sessions are dropped, except removals of a colleague, which the
    // line records. The two layers of optional are flattened, so an empty one of either kind ends
    // the loop.
    while (const auto command = commands_.try_take().value_or(std::nullopt)) {
      const auto* const end = std::get_if<session::command::RemoveColleague>(&*command);
      if (end != nullptr) line_->send_away(*end, clock().now());
    }
  }

  // Carries the generation along with the change; the callers above do not look at the result.
  async::Awaitable<bool> update(std::function<void(EngineSharedState&)> change) {
    return update_engine_status(registration_.core, registration_.generation, std::move(change));
  }

  const Registration registration_;
  async::QueueReceiver<session::RegistrationCommand> commands_;
  // Built from `registration_`, which therefore has to be declared above it.
  ReconnectBackoff backoff_{registration_.endpoints.size()};
  bool was_registered_ = false;
  std::unique_ptr<SessionLine> line_ = std::make_unique<SessionLine>();
};

// Takes its arguments by value and keeps the supervisor in its own frame, so the spawned task does
// not lean on objects of its caller.
async::Awaitable<> supervise_registration(Registration registration,
                                          async::QueueReceiver<session::RegistrationCommand> commands) {
  Supervisor supervisor(std::move(registration), std::move(commands));
  co_await supervisor.run();
}

/// The computer is offline, unless it has begun to register anew.
async::Awaitable<> show_end(const Registration& registration, std::optional<std::string> failure) {
  const auto shared = co_await registration.core.shared->lock();
  if (shared->generation != registration.generation) co_return;
  shared->end_registration(disconnected);
  // Whatever is not copied back below returns to its default. A field that should outlast a
  // registration has to be added here.
  const EngineStatus old = std::exchange(shared->status, EngineStatus());
  EngineStatus& status = shared->status;
  status.phase = failure ? Phase::error : Phase::offline;
  status.message = failure.value_or(disconnected);
  status.support_code = old.support_code;
  status.support_code_expiry = old.support_code_expiry;
  status.code_required = old.code_required;
  status.unattended_display = old.unattended_display;
}

}  // namespace

async::Awaitable<> registration_task(Registration registration,
                                     async::QueueReceiver<session::RegistrationCommand> commands) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  std::optional<std::string> failure;
  {
    // The handles of these tasks live in this block, so they are gone before the final status is
    // written.
    const auto news = async::spawn(executor, session::tell_other_engines(registration.core));
    async::Task<> reports;
    if (const auto& agent = registration.core.agent) {
      reports = async::spawn(executor, agent->report(registration.core, registration.commands));
    }
    // The registration is copied, as it is needed again below; the command queue is moved and must
    // not be used here afterwards.
    auto supervisor = async::spawn(executor, supervise_registration(registration, std::move(commands)));
    const auto ended = co_await async::race(registration.stopping, supervisor);
    // Index 1 means that the supervisor ended by itself. Its loop has no normal exit, so the fixed
    // text only stands in when no failure is given.
    if (const auto* outcome = std::get_if<1>(&ended)) {
      failure =
          outcome->failure() != nullptr ? outcome->failure()->what() : "The device registration ended unexpectedly";
    } else {
      supervisor.abort();
      // Joined after the abort, so the supervisor can no longer change the status once the end is
      // shown.
      co_await supervisor.join();
    }
  }
  // Needed when the supervisor ended by itself, so that whoever waits for `stopping` learns of it
  // too.
  registration.stopping.raise();
  async::run_blocking([] { session::note_session_state(false); });
  co_await show_end(registration, std::move(failure));
}

}  // namespace zelto::registration
