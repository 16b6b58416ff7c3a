#pragma once

#include <string>
#include <string_view>

namespace zelto::async {

/// The name as the system can keep it: at most 15 bytes. Long names lose the product's name first, then their middle,
/// so that they stay distinct.
std::string short_thread_name(std::string_view name);

void name_this_thread(std::string_view name);

}  // namespace zelto::async
