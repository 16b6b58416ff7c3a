#pragma once

namespace zelto::net {

/// Whether a service only says that it cannot answer at the moment.
constexpr bool is_passing(int status) {
  return status == 408 || status == 429 || status >= 500;
}

}  // namespace zelto::net
