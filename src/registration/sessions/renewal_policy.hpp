#pragma once

#include <chrono>

#include "registration/sessions/peer_session_record.hpp"
#include "session/moment.hpp"

namespace zelto::registration {

/// No connection is replaced before it is so old.
inline constexpr std::chrono::seconds between_renewals(31);

/// Whether a session gets a new connection now. Its keys and relays last for a while only.
enum class RenewalDecision { Wait, Send, Retry, GiveUp, Expired };

std::string_view name_of(RenewalDecision decision);

/// `active` tells whether the session runs, `direct` whether its connection needs no relay.
RenewalDecision renewal_decision(const PeerSessionRecord& record, const session::Moment& now, bool active, bool direct);

/// True when the decision asks for a new connection.
bool record_renewal_step(PeerSessionRecord& record, RenewalDecision decision, BootInstant now);

/// Whether the person may have the connection renewed.
bool is_renewable(const PeerSessionRecord& record, BootInstant now);

}  // namespace zelto::registration
