#pragma once

#include <string>
#include <string_view>

namespace zelto::platform {

/// "0" of ":0.1" and "unix:0"; empty for the servers of other computers.
std::string_view x11_server_number(std::string_view display);

/// The login session that an X server of this computer belongs to; empty when there is none. A sign-in screen often
/// hands its server on to the person, and its own session lingers: the active one counts, or else the person's.
std::string login_session_of(std::string_view display);

/// Such a session lasts for as long as something that was started there still runs.
bool has_signed_out(const std::string& session);

/// Whether nobody has signed in there yet.
bool is_sign_in_screen(const std::string& session);

}  // namespace zelto::platform
