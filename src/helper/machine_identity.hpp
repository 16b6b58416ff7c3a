#pragma once

#include <filesystem>

#include "account/device_identity.hpp"

namespace zelto::helper {

/// The identity by which the host on the sign-in screen is known: that of the computer, and of none of its people. Only
/// the set-up makes one, and nobody ever replaces it. Blocks and throws `EngineError`.
account::DeviceIdentity load_or_create_machine_identity(bool create);

std::filesystem::path machine_identity_path();

}  // namespace zelto::helper
