#pragma once

#include <filesystem>
#include <string_view>

namespace zelto::platform {

/// Adds a line with its time, in seconds since 1970, to a log that begins anew when it is full. Never fails: what can't
/// be written is lost. Blocks.
void append_small_log(const std::filesystem::path& file, std::string_view message);

}  // namespace zelto::platform
