#include "backend/rollout_token.hpp"

#include <algorithm>

#include "backend/record_codec.hpp"
#include "base/deployment.hpp"
#include "base/text.hpp"

namespace zelto::backend {

bool is_rollout_token(std::string_view text) {
  const auto is_allowed = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || is_ascii_digit(c) || c == '-' || c == '_';
  };
  return text.size() >= 20 && text.size() <= 100 && text.starts_with(deployment().token_prefix) &&
         std::ranges::all_of(text, is_allowed);
}

SecretText decode_rollout_token(BytesView body) {
  SecretText token = decode_json_string(body);
  if (token.size() > 100 || !token.view().starts_with(deployment().token_prefix)) throw json::Error("no token");
  return token;
}

}  // namespace zelto::backend
