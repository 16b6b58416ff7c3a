#pragma once

#include <optional>
#include <string>

#include "backend/record_codec.hpp"

// How the data service words its refusals.
namespace zelto::backend {

struct ApiError {
  std::optional<std::string> code;
  std::optional<std::string> message;
};
constexpr auto json_record(json::Tag<ApiError>) {
  return json::record(json::field("code", &ApiError::code), json::field("message", &ApiError::message));
}

/// The device administration names its reasons in the hint.
struct AdminApiError {
  std::optional<std::string> message;
  std::optional<std::string> hint;
};
constexpr auto json_record(json::Tag<AdminApiError>) {
  return json::record(json::field("message", &AdminApiError::message), json::field("hint", &AdminApiError::hint));
}

inline constexpr Decoder<ApiError> decode_api_error = json::read;
inline constexpr Decoder<AdminApiError> decode_admin_api_error = json::read;

}  // namespace zelto::backend
