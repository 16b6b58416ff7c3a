#include "platform/failure.hpp"

#include <cerrno>

namespace zelto::platform {

Failure Failure::system_call(int error) {
  if (error == EACCES || error == EPERM) return access_denied();
  return {Kind::other, 0x80070000 + static_cast<std::uint32_t>(error)};
}

}  // namespace zelto::platform
