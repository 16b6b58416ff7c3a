#pragma once

#include <optional>
#include <string>

#include "registration/registration_state.hpp"

/// The sessions as the application sees them follow the records of the registration. Nothing here changes them once
/// another registration has begun or this one is being stopped.
namespace zelto::registration {

/// Ends the session of the list that has this id, with the sentence. One that did not run yet counts as refused.
async::Awaitable<> fail_outgoing_session(const Registration& registration, Uuid id, std::string message);

/// Shows a new session: one that this computer hosts becomes the main one, any other fills its place `entry` in the
/// list. Throws when there is no such place any more.
async::Awaitable<> bind_session_record(const Registration& registration, const PeerSessionRecord& record,
                                       std::optional<Uuid> entry = std::nullopt);

/// Shows that this computer is in no session any more and can be reached.
void show_ready(session::EngineStatus& status, std::string message);

/// Whether the application sees the session as one that runs.
async::Awaitable<bool> is_shown_as_active(const RegistrationState& state, const PeerSessionRecord& record);

/// Asks again for the session `entry`, whose host went away or, with a goodbye, has left. False when that is of no use
/// without the person.
async::Awaitable<bool> queue_ask_again(RegistrationState& state, Uuid entry, std::optional<LinkId> given_up = {},
                                       bool has_host_left = false);

/// Whether anything is under way that may bring a session back.
bool is_reconnecting(const RegistrationState& state);

}  // namespace zelto::registration
