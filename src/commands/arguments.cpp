/*
 * Parses a command's argument text into a map of undecoded values and looks keys up in it.
 */
#include "commands/arguments.hpp"

#include <fmt/format.h>

#include "base/text.hpp"

namespace zelto::commands {
namespace {

/// "app_callback" becomes "appCallback".
std::string camel_case(std::string_view key) {
  std::string spelling;
  bool begins_word = false;
  for (const char c : key) {
    // Only a lower-case ASCII letter after an underscore is raised, by 32 from 'a' (97) to 'A'
    // (65); "a_1" just becomes "a1".
    if (c != '_') spelling.push_back(begins_word && c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c);
    begins_word = c == '_';
  }
  return spelling;
}

}  // namespace

json::Held CommandArgs::find(std::string_view key) const {
  auto found = values_.find(key);
  if (found == values_.end()) found = values_.find(camel_case(key));
  return found == values_.end() ? json::Held{as_bytes("null")} : found->second;
}

void CommandArgs::refuse(std::string_view key) {
  throw EngineError(fmt::format("Missing or invalid argument: {}", key));
}

CommandArgs parse_command_arguments(SecretText text) {
  require(text.size() <= largest_command_arguments, "The command arguments are too large");
  if (trim(text).empty()) text = SecretText("{}");
  CommandArgs args;
  // The text is stored before it is parsed, and the parser reads the stored copy, so a value that
  // refers to its bytes does not outlive them while the arguments exist.
  args.text_ = std::move(text);
  try {
    args.values_ = json::read<decltype(args.values_)>(args.text_.bytes());
  } catch (const json::Error&) {
    throw EngineError("The command arguments must be a JSON object");
  }
  return args;
}

}  // namespace zelto::commands
