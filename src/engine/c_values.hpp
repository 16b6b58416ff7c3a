#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/byte_block.hpp"
#include "base/secret.hpp"

namespace zelto::engine {

/// Copies a text that an application hands in. NULL and bytes that are not UTF-8 are refused.
SecretText read_c_string(const char* text);

/// Hands out a text. As its length is up to its first zero byte, every such byte inside becomes a blank. Without an
/// address nobody wants the text.
void write_c_string(char** address, std::string_view text);
void free_c_string(char* text);

/// Hands out the memory of the block itself; NULL and 0 for an empty one.
void write_c_bytes(std::uint8_t** data, std::size_t* size, ByteBlock block);
void free_c_bytes(std::uint8_t* data, std::size_t size);

}  // namespace zelto::engine
