#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/crypto.hpp"

namespace zelto::backend {

inline constexpr std::size_t most_authority_keys = 4;

/// The identity authority's keys from a text of hexadecimal keys with commas between them. Nothing unless all of them
/// are sound and different.
std::optional<std::vector<PublicKey>> parse_authority_keys(std::string_view text);

}  // namespace zelto::backend
