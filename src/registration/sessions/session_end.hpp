#pragma once

#include <string>

#include "registration/registration_state.hpp"

/// The end of one session, while the registration and all others go on.
namespace zelto::registration {

/// Ends at the service what is no session of this computer.
async::Awaitable<> close_unwanted(RegistrationState& state, Uuid session);

/// Stops the session here, and tells the service unless it has been told.
async::Awaitable<> stop_session(RegistrationState& state, PeerSessionRecord& record);

/// The same before its first connection, where the service may still wait for the person's answer.
async::Awaitable<> withdraw_session(RegistrationState& state, PeerSessionRecord& record, bool is_question_open);

/// Removes the session with that connection, shows the sentence, and tells the service unless it knows.
async::Awaitable<> end_session(RegistrationState& state, Uuid session, std::string message);

/// The same for one that the service has ended, or that was told to it in another way.
async::Awaitable<> forget_session(RegistrationState& state, LinkId session_id, std::string message);

/// The same for one that was to go on after a reconnect, whichever side lost it.
async::Awaitable<> end_held_session(RegistrationState& state, LinkId session_id, std::string message);

}  // namespace zelto::registration
