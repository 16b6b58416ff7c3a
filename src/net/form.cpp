#include "net/form.hpp"

#include <algorithm>

#include "base/text.hpp"
#include "net/percent.hpp"

namespace zelto::net {
namespace {

void append_encoded(SecretText& out, std::string_view text) {
  while (!text.empty()) {
    const std::string_view word = text.substr(0, text.find(' '));
    append_percent_encoded(out, word, "!\"#$%&'()+,/:;<=>?@[\\]^`{|}~");
    text.remove_prefix(word.size());
    if (text.empty()) return;
    out.push_back('+');
    text.remove_prefix(1);
  }
}

SecretText decode(std::string_view text) {
  SecretText blanks;
  blanks.reserve(text.size());
  for (const char c : text) blanks.push_back(c == '+' ? ' ' : c);
  SecretText decoded;
  append_repaired(decoded, percent_decode(blanks));
  return decoded;
}

}  // namespace

SecretText form_encode(const FormFields& fields) {
  SecretText out;
  for (const auto& [name, value] : fields) {
    if (!out.empty()) out.push_back('&');
    append_encoded(out, name);
    out.push_back('=');
    append_encoded(out, value);
  }
  return out;
}

std::vector<std::pair<SecretText, SecretText>> form_decode(std::string_view text) {
  std::vector<std::pair<SecretText, SecretText>> fields;
  while (!text.empty()) {
    const std::string_view field = text.substr(0, text.find('&'));
    text.remove_prefix(std::min(field.size() + 1, text.size()));
    if (field.empty()) continue;
    const std::string_view name = field.substr(0, field.find('='));
    fields.emplace_back(decode(name), decode(field.substr(std::min(name.size() + 1, field.size()))));
  }
  return fields;
}

}  // namespace zelto::net
