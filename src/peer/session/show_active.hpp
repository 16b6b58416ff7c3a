#pragma once

#include <cstdint>
#include <string_view>

#include "session/connection/live_connection.hpp"

namespace zelto::peer {

/// Shows the application that the session runs, with a sentence for its person and the number of pictures that came.
inline async::Awaitable<> show_active(const session::LiveConnection& connection, std::string_view message,
                                      std::uint64_t pictures = 0) {
  co_await connection.update([&](const session::SessionPlace& session) {
    session.view.phase = session::Phase::active;
    const bool has_news = session.watched != nullptr && SteadyClock::now() < session.watched->message_stays_until;
    if (!has_news) session.view.message = message;
    session.view.peer_features = connection.peer_capabilities;
    session.view.control_pending = !session.view.control_known;
    session.view.received = pictures;
    if (session.watched != nullptr) update_received_pictures(*session.watched, pictures);
  });
}

}  // namespace zelto::peer
