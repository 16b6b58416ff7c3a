#pragma once

#include <optional>
#include <string_view>

#include "base/secret.hpp"

namespace zelto::account {

/// The sign-in address with the person's e-mail address filled in, if the hint is one; else the address unchanged.
SecretText add_login_hint(std::string_view address, std::optional<std::string_view> hint);

}  // namespace zelto::account
