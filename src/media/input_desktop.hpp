#pragma once

#include "platform/input_desktops.hpp"

namespace zelto::media {

/// Moves the calling thread to the desktop that the person at the computer has before them. A thread that cannot go
/// there stays where it is. On a pool, every job calls this again.
void follow_input_desktop(platform::InputDesktops& desktops);

/// True when the calling thread sees and touches what the person does.
bool thread_on_input_desktop(platform::InputDesktops& desktops);

/// Set by the host on the sign-in screen, once at its start: threads then follow the input desktop before they look at
/// displays or send input.
bool sign_in_host_mode();
void enter_sign_in_host_mode();

}  // namespace zelto::media
