#include "session/view/session_registry.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/error.hpp"
#include "base/json.hpp"

namespace zelto::session {
namespace {

bool is_called(const SessionEntry& entry, const Uuid& id) {
  return entry.id == id || entry.session == id;
}

template <class Test>
SessionEntry* find(SessionRegistry& sessions, Test test) {
  const auto found = std::ranges::find_if(sessions, test);
  return found == sessions.end() ? nullptr : &*found;
}

std::string session_error_payload(std::string_view hint, std::string_view message) {
  return std::string(json::write(json::object({{"hint", hint}, {"max", max_sessions}, {"message", message}})).view());
}

}  // namespace

Uuid open_outgoing_session(SessionRegistry& sessions, std::uint32_t connection) {
  if (sessions.size() >= max_sessions) {
    throw EngineError(session_error_payload(
        "too_many_sessions",
        fmt::format("You already have {} sessions open. End one to start another.", max_sessions)));
  }
  if (find(sessions, [&](const SessionEntry& entry) { return entry.peer == connection; }) != nullptr) {
    throw EngineError(session_error_payload("already_connected", "You already have a session with this device."));
  }
  return sessions.emplace_back(connection).id;
}

SessionEntry* find_session_entry(SessionRegistry& sessions, const Uuid& id) {
  return find(sessions, [&](const SessionEntry& entry) { return is_called(entry, id); });
}

SessionEntry* find_session_by_consent_id(SessionRegistry& sessions, const Uuid& consent) {
  return find(sessions, [&](const SessionEntry& entry) { return entry.consent == consent; });
}

SessionEntry* find_active_session_entry(SessionRegistry& sessions) {
  SessionEntry* active = find(sessions, [](const SessionEntry& entry) { return entry.phase == Phase::active; });
  return active != nullptr || sessions.empty() ? active : &sessions.front();
}

std::optional<SessionEntry> remove_session_entry(SessionRegistry& sessions, const Uuid& id) {
  const auto found = std::ranges::find_if(sessions, [&](const SessionEntry& entry) { return is_called(entry, id); });
  if (found == sessions.end()) return std::nullopt;
  std::optional<SessionEntry> removed(std::move(*found));
  sessions.erase(found);
  return removed;
}

void close_sessions_except(SessionRegistry& sessions, std::span<const Uuid> kept, std::string_view message) {
  for (SessionEntry& entry : std::exchange(sessions, {})) {
    if (std::ranges::any_of(kept, [&](const Uuid& id) { return is_called(entry, id); })) {
      sessions.push_back(std::move(entry));
    } else {
      close_session_entry(entry, message);
    }
  }
}

void close_all_sessions(SessionRegistry& sessions, std::string_view message) {
  close_sessions_except(sessions, {}, message);
}

}  // namespace zelto::session
