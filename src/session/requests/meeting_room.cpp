/*
 * Tests the form of a room code: places 4 and 9, counted from zero, hold a dash, the other twelve
 * a digit or small letter.
 */
#include "session/requests/meeting_room.hpp"

#include <cstddef>

#include "base/text.hpp"

namespace zelto::session {

bool is_meeting_room_code(std::string_view text) {
  if (text.size() != 14) return false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    const bool fits = i % 5 == 4 ? c == '-' : is_ascii_digit(c) || (c >= 'a' && c <= 'z');
    if (!fits) return false;
  }
  return true;
}

}  // namespace zelto::session
