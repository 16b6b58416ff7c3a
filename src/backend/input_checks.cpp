#include "backend/input_checks.hpp"

#include <algorithm>
#include <span>

#include "backend/service_error.hpp"
#include "base/encoding.hpp"
#include "base/text.hpp"

namespace zelto::backend {
namespace {

constexpr std::string_view roles[] = {"technician", "member", "admin", "owner"};
constexpr std::string_view languages[] = {"en", "de", "fr", "it"};
constexpr std::string_view device_systems[] = {"windows", "macos", "linux"};

std::optional<std::string_view> find_word(std::span<const std::string_view> words, std::string_view text) {
  const auto found = std::ranges::find(words, text);
  return found == words.end() ? std::nullopt : std::optional(*found);
}

bool is_lower_hex(std::string_view text, std::size_t size) {
  return text.size() == size &&
         std::ranges::all_of(text, [](char c) { return is_hex_digit(c) && to_ascii_lower(c) == c; });
}

}  // namespace

std::optional<std::string_view> trimmed(std::optional<std::string_view> text) {
  const std::string_view rest = trim(text.value_or(""));
  return rest.empty() ? std::nullopt : std::optional(rest);
}

bool has_control_characters(std::string_view text, bool allow_line_breaks) {
  while (!text.empty()) {
    const char32_t character = take_character(text);
    const bool is_allowed = allow_line_breaks && (character == '\t' || character == '\n');
    if (is_control(character) && !is_allowed) return true;
  }
  return false;
}

bool checked_display_name(std::string_view name) {
  return !trim(name).empty() && character_count(name) <= 80 && !has_control_characters(name);
}

bool is_received_name(std::string_view name, std::size_t most_bytes) {
  return !name.empty() && name.size() <= most_bytes && !has_control_characters(name);
}

std::string checked_name(std::string_view name, std::size_t most_characters) {
  name = trim(name);
  if (name.empty() || character_count(name) > most_characters || has_control_characters(name)) {
    throw saas_invalid_input_error("Enter a valid name");
  }
  return std::string(name);
}

std::string_view parse_member_role(std::string_view role, bool allow_owner) {
  const auto word = find_word(roles, role);
  if (!word || (word == "owner" && !allow_owner)) throw saas_invalid_input_error("Invalid role");
  return *word;
}

std::optional<std::string> parse_report_period(std::optional<std::string_view> bound) {
  const auto text = trimmed(bound);
  if (!text) return std::nullopt;
  const auto fits = [](char c) {
    return is_ascii_digit(c) || std::string_view(" +-.:TZ").find(c) != std::string_view::npos;
  };
  require_input(text->size() <= 40 && is_ascii_digit(text->front()) && std::ranges::all_of(*text, fits),
                "Choose a valid period");
  return std::string(*text);
}

std::string normalize_session_note(std::string_view note) {
  std::string text;
  for (std::size_t i = 0; i < note.size(); ++i) {
    if (!note.substr(i).starts_with("\r\n")) text.push_back(note[i]);
  }
  constexpr const char* blanks = " \t\n";
  text.erase(0, text.find_first_not_of(blanks));
  text.erase(text.find_last_not_of(blanks) + 1);
  if (character_count(text) > 4'000 || has_control_characters(text, true)) {
    throw saas_invalid_input_error("Enter a note of at most 4000 characters");
  }
  return text;
}

std::optional<std::string_view> mail_locale(std::optional<std::string_view> locale) {
  const std::string_view text = trim(locale.value_or(""));
  return find_word(languages, to_ascii_lower(text.substr(0, text.find_first_of("-_"))));
}

bool is_device_os(std::string_view os) {
  return find_word(device_systems, os).has_value();
}

std::string_view parse_device_os(std::string_view os) {
  const auto word = find_word(device_systems, os);
  if (!word) throw saas_invalid_input_error("Unsupported operating system");
  return *word;
}

std::string bytea_hex_literal(BytesView bytes) {
  return "\\x" + to_hex(bytes);
}

std::optional<SecretText> parse_one_time_password(SecretText text) {
  if (text.size() != 12 || !std::ranges::all_of(text.view(), is_hex_digit)) return std::nullopt;
  return text;
}

bool command_signature_is_well_formed(const wire::CommandSignature& signature) {
  return is_lower_hex(signature.key_id, 16) && is_lower_hex(signature.nonce, 64) &&
         is_lower_hex(signature.signature, 128) && is_connection_id(signature.connection_id) &&
         signature.expires_at > signature.issued_at;
}

}  // namespace zelto::backend
