#include "backend/paging.hpp"

#include "backend/input_checks.hpp"

namespace zelto::backend {

bool is_search(std::string_view text) {
  return text.size() <= 160 && !has_control_characters(text);
}

SecretText pattern_holding(std::string_view text) {
  SecretText pattern("ilike.*");
  for (const char c : text) {
    if (std::string_view("\\%_*").find(c) != std::string_view::npos) pattern.push_back('\\');
    pattern.push_back(c);
  }
  pattern.push_back('*');
  return pattern;
}

}  // namespace zelto::backend
