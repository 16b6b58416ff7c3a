#include "backend/paging.hpp"

#include <fmt/format.h>

#include "backend/input_checks.hpp"
#include "platform/log.hpp"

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

void log_unsound_rows(std::size_t count) {
  if (count != 0) platform::append_log_line("backend", fmt::format("left out {} unsound rows of a page", count));
}

}  // namespace zelto::backend
