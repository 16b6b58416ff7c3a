#pragma once

#include <string>

namespace zelto::screen_link {

// What a person starts. All throw an `EngineError`.

/// Prints how fast a screen gets from one process to the other: directly, through a relay, and with 2% of all packets
/// lost. False when one of the three failed, which has said why.
bool measure_links();

/// Prints how the same goes on slow and unsteady lines: on all, or on the one with this number.
bool measure_lines(const std::string& number = "");

/// Prints how soon a key that the viewer's person presses is in a window at the host, whatever else the session
/// carries, and how the picture fares while a long text is typed.
void measure_hands();

/// Brings two applications together through the local services, the way people do, and leaves what one of them sees in
/// a folder. With a renewal it takes half a minute longer.
void demonstrate(const std::string& folder, bool with_renewal);

/// Leaves two films of sessions in a folder, under "recorded": of one whose line is cut, whose connection is replaced
/// and whose video is damaged, and of one whose viewer is killed. Fails unless others can play them and search in them.
/// It takes root.
void record(const std::string& folder);

/// Shares a virtual screen with `viewer`, the program of examples/viewer.c, until the person who uses that closes it.
void open_viewer(const std::string& viewer);

}  // namespace zelto::screen_link
