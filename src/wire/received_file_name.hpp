#pragma once

#include <string_view>

namespace zelto::wire {

/// True when a file of this name may be written on any receiving computer, whatever its system. The name must be valid
/// UTF-8.
bool is_safe_received_file_name(std::string_view name);

}  // namespace zelto::wire
