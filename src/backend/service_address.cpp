#include "backend/service_address.hpp"

#include <algorithm>

#include "base/deployment.hpp"
#include "base/encoding.hpp"

namespace zelto::backend {

bool is_https_origin(const net::Url& url) {
  return url.scheme() == "https" && url.host() && url.username().empty() && url.password().empty() && !url.query() &&
         !url.fragment() && (url.path().empty() || url.path() == "/");
}

bool is_public_service_key(std::string_view key) {
  constexpr std::size_t longest_key = 16'384;
  if (key.empty() || key.size() > longest_key || key.starts_with(deployment().secret_key_prefix)) return false;
  const auto fits_header = [](char c) { return static_cast<unsigned char>(c) >= 0x20 && c != 0x7f; };
  if (!std::ranges::all_of(key, fits_header)) return false;
  const json::Value claims = read_token_claims(key);
  const auto role = claims["role"].text();
  return !role || role == "anon";
}

json::Value read_token_claims(std::string_view token) {
  const std::size_t begin = token.find('.');
  if (begin == std::string_view::npos) return {};
  std::string_view claims = token.substr(begin + 1);
  claims = claims.substr(0, claims.find('.'));
  const auto text = from_base64(claims, Base64::url_unpadded);
  if (!text) return {};
  return json::try_read<json::Value>(BytesView(*text)).value_or(json::Value());
}

}  // namespace zelto::backend
