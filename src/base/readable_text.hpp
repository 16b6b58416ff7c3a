#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace zelto {

/// The first characters of a text in valid UTF-8 that people will read. What is no character to read does not count.
std::string readable_text(std::string_view text, std::size_t most_characters);

}  // namespace zelto
