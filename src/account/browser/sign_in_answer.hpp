#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/secret.hpp"

namespace zelto::account {

/// What the identity service says in the address by which it calls the application back.
struct SignInAnswer {
  SecretText state;
  std::optional<SecretText> code;
  std::string error;  // the service's own words, perhaps none
};

/// Only for addresses that begin as ours does: "This is not a Zelto Remote sign-in answer".
SignInAnswer parse_app_sign_in_answer(std::string_view address);

/// The application's own address for sign-ins.
std::string app_callback_address();

}  // namespace zelto::account
