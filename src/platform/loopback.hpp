#pragma once

#include <cstdint>

namespace zelto::platform {

/// Whether a connection between these ports of 127.0.0.1 was begun by this user, or by the person who became root to
/// start this process. Everybody on the computer can begin one. True where the system does not tell.
bool is_own_loopback_connection(std::uint16_t from, std::uint16_t to);

}  // namespace zelto::platform
