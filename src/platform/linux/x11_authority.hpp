#pragma once

#include <filesystem>
#include <string>

#include "base/secret.hpp"

namespace zelto::platform {

/// The password by which a local X server knows its clients; empty when it wants none.
struct X11Password {
  std::string kind;
  SecretBytes data;
};

/// Looks it up in a file such as `Xauthority(7)` describes, by the server's number.
X11Password x11_password_of(const std::filesystem::path& authority, std::string_view server_number);

}  // namespace zelto::platform
