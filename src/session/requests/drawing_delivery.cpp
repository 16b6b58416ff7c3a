/*
 * Checks a step of a drawing and puts it into the watched session's drawing queue without waiting
 * for room. A missing session or a closed queue gives false, while an invalid message or a full
 * queue throws.
 */
#include "session/requests/drawing_delivery.hpp"

#include "base/error.hpp"

namespace zelto::session {

async::Awaitable<bool> send_drawing(EngineCore core, Uuid session, wire::drawing::Message message) {
  require(!wire::drawing_message_is_invalid(message), wire::drawing_message_error_text);
  const auto shared = co_await core.shared->lock();
  SessionEntry* const viewed = shared->find_watched_session(session);
  if (viewed == nullptr || !viewed->link.drawing) co_return false;
  const async::Sent sent = viewed->link.drawing.try_send(std::move(message));
  require(sent != async::Sent::full, "The drawing transport is busy");
  co_return sent == async::Sent::yes;
}

}  // namespace zelto::session
