#pragma once

#include <string>
#include <string_view>

namespace zelto::async {

/// The name as the system can keep it: at most 15 bytes. Long names lose the product's name first, then their middle,
/// so that they stay distinct.
std::string short_thread_name(std::string_view name);

void name_this_thread(std::string_view name);

/// Every thread of ours begins with this. The application may wait for signals in a thread of its own, and one that
/// reached ours instead would end the process.
void leave_signals_to_application();

}  // namespace zelto::async
