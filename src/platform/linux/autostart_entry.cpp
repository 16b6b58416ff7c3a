#include "platform/linux/autostart_entry.hpp"

#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::platform {
namespace {

bool is_supported(std::string_view word) {
  if (!is_valid_utf8(word)) return false;
  while (!word.empty()) {
    const char32_t character = take_character(word);
    if (is_control(character) || character == '"') return false;
  }
  return true;
}

/// The desktop undoes three things, one after another: backslashes of the file, those of the command, and "%".
std::string quote(std::string_view word) {
  std::string text = "\"";
  for (const char character : word) {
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

std::string autostart_entry(const CommandLine& command) {
  std::string entry = "[Desktop Entry]\nType=Application\nName=Zelto Remote\nExec=";
  for (const std::string& word : command) {
    if (!is_supported(word)) throw EngineError("Unsupported install path");
    entry += quote(word) + ' ';
  }
  return entry.append(autostart_argument) + '\n';
}

}  // namespace zelto::platform
