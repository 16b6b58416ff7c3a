#include "session/stop_session.hpp"

#include "base/error.hpp"

namespace zelto::session {
namespace {

constexpr std::string_view already_closed = "This session has already closed";
constexpr std::string_view stopping = "Stopping the session; video delivery revoked";

void tell_other_side(const EngineSharedState& shared, const Uuid& id) {
  require(static_cast<bool>(shared.commands), "Sharing stopped locally; the connection service is disconnected");
  require(shared.commands.try_send(command::RemoveColleague{id}) == async::Sent::yes,
          "Sharing stopped locally; the connection service is busy");
}

}  // namespace

void stop_session_entry(EngineSharedState& shared, const Uuid& id) {
  SessionEntry* entry = find_session_entry(shared.sessions, id);
  require(entry != nullptr && !entry->ended, already_closed);
  close_session_entry(*entry, stopping);
  tell_other_side(shared, entry->session.value_or(entry->id));
}

void stop_main_accepted_session(EngineSharedState& shared, const Uuid& id) {
  require(shared.status.session == id, already_closed);
  shared.link.close();
  if (shared.video) shared.video->reset_video_delivery();
  shared.status.revoke_grants();
  shared.status.phase = Phase::closing;
  shared.status.message = stopping;
  tell_other_side(shared, id);
}

}  // namespace zelto::session
