#pragma once

namespace zelto::session {

// Whether the person turned unattended access off. That holds for later runs too, until it is turned on again. Both
// block and never fail.

bool unattended_access_turned_off();
void set_unattended_off_marker(bool off);

}  // namespace zelto::session
