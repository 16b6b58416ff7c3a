#include "platform/secret_input.hpp"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace zelto::platform {

SecretText take_from_environment(const char* name) {
  char* const value = std::getenv(name);
  if (value == nullptr) return {};
  SecretText secret{std::string_view(value)};
  // The system shows others the very memory in which the process got its environment.
  wipe(value, std::strlen(value));
  ::unsetenv(name);
  return secret;
}

std::optional<SecretText> read_secret_line(std::size_t limit) {
  if (::isatty(STDIN_FILENO) == 1) return std::nullopt;
  SecretText line;
  line.reserve(limit);
  // One by one: what follows the line stays in the stream, and not in a buffer.
  for (char character = 0; line.size() < limit && character != '\n';) {
    const ssize_t read = ::read(STDIN_FILENO, &character, 1);
    if (read < 0 && errno == EINTR) continue;
    if (read < 0) return std::nullopt;
    if (read == 0) break;
    line.push_back(character);
  }
  return line;
}

}  // namespace zelto::platform
