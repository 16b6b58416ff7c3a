#pragma once

#include "registration/registration_state.hpp"

/// What the registration does with each command of the application, with each message of the service and as time goes
/// by. The main loop finds the handler by the type. A failure ends the session that the message is about, a
/// `SessionError` the run, and so does whatever fails in another message, in a command or as time goes by.
namespace zelto::registration {

namespace command = session::command;
namespace server = wire::server;

// hosting_commands.cpp: what this computer offers, and who else is online
async::Awaitable<> handle(RegistrationState& state, command::SetUnattended command);
async::Awaitable<> handle(RegistrationState& state, command::CheckPairing command);
async::Awaitable<> handle(RegistrationState& state, command::QueryPresence command);
async::Awaitable<> send_later_queries(RegistrationState& state);
async::Awaitable<> ask_again_for_visits(RegistrationState& state);
async::Awaitable<> handle(RegistrationState& state, command::PrewarmTransport command);
async::Awaitable<> handle(RegistrationState& state, command::StopPrewarm command);
async::Awaitable<> handle(RegistrationState& state, command::AgentReport command);
async::Awaitable<> handle(RegistrationState& state, command::ChangeSupportCode command);

// hosting_status.cpp: what the service says to that
async::Awaitable<> announce_ready(RegistrationState& state);
async::Awaitable<> handle(RegistrationState& state, server::SupportCode message);
async::Awaitable<> handle(RegistrationState& state, server::PairingStatus message);
async::Awaitable<> handle(RegistrationState& state, server::UnattendedStatus message);
async::Awaitable<> handle(RegistrationState& state, server::SupportHostStatus message);
async::Awaitable<> handle(RegistrationState& state, server::Presence message);
async::Awaitable<> handle(RegistrationState& state, server::Agent message);
async::Awaitable<> handle(RegistrationState& state, server::DevicePolicy message);
async::Awaitable<> handle(RegistrationState& state, server::EarlyIce message);
async::Awaitable<> handle(RegistrationState& state, server::Prewarm message);
async::Awaitable<> handle(RegistrationState& state, server::RenewAgain message);

// device_authorization.cpp: the ticket under which this computer is registered
async::Awaitable<> handle(RegistrationState& state, server::Renewed message);
void check_device_authorization(RegistrationState& state);
async::Awaitable<> renew_device_authorization(RegistrationState& state);

// requests.cpp: asking another computer for a session
async::Awaitable<> handle(RegistrationState& state, command::Request command);
async::Awaitable<> handle(RegistrationState& state, command::JoinSession command);
async::Awaitable<> handle(RegistrationState& state, command::AskAgain command);
async::Awaitable<> repeat_requests(RegistrationState& state);

// request_answers.cpp: what becomes of a request, an invitation or a switch of sides
async::Awaitable<> handle(RegistrationState& state, server::Requested message);
async::Awaitable<> handle(RegistrationState& state, server::Invited message);
async::Awaitable<> handle(RegistrationState& state, server::InviteStatus message);
async::Awaitable<> handle(RegistrationState& state, server::Switched message);
async::Awaitable<> forget_old_invitations(RegistrationState& state);

// incoming_requests.cpp: somebody wants to see this computer
async::Awaitable<> handle(RegistrationState& state, server::Consent message);

// decisions.cpp: what the person at this computer decides
async::Awaitable<> handle(RegistrationState& state, command::Decide command);
async::Awaitable<> handle(RegistrationState& state, command::DecideJoin command);
async::Awaitable<> handle(RegistrationState& state, command::InviteColleague command);
async::Awaitable<> handle(RegistrationState& state, command::SwitchSides command);
async::Awaitable<> handle(RegistrationState& state, command::RemoveColleague command);

// accepted_sessions.cpp: the service announces a session or a new connection of one
async::Awaitable<> handle(RegistrationState& state, server::Accepted message);
async::Awaitable<> handle(RegistrationState& state, server::Restarted message);

// session_watch.cpp: what a session needs as time goes by, from new keys to its end
async::Awaitable<> handle(RegistrationState& state, command::RenewConnection command);
async::Awaitable<> watch_main_session(RegistrationState& state);
async::Awaitable<> watch_further_sessions(RegistrationState& state);

// relay_leases.cpp: the relays of a session, with which its connection is launched
async::Awaitable<> handle(RegistrationState& state, server::Ice message);
void forget_old_leases(RegistrationState& state);
async::Awaitable<> request_queued_leases(RegistrationState& state);

// colleagues.cpp: who watches a session that this computer hosts. True when the message was for one of them.
async::Awaitable<bool> handle_colleague_message(RegistrationState& state, const wire::ServerMessage& message);
async::Awaitable<> watch_colleagues(RegistrationState& state);

// signals.cpp: what two peers tell each other through the service
async::Awaitable<> handle(RegistrationState& state, command::PeerSignal command);
async::Awaitable<> handle(RegistrationState& state, server::Signal message);
async::Awaitable<> handle(RegistrationState& state, server::PeerRenewed message);

// closing.cpp: a session or one of its connections is over
async::Awaitable<> handle(RegistrationState& state, command::PeerEnded command);
async::Awaitable<> close_ended_sessions(RegistrationState& state);
async::Awaitable<> handle(RegistrationState& state, server::Closed message);
async::Awaitable<> handle(RegistrationState& state, server::SessionEnding message);

// refusals.cpp: the service refuses something, and does not say what
async::Awaitable<> handle(RegistrationState& state, server::Error message);

// resuming.cpp: sessions that went on while the service was away. True when the command is for one that still waits.
async::Awaitable<bool> handle_held_command(RegistrationState& state, const session::RegistrationCommand& command);
async::Awaitable<> handle(RegistrationState& state, server::Resumed message);
async::Awaitable<> end_unconfirmed_sessions(RegistrationState& state);

// run_registration.cpp: out of place by now
async::Awaitable<> handle(RegistrationState& state, server::DeviceChallenge message);
async::Awaitable<> handle(RegistrationState& state, server::Ready message);

}  // namespace zelto::registration
