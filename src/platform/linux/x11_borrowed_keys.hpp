#pragma once

#include <vector>

#include "platform/linux/x11_keyboard.hpp"

namespace zelto::platform {

/// The keys of an X server that carry characters for somebody who types, as noted at the server itself: what a process
/// put there stays after its end, and the next one can only give the keys back if it learns of them.
std::vector<KeySymbols> noted_borrowed_keys(const X11Connection& x);
void note_borrowed_keys(const X11Connection& x, const std::vector<KeySymbols>& keys);

}  // namespace zelto::platform
