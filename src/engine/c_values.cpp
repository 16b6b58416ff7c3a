/*
 * Carries texts and bytes across the C boundary, each kind with its own function to free it, since
 * the memory comes from `new[]`.
 */
#include "engine/c_values.hpp"

#include <algorithm>
#include <cstring>
#include <memory>

#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::engine {

SecretText read_c_string(const char* text) {
  require(text != nullptr, "Missing text argument");
  require(is_valid_utf8(text), "Text arguments must be UTF-8");
  return SecretText(text);
}

void write_c_string(char** address, std::string_view text) {
  if (address == nullptr) return;
  // Names of folders and sentences of the system may hold any bytes.
  SecretText repaired;
  // Repair comes before copying, because it can change the length.
  if (!is_valid_utf8(text)) {
    append_repaired(repaired, text);
    text = repaired;
  }
  auto copy = std::make_unique_for_overwrite<char[]>(text.size() + 1);
  // With no zero byte left inside, `strlen` later finds the full length, and free_c_string wipes
  // the whole text.
  std::ranges::replace_copy(text, copy.get(), '\0', ' ');
  copy[text.size()] = '\0';
  *address = copy.release();
}

void free_c_string(char* text) {
  if (text == nullptr) return;
  wipe(text, std::strlen(text));
  delete[] text;
}

void write_c_bytes(std::uint8_t** data, std::size_t* size, ByteBlock block) {
  *size = block.size();
  *data = std::move(block).release();
}

void free_c_bytes(std::uint8_t* data, std::size_t size) {
  // Size 0 goes with NULL, so there is nothing to free.
  if (size != 0) delete[] data;
}

}  // namespace zelto::engine
