/*
 * Tells a missing queue from a send that fails, each with its own sentence; a closed queue is
 * reported like a full one.
 */
#include "session/requests/post_command.hpp"

#include "base/error.hpp"

namespace zelto::session {

void post_registration_command(const EngineSharedState& shared, RegistrationCommand command,
                               std::string_view when_disconnected, std::string_view when_busy) {
  require(static_cast<bool>(shared.commands), when_disconnected);
  require(shared.commands.try_send(std::move(command)) == async::Sent::yes, when_busy);
}

}  // namespace zelto::session
