#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/secret.hpp"

namespace zelto::platform {

/// The password by which a local X server knows its clients.
struct X11Password {
  std::string kind;
  SecretBytes data;
};

/// Looks it up in a file such as `Xauthority(7)` describes, by the server's number. Nothing when there is none.
std::optional<X11Password> x11_password_of(const std::filesystem::path& authority, std::string_view server_number);

}  // namespace zelto::platform
