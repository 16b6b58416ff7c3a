/*
 * Finds the systemd login session that an X display belongs to, and tells whether a session is
 * closing or is a sign-in screen. The display is cut down to its server number, which
 * login_session_of compares with those of the listed sessions, and the two other checks help it
 * choose among several matches. What can't be read gives an empty or false result instead of an
 * error.
 */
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

}  // namespace

std::string_view x11_server_number(std::string_view display) {
  const std::size_t colon = display.find(':');
  if (colon == display.npos || (colon > 0 && display.substr(0, colon) != "unix")) return {};
  const std::string_view number = display.substr(colon + 1);
  return number.substr(0, number.find('.'));
}

std::string login_session_of(std::string_view display) {
  const std::string_view number = x11_server_number(display);
  char** list = nullptr;
  if (number.empty() || sd_get_sessions(&list) <= 0) return {};
  std::string found;
  bool is_active = false;
  for (char** entry = list; *entry != nullptr; ++entry) {
    const Text session(*entry);
    if (is_active) continue;  // each of them has to be freed
    char* raw = nullptr;
    if (sd_session_get_display(session.get(), &raw) < 0) continue;
    const Text shown(raw);
    if (x11_server_number(shown.get()) != number) continue;
    is_active = sd_session_is_active(session.get()) > 0;
    // An active match wins outright, even one that is closing. Otherwise closing ones are passed
    // over, and a sign-in screen is taken only while nothing else is found, so a person's session
    // later in the list replaces it.
    const bool is_wanted = !has_signed_out(session.get()) && (found.empty() || !is_sign_in_screen(session.get()));
    if (is_active || is_wanted) found = session.get();
  }
  std::free(list);
  return found;
}

bool has_signed_out(const std::string& session) {
  char* state = nullptr;
  if (sd_session_get_state(session.c_str(), &state) < 0) return false;
  return Text(state).get() == std::string_view("closing");
}

bool is_sign_in_screen(const std::string& session) {
  char* kind = nullptr;
  if (session.empty() || sd_session_get_class(session.c_str(), &kind) < 0) return false;
  return Text(kind).get() == std::string_view("greeter");
}

}  // namespace zelto::platform
