#include "platform/computer_name.hpp"

#include <unistd.h>

#include <array>
#include <cstdlib>

#include "base/text.hpp"

namespace zelto::platform {

std::string computer_name() {
  if (const char* name = std::getenv("COMPUTERNAME"); name != nullptr && is_valid_utf8(name)) return name;
  std::array<char, 256> name{};
  if (::gethostname(name.data(), name.size() - 1) != 0 || !is_valid_utf8(name.data())) return {};
  return name.data();
}

}  // namespace zelto::platform
