/*
 * Checks and queues what is asked about remote sessions: opening one, renewing it, asking again
 * and switching sides. The state lock is held from the first look at the state until the command
 * is queued, so what was checked still holds then. A new session gets its entry before the
 * command, which names it by id.
 */
#include "session/requests/session_requests.hpp"

#include "backend/input_checks.hpp"
#include "base/error.hpp"
#include "session/requests/post_command.hpp"

namespace zelto::session {
namespace {

SecretText checked_password(SecretText password) {
  // `require` hands on the parsed password, or throws when parsing gave none.
  return require(backend::parse_one_time_password(std::move(password)), "Enter the 12-character one-time password");
}

/// The one session in which this computer takes part, as viewer or as host.
SessionView& session_to_switch(EngineSharedState& shared, const Uuid& id) {
  constexpr std::string_view refusal = "Sides can be switched in a running session between two people";
  EngineStatus& status = shared.status;
  const auto found = shared.find_session(id);
  require(found.has_value(), refusal);
  // Watched sessions and this computer's own one are counted together: one of each makes two and
  // is refused.
  require(shared.sessions.size() + (status.session ? 1 : 0) == 1, "Close the other sessions before switching sides");

  SessionView& view = found->view;
  require(shared.find_active_session(id) && view.session && !view.joined_session && status.colleagues.empty() &&
              view.peer_offers("switch"),
          refusal);
  return view;
}

}  // namespace

async::Awaitable<Uuid> request_remote_connection(const EngineCore& core, std::uint32_t host,
                                                 std::optional<SecretText> password, bool unattended) {
  // Done before the lock is taken, so a mistyped password is refused without touching the shared
  // state.
  if (password) password = checked_password(*std::move(password));
  require(backend::is_connection_id(host), "Enter a nine-digit Zelto connection ID");

  const auto shared = co_await core.shared->lock();
  require(shared->status.phase == Phase::ready && shared->status.host != host,
          "The device must be Ready and the destination must be another device");
  require(static_cast<bool>(shared->commands), connect_first);
  const Uuid entry = open_outgoing_session(shared->sessions, host);
  // A password takes precedence: if `unattended` is set as well, the command carries false for it.
  const bool has_password = password.has_value();
  try {
    post_registration_command(*shared, command::Request{std::move(password), entry, host, unattended && !has_password});
  } catch (const EngineError&) {
    // Without this, a refused request would leave behind an entry that no command refers to.
    remove_session_entry(shared->sessions, entry);
    throw;
  }
  co_return entry;
}

async::Awaitable<> renew_remote_connection(const EngineCore& core, Uuid session) {
  const auto shared = co_await core.shared->lock();
  SessionEntry* const viewed = shared->find_watched_session(session);
  require(viewed != nullptr && viewed->session, "Only an active remote viewer can renew this connection");
  const auto& not_before = viewed->link.renewal_not_before;
  // No stored time means no wait, and a renewal exactly at the stored time is allowed.
  require(!not_before || SteadyClock::now() >= *not_before, "Wait 30 seconds between connection renewals");
  viewed->message = "Renewing this accepted connection";
  post_registration_command(*shared, command::RenewConnection{*viewed->session});
}

async::Awaitable<> ask_again(const EngineCore& core, Uuid session) {
  const auto shared = co_await core.shared->lock();
  const SessionEntry* const entry = find_session_entry(shared->sessions, session);
  require(entry != nullptr, "This session has already closed");
  // Both are needed: the entry has not ended, and reconnecting has failed. A session still trying
  // to reconnect is refused.
  require(!entry->ended && entry->reconnect_failed, "This session is not waiting to be asked again");
  post_registration_command(*shared, command::AskAgain{session}, "The connection service is disconnected",
                            "The connection service is busy; try again");
}

async::Awaitable<> request_side_switch(const EngineCore& core, Uuid session) {
  const auto shared = co_await core.shared->lock();
  SessionView& view = session_to_switch(*shared, session);
  // `session_to_switch` has checked that the view holds an id, which this dereference relies on.
  post_registration_command(*shared, command::SwitchSides{*view.session});
  view.message = "Switching sides";
}

}  // namespace zelto::session
