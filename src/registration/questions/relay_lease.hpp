#pragma once

#include "wire/service_records.hpp"

namespace zelto::registration {

/// Ends with a sentence unless the lease keeps to its bounds. It may not outlast the authorization of this computer.
/// Times are seconds since 1970.
void check_relay_lease(const wire::IceLease& lease, std::uint64_t now, std::uint64_t authorization_expires_at);

bool is_sound_relay_lease(const wire::IceLease& lease, std::uint64_t now, std::uint64_t authorization_expires_at);

}  // namespace zelto::registration
