#include "platform/linux/login_session.hpp"

#include <systemd/sd-login.h>

#include <cstdlib>
#include <memory>

namespace zelto::platform {
namespace {

struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
using Text = std::unique_ptr<char, Free>;

/// ":0.1" and "unix:0" are names of server 0. Servers of other computers have no session here.
std::string_view server_number(std::string_view display) {
  const std::size_t colon = display.find(':');
  if (colon == display.npos || (colon > 0 && display.substr(0, colon) != "unix")) return {};
  const std::string_view number = display.substr(colon + 1);
  return number.substr(0, number.find('.'));
}

}  // namespace

std::string login_session_of(std::string_view display) {
  const std::string_view number = server_number(display);
  char** list = nullptr;
  if (number.empty() || sd_get_sessions(&list) <= 0) return {};
  std::string found;
  for (char** entry = list; *entry != nullptr; ++entry) {
    const Text session(*entry);
    char* raw = nullptr;
    if (sd_session_get_display(session.get(), &raw) < 0) continue;
    const Text shown(raw);
    if (server_number(shown.get()) == number) found = session.get();
  }
  std::free(list);
  return found;
}

}  // namespace zelto::platform
