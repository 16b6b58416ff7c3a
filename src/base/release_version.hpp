#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace zelto {

/// The one to four numbers of a version such as "2.3.0" or "2.3.0-beta.1". What follows the first "-" or "+" says
/// nothing about its order. Longer ones come after those that they begin with.
std::optional<std::vector<std::uint64_t>> parse_release_version(std::string_view text);

/// Newer than this build. A text that is no version is never newer.
bool is_newer_version(std::string_view text);

}  // namespace zelto
