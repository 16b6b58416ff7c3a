/*
 * Answers the command line options that need no window and turns each into an exit code. Only the
 * argument after the program's name is looked at. The version is printed at once, while validation
 * reads a configuration from standard input, parses it and reports the outcome. Code 0 stands for
 * success and 2 for input that cannot be read or parsed.
 */
#include "engine/headless.hpp"

#include <fmt/format.h>

#include <cstdio>
#include <string>

#include "backend/service_config.hpp"
#include "base/error.hpp"
#include "base/product.hpp"
#include "platform/message.hpp"

namespace zelto::engine {
namespace {

int print_version() {
  platform::write_message(stdout, fmt::format("Zelto Remote {}", product::version));
  return 0;
}

/// One byte more than a configuration may have, so that a longer one is still seen as too long.
std::optional<std::string> read_standard_input() {
  std::string text(backend::largest_service_config + 1, '\0');
  // The text shrinks to the bytes that were read, so empty input becomes an empty string for the
  // parser and not a read failure.
  text.resize(std::fread(text.data(), 1, text.size(), stdin));
  if (std::ferror(stdin) != 0) return std::nullopt;
  return text;
}

int validate_public_config() {
  const auto text = read_standard_input();
  if (!text) {
    platform::write_message(stderr, "Cannot read public service configuration");
    return 2;
  }
  try {
    backend::parse_public_service_config(*text);
  } catch (const EngineError& failure) {
    platform::write_message(stderr, failure.what());
    return 2;
  }
  platform::write_message(stdout, "PASS: public service configuration and authority keys validated");
  return 0;
}

}  // namespace

std::optional<int> run_command_line(std::span<const std::string_view> arguments) {
  if (arguments.size() < 2) return std::nullopt;
  if (arguments[1] == "--version") return print_version();
  if (arguments[1] == "--validate-public-config") return validate_public_config();
  return std::nullopt;
}

}  // namespace zelto::engine
