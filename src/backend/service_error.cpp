#include "backend/service_error.hpp"

#include <algorithm>

#include "backend/error_records.hpp"
#include "base/text.hpp"

namespace zelto::backend {
namespace {

constexpr const char* unavailable = "Zelto Remote is unavailable. Please try again.";

/// An error of the device administration as the application reads it.
struct StatusReply {
  std::uint16_t status = 0;
  std::string hint;
  std::string message;
};
constexpr auto json_record(json::Tag<StatusReply>) {
  return json::record(json::field("status", &StatusReply::status), json::field("hint", &StatusReply::hint),
                      json::field("message", &StatusReply::message));
}

/// The error of a refused call; one without members when the body is none.
template <class T>
T read_error(BytesView body) {
  return json::try_read<T>(body).value_or(T());
}

std::string sentence_of(std::string_view message) {
  constexpr std::size_t most_characters = 300;
  std::string_view rest = message;
  for (std::size_t i = 0; i < most_characters && !rest.empty(); ++i) take_character(rest);
  const std::string_view beginning = message.substr(0, message.size() - rest.size());
  return std::string(trim(beginning).empty() ? "The request was refused" : beginning);
}

bool is_code(std::string_view code) {
  const auto is_letter = [](char c) { return to_ascii_lower(c) >= 'a' && to_ascii_lower(c) <= 'z'; };
  return code.size() <= 8 && std::ranges::all_of(code, [&](char c) { return is_ascii_digit(c) || is_letter(c); });
}

bool is_hint(std::string_view hint) {
  const auto fits = [](char c) { return (c >= 'a' && c <= 'z') || c == '_'; };
  return !hint.empty() && hint.size() <= 40 && std::ranges::all_of(hint, fits);
}

std::string_view hint_for(std::uint16_t status) {
  switch (status) {
    case 401:
      return "session_expired";
    case 403:
      return "not_admin";
    case 404:
      return "device_not_found";
    case 405:
      return "read_only";
    case 409:
      return "changed";
    default:
      return "refused";
  }
}

}  // namespace

SaasError saas_unavailable_error() {
  return {unavailable, std::nullopt, 0};
}

SaasError saas_invalid_input_error(std::string_view message) {
  return {std::string(message), "22023", 400};
}

void require_input(bool condition, std::string_view message) {
  if (!condition) throw saas_invalid_input_error(message);
}

SaasError saas_refusal(std::uint16_t status, BytesView body) {
  auto error = read_error<ApiError>(body);
  if (error.code && !is_code(*error.code)) error.code.reset();
  return {sentence_of(error.message.value_or("")), std::move(error.code), status};
}

AdminError::AdminError(std::uint16_t status, std::string_view code, std::string_view message)
    : EngineError(std::string(json::write(StatusReply{status, std::string(code), std::string(message)}).view())),
      code(code),
      message(message),
      status(status) {}

AdminError admin_offline_error() {
  return {0, "offline", unavailable};
}

AdminError admin_refusal(std::uint16_t status, BytesView body) {
  const auto error = read_error<AdminApiError>(body);
  const bool has_hint = error.hint && is_hint(*error.hint);
  return {status, has_hint ? *error.hint : hint_for(status), sentence_of(error.message.value_or(""))};
}

}  // namespace zelto::backend
