/*
 * Checks what is asked about colleagues against the shared state and turns it into commands for
 * the registration, all under the state lock. The shared status changes only after the queue has
 * taken the command, so a refused post leaves it as it was. Joining has to add its session entry
 * before posting and takes it back on failure. Dismissing an invitation is purely local and posts
 * nothing.
 */
#include "session/requests/colleagues.hpp"

#include <algorithm>

#include "backend/input_checks.hpp"
#include "base/error.hpp"
#include "session/requests/post_command.hpp"

namespace zelto::session {
namespace {

void forget_invitation(EngineStatus& status, const Uuid& id) {
  std::erase_if(status.invitations, [&](const Invitation& invitation) { return invitation.invitation == id; });
}

}  // namespace

async::Awaitable<> invite_colleague(const EngineCore& core, Uuid session, std::optional<Uuid> user,
                                    std::optional<std::uint32_t> device, bool control) {
  // Exactly one of the two must be given: both together fail here just as neither does.
  require(user.has_value() != device.has_value(), "Choose a colleague or enter the Remote ID of their computer");
  require(!device || backend::is_connection_id(*device), "Enter a nine-digit Remote ID");

  const auto shared = co_await core.shared->lock();
  const SessionEntry* const viewed = shared->find_watched_session(session);
  require(viewed != nullptr && viewed->session && !viewed->joined_session && viewed->peer_offers("join"),
          "Colleagues can be invited into a running session you started");
  require(!device || device != viewed->peer, "This is the computer you are helping");
  require(!viewed->switched,
          "Colleagues can be invited after switching back: right now you are viewing the technician's screen");
  // The command carries the id stored in the entry, which the check above has shown to be present,
  // and not the one the caller passed.
  post_registration_command(*shared, command::InviteColleague{device, *viewed->session, user, control});
  shared->status.invite_message = "Sending the invitation";
}

async::Awaitable<> join_colleague_session(const EngineCore& core, Uuid invitation) {
  const std::uint64_t now = unix_seconds();
  // Zero stands for an unreadable clock. Without this check, expired invitations would pass the
  // comparison below.
  require(now != 0, "System clock is unavailable");
  const auto shared = co_await core.shared->lock();
  EngineStatus& status = shared->status;
  const auto found = std::ranges::find_if(status.invitations, [&](const Invitation& each) {
    // An invitation whose `expires_at` equals `now` already counts as expired.
    return each.invitation == invitation && each.expires_at > now;
  });
  require(found != status.invitations.end(), "This invitation has expired");
  require(status.phase == Phase::ready && shared->sessions.empty(),
          "Finish the current session before joining a colleague");
  require(static_cast<bool>(shared->commands), connect_first);

  // The entry comes first because the command names it by id.
  const Uuid id = open_outgoing_session(shared->sessions, found->host);
  try {
    post_registration_command(*shared, command::JoinSession{invitation, id});
  } catch (const EngineError&) {
    remove_session_entry(shared->sessions, id);
    throw;
  }
  // Erasing makes `found` invalid, so its host had to be read before this.
  forget_invitation(status, invitation);
  SessionEntry& entry = *find_session_entry(shared->sessions, id);
  entry.joined_session = true;
  entry.message = "Joining your colleague's session";
}

async::Awaitable<> dismiss_invitation(const EngineCore& core, Uuid invitation) {
  const auto shared = co_await core.shared->lock();
  forget_invitation(shared->status, invitation);
}

async::Awaitable<> decide_colleague_join(const EngineCore& core, Uuid request, bool accept, bool control) {
  const auto shared = co_await core.shared->lock();
  auto& pending = shared->status.join_request;
  require(pending && pending->session == request, "This request is no longer pending");
  post_registration_command(*shared, command::DecideJoin{accept, control, request});
  // Cleared only once the answer is queued; if the queue is full, the request stays and can be
  // answered again.
  pending.reset();
}

async::Awaitable<> remove_colleague(const EngineCore& core, Uuid session) {
  const auto shared = co_await core.shared->lock();
  const auto& colleagues = shared->status.colleagues;
  require(std::ranges::find(colleagues, session, &SessionSummary::session) != colleagues.end(),
          "This colleague has already left");
  // The list of colleagues is left as it is here, and `viewer` stays empty.
  post_registration_command(*shared, command::RemoveColleague{session});
}

}  // namespace zelto::session
