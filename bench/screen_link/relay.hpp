#pragma once

#include <string>
#include <vector>

#include "wire/service_records.hpp"

namespace zelto::screen_link {

/// What a session gets to know of its relay, if it has one.
inline std::vector<wire::IceServer> relay_servers(const std::string& url) {
  if (url.empty()) return {};
  return {{{url}, SecretText("user"), SecretText("secret")}};
}

}  // namespace zelto::screen_link
