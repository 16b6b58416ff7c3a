#pragma once

#include "registration/handlers.hpp"

/// Others who want to see a session that this computer hosts already. Nothing here ends that session.
namespace zelto::registration {

/// A colleague whom the viewer has invited.
async::Awaitable<> handle_joining_colleague(RegistrationState& state, server::Consent request);

/// Somebody else who looks after a computer that nobody sits at.
async::Awaitable<> handle_second_viewer(RegistrationState& state, server::Consent request);

/// Ends a colleague with whom something is wrong.
async::Awaitable<> stop_colleague(RegistrationState& state, LinkId session, std::string reason);

/// Sends a colleague away, or turns down the question.
async::Awaitable<> end_colleague(RegistrationState& state, Uuid session);

/// Brings the colleagues that the application sees up to date, with the oldest question to the person.
async::Awaitable<> show_colleagues(RegistrationState& state);

}  // namespace zelto::registration
