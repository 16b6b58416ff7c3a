#pragma once

#include <filesystem>
#include <string_view>
#include <system_error>

namespace zelto::platform {

/// Where the service of the helper program listens to the people who use this computer.
std::filesystem::path helper_socket_path();

/// What became of a request to that service, which never answers.
enum class Knock { sent, broken, nobody_there };

/// Blocks for a moment at most. `failure` says why nobody is there.
Knock ask_helper_service(std::string_view request, std::error_code& failure);

}  // namespace zelto::platform
