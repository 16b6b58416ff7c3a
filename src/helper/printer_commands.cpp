#include <fmt/format.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <system_error>

#include "base/error.hpp"
#include "base/product.hpp"
#include "helper/commands.hpp"
#include "helper/printer_files.hpp"
#include "helper/protected_files.hpp"
#include "platform/folders.hpp"
#include "platform/programs.hpp"
#include "platform/system_files.hpp"

namespace zelto::helper {
namespace {

namespace fs = std::filesystem;

constexpr const char* unchanged = "The printer could not be changed";
constexpr const char* printer_program_path = "/usr/lib/cups/backend/zelto-remote";

const char* queue() {
  return product::printer_queue.data();
}

/// Asks the print service.
bool change_printer(platform::CommandLine arguments) try {
  arguments.insert(arguments.begin(), "lpadmin");
  return platform::run_program(arguments, std::chrono::seconds(60), 0).exit_code == 0;
} catch (const platform::ProgramError&) {
  throw EngineError("Windows PowerShell could not be started");
}

/// As a shell reads a text without changing anything in it.
std::string quoted_for_shell(std::string_view text) {
  std::string quoted = "'";
  for (const char character : text) quoted += character == '\'' ? "'\\''" : std::string(1, character);
  return quoted + '\'';
}

}  // namespace

void install_printer(const Parameter&) {
  const fs::path folder = platform::print_spool_folder();
  create_data_folder();
  require(platform::open_to_everybody(folder), unchanged);

  const std::string program = fmt::format(printer_program, fmt::arg("folder", quoted_for_shell(folder.native())));
  require(publish_file(printer_program_path, program) && platform::keep_program_for_system(printer_program_path),
          unchanged);

  const fs::path description = platform::program_data_folder() / "printer.ppd";
  require(publish_file(description, printer_description_file), unchanged);
  const bool is_changed = change_printer({"-p", queue(), "-E", "-v", "zelto-remote:/", "-P", description, "-D",
                                          std::string(product::printer_description), "-o", "printer-is-shared=false",
                                          "-o", "printer-error-policy=abort-job"});
  std::error_code ignored;
  fs::remove(description, ignored);
  require(is_changed, unchanged);
}

void remove_printer(const Parameter&) {
  // The print service writes this file when it takes a printer, and deletes it with the printer.
  const fs::path taken = fmt::format("/etc/cups/ppd/{}.ppd", queue());
  if (fs::exists(taken)) change_printer({"-x", queue()});
  std::error_code ignored;
  fs::remove(printer_program_path, ignored);
  fs::remove_all(platform::print_spool_folder(), ignored);
  require(!fs::exists(taken), unchanged);
}

}  // namespace zelto::helper
