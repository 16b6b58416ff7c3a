#pragma once

#include <string_view>

#include "backend/backend_client.hpp"
#include "base/crypto.hpp"
#include "wire/signin_settings.hpp"

namespace zelto::helper {

/// Makes this computer one of the company whose deploy token it has, without anybody signing in. Gives what its host is
/// to register as.
async::Awaitable<backend::BackendResult<wire::SigninSettings>> enroll_with_deploy_token(
    const backend::BackendClient& client, std::string_view token, std::string_view device_name,
    std::string_view device_os, const PublicKey& key);

}  // namespace zelto::helper
