#include "platform/linux/autostart_entry.hpp"

#include <fmt/format.h>

#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::platform {
namespace {

bool is_supported(std::string_view path) {
  if (!is_valid_utf8(path)) return false;
  while (!path.empty()) {
    const char32_t character = take_character(path);
    if (is_control(character) || character == '"') return false;
  }
  return true;
}

/// The desktop undoes three things, one after another: backslashes of the file, those of the command, and "%".
std::string quote_program(std::string_view path) {
  std::string text = "\"";
  for (const char character : path) {
    if (character == '\\') {
      text += R"(\\\\)";
    } else if (character == '$' || character == '`') {
      text.append(R"(\\)").push_back(character);
    } else if (character == '%') {
      text += "%%";
    } else {
      text += character;
    }
  }
  return text + '"';
}

}  // namespace

std::string autostart_entry(std::string_view program) {
  if (!is_supported(program)) throw EngineError("Unsupported install path");
  return fmt::format("[Desktop Entry]\nType=Application\nName=Zelto Remote\nExec={} {}\n", quote_program(program),
                     autostart_argument);
}

}  // namespace zelto::platform
