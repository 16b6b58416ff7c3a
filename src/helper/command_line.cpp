#include "helper/command_line.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <exception>
#include <string_view>

#include "backend/service_config.hpp"
#include "base/error.hpp"
#include "base/product.hpp"
#include "helper/commands.hpp"
#include "platform/message.hpp"

namespace zelto::helper {
namespace {

void print_version(const Parameter&) {
  platform::write_message(stdout, fmt::format("Zelto Remote {}", product::version));
}

void validate_embedded_service(const Parameter&) {
  backend::built_in_service_config();
  platform::write_message(stdout, "PASS: embedded public service configuration validated");
}

struct Command {
  std::string_view name;
  void (*run)(const Parameter&);
};

constexpr Command commands[] = {
    {"--version", print_version},
    {"--validate-embedded-service", validate_embedded_service},
    {"--signin-host", run_signin_host},
    {"--signin-service", run_signin_service},
    {"--signin-install", install_signin_access},
    {"--signin-provision", provision_signin_identity},
    {"--signin-enroll", enroll_signin_access},
    {"--signin-update", update_signin_access},
    {"--signin-remove", remove_signin_access},
    {"--printer-install", install_printer},
    {"--printer-remove", remove_printer},
};

void run_command(const std::string& name, const Parameter& parameter) {
  const auto* const command = std::ranges::find(commands, name, &Command::name);
  if (command != std::end(commands)) return command->run(parameter);
  if (name.starts_with("--signin-")) return refuse_signin_command(parameter);
  throw EngineError(fmt::format("Unknown command: {}", name));
}

}  // namespace

int run_command_line(std::span<const std::string> arguments) try {
  require(arguments.size() > 1, "Zelto Remote helper: started by Zelto Remote; nothing to do.");
  run_command(arguments[1], arguments.size() > 2 ? Parameter(arguments[2]) : std::nullopt);
  return 0;
} catch (const std::exception& failure) {
  platform::write_message(stderr, failure.what());
  return 2;
}

}  // namespace zelto::helper
