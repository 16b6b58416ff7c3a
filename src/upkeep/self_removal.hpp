#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "account/identity_cell.hpp"
#include "async/awaitable.hpp"
#include "backend/enrollment_records.hpp"
#include "session/registration_ref.hpp"
#include "upkeep/self_removal_reply.hpp"

// How this computer ends its own registration. It signs a request, and keeps that in a file until the service has heard
// it, so that neither an outage nor the end of the application loses it.
namespace zelto::upkeep {

/// Signed with the identity in the cell, which must be the one that was registered.
backend::SelfRemoval build_self_removal(const session::RegistrationRef& registration, std::uint64_t issued_at,
                                        account::IdentityCell& identity);

bool verify_self_removal(const backend::SelfRemoval& removal, const PublicKey& key);

/// Saves the request in place of any older one, then sends it.
async::Awaitable<RemovalQueueState> submit_self_removal(std::filesystem::path file, backend::SelfRemoval removal);

/// Sends the request that waits, if there is one.
async::Awaitable<std::optional<RemovalQueueState>> flush_self_removal(std::filesystem::path file);

}  // namespace zelto::upkeep
