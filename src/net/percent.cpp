#include "net/percent.hpp"

#include <charconv>

namespace zelto::net {

void append_percent_encoded(SecretText& out, std::string_view text, std::string_view reserved) {
  constexpr std::string_view hex = "0123456789ABCDEF";
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte >= 0x20 && byte < 0x7f && reserved.find(c) == std::string_view::npos) {
      out.push_back(c);
    } else {
      out.push_back('%');
      out.push_back(hex[byte >> 4]);
      out.push_back(hex[byte & 15]);
    }
  }
}

SecretText percent_decode(std::string_view text) {
  SecretText out;
  out.reserve(text.size());
  for (; !text.empty(); text.remove_prefix(1)) {
    const char* digits = text.data() + 1;
    unsigned char byte = 0;
    if (text.front() == '%' && text.size() > 2 && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
      out.push_back(static_cast<char>(byte));
      text.remove_prefix(2);
    } else {
      out.push_back(text.front());
    }
  }
  return out;
}

}  // namespace zelto::net
