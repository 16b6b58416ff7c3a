#include "platform/computer_name.hpp"

#include <unistd.h>

#include <array>
#include <cstdlib>

#include "base/text.hpp"

namespace zelto::platform {

std::string computer_name() {
  const char* given = std::getenv("COMPUTERNAME");
  if (given != nullptr && *given != '\0' && is_valid_utf8(given)) return given;
  std::array<char, 256> name{};
  if (::gethostname(name.data(), name.size() - 1) != 0 || !is_valid_utf8(name.data())) return {};
  return name.data();
}

}  // namespace zelto::platform
