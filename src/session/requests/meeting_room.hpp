#pragma once

#include <string_view>

namespace zelto::session {

/// Three groups of four small letters and digits: "ab12-cd34-ef56".
bool is_meeting_room_code(std::string_view text);

}  // namespace zelto::session
