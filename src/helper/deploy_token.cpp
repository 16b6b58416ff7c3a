#include "helper/deploy_token.hpp"

#include "backend/rollout_token.hpp"
#include "base/error.hpp"
#include "base/text.hpp"
#include "platform/secret_input.hpp"

namespace zelto::helper {
namespace {

constexpr std::string_view on_command_line =
    "The deploy token is not accepted on the command line (other users could read it in the process list). "
    "Set ZELTO_DEPLOY_TOKEN or pipe the token in: printf '%s\\n' \"$TOKEN\" | zelto-remote --signin-enroll";
constexpr std::string_view missing =
    "The deploy token is missing: set ZELTO_DEPLOY_TOKEN or pipe the token in on standard input";

}  // namespace

SecretText read_deploy_token(const std::optional<std::string>& command_line_parameter) {
  constexpr std::string_view invalid = "The deploy token is missing or invalid";
  SecretText given = platform::take_from_environment("ZELTO_DEPLOY_TOKEN");
  require(!command_line_parameter, on_command_line);
  require(is_valid_utf8(given), invalid);
  if (trim(given).empty()) {
    constexpr std::size_t longest_line = 512;
    given = require(platform::read_secret_line(longest_line), missing);
    require(is_valid_utf8(given) && !trim(given).empty(), missing);
  }
  const std::string_view token = trim(given);
  require(backend::is_rollout_token(token), invalid);
  return SecretText(token);
}

}  // namespace zelto::helper
