#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.hpp"
#include "base/secret.hpp"
#include "wire/service_records.hpp"

// What people and services may name things. Texts are valid UTF-8; "characters" are code points. Where a sentence says
// what is wrong, it is thrown as a `SaasError` before anything is sent.
namespace zelto::backend {

constexpr bool is_connection_id(std::uint32_t number) {
  return number >= 100'000'000 && number <= 999'999'999;
}

/// The text without white space around it; nothing when nothing else is in it.
std::optional<std::string_view> trimmed(std::optional<std::string_view> text);

bool has_control_characters(std::string_view text, bool allow_line_breaks = false);

/// For the names of personal accounts and devices: 1 to 80 characters, as they are.
bool checked_display_name(std::string_view name);

/// For names and labels that a service tells us.
bool is_received_name(std::string_view name, std::size_t most_bytes = 1'024);

/// The name without white space around it: "Enter a valid name".
std::string checked_name(std::string_view name, std::size_t most_characters);

/// The role itself: "Invalid role".
std::string_view parse_member_role(std::string_view role, bool allow_owner);

/// One end of a report's time, which the service interprets; nothing for a blank one: "Choose a valid period".
std::optional<std::string> parse_report_period(std::optional<std::string_view> bound);

/// The note with plain line feeds and none around it: "Enter a note of at most 4000 characters".
std::string normalize_session_note(std::string_view note);

/// The language in which a mail can be written, from a locale such as "de_CH".
std::optional<std::string_view> mail_locale(std::optional<std::string_view> locale);

bool is_device_os(std::string_view os);

/// The word itself: "Unsupported operating system".
std::string_view parse_device_os(std::string_view os);

/// Bytes as the data service writes them: "\x" and hexadecimal digits.
std::string bytea_hex_literal(BytesView bytes);

/// Twelve hexadecimal digits, in the case in which they were typed.
std::optional<SecretText> parse_one_time_password(SecretText text);

/// Whether a command's signature is worth checking.
bool command_signature_is_well_formed(const wire::CommandSignature& signature);

}  // namespace zelto::backend
