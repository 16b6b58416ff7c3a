#include <array>
#include <string>
#include <string_view>

#include "base/text.hpp"
#include "platform/log.hpp"

namespace zelto::platform {
namespace {

constexpr std::string_view mark = "[REDACTED]";
constexpr std::string_view token_mark = "[REDACTED_JWT]";

bool names_a_secret(std::string_view key) {
  static constexpr std::array<std::string_view, 5> words = {"token", "password", "secret", "credential",
                                                            "authorization"};
  const std::string lower = to_ascii_lower(key);
  for (const std::string_view word : words) {
    if (lower.find(word) != std::string::npos) return true;
  }
  return false;
}

bool is_web_token(std::string_view word) {
  return word.size() >= 25 && word.starts_with("eyJ");
}

/// Masks the values of secret keys inside an address or a form: "?a=1&access_token=x" keeps all but the x.
std::string redact_members(std::string_view word) {
  std::string result;
  while (true) {
    const std::size_t separator = word.find_first_of("?&;");
    if (separator == std::string_view::npos) break;
    result += word.substr(0, separator + 1);
    word.remove_prefix(separator + 1);
    const std::size_t equals = word.find_first_of("=?&;#");
    if (equals == std::string_view::npos || word[equals] != '=' || !names_a_secret(word.substr(0, equals))) continue;
    result += word.substr(0, equals + 1);
    result += mark;
    const std::size_t end = word.find_first_of("&;#", equals);
    word.remove_prefix(end == std::string_view::npos ? word.size() : end);
  }
  result += word;
  return result;
}

/// "Bearer" alone, or as the end of "authorization:Bearer": a token follows.
bool announces_token(std::string_view word) {
  constexpr std::string_view bearer = "bearer";
  if (word.size() < bearer.size()) return false;
  const std::size_t start = word.size() - bearer.size();
  if (!equal_ignoring_ascii_case(word.substr(start), bearer)) return false;
  return start == 0 || std::string_view("=:\"'").find(word[start - 1]) != std::string_view::npos;
}

std::string redact_word(std::string_view word, bool follows_bearer) {
  if (is_web_token(word)) return std::string(token_mark);
  if (follows_bearer) return std::string(word == token_mark ? token_mark : mark);
  const std::size_t equals = word.find('=');
  if (equals != std::string_view::npos && names_a_secret(word.substr(0, equals))) {
    return std::string(word.substr(0, equals + 1)).append(mark);
  }
  if (equal_ignoring_ascii_case(word, "bearer")) return "Bearer";
  return redact_members(word);
}

}  // namespace

std::string redact_log_secrets(std::string_view message) {
  // A broken character would take the blank after it along, and with it hide the beginning of the next word.
  std::string text;
  append_repaired(text, message);
  message = text;
  std::string line;
  bool follows_bearer = false;
  while (!(message = trim(message)).empty()) {
    std::string_view rest = message;
    while (!rest.empty()) {
      std::string_view next = rest;
      if (is_white_space(take_character(next))) break;
      rest = next;
    }
    const std::string_view word = message.substr(0, message.size() - rest.size());
    if (!line.empty()) line += ' ';
    line += redact_word(word, follows_bearer);
    follows_bearer = announces_token(word);
    message = rest;
  }
  return line;
}

}  // namespace zelto::platform
