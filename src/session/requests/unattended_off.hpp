#pragma once

#include "async/mutex.hpp"

namespace zelto::session {

// What the person decided about those who come without a question. That holds for later runs too, until it is taken
// back. All of these block and never fail.

/// Held while one of them and the status change together: calls that cross must not leave access on, now or for the
/// next start. They belong to the person, whatever the number of engines.
async::AsyncMutex& marker_gate();

/// Whether unattended access was turned off.
bool unattended_access_turned_off();
void set_unattended_off_marker(bool off);

/// Whether a one-time password lets people in.
bool one_time_password_wanted();
void set_one_time_password_marker(bool wanted);

/// Forgets the wish once the password has served. A wish of the last seconds stays, since it is for the next one.
void end_one_time_password();

}  // namespace zelto::session
