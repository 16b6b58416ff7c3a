#include <cstdlib>

#include "base/text.hpp"
#include "commands/arguments.hpp"

namespace {

template <class Getter>
void ask(const zelto::commands::CommandArgs& args, Getter getter) {
  try {
    getter(args, "a");
  } catch (const zelto::EngineError&) {
  }
}

}  // namespace

/// Any text gives arguments or a sentence, and so does asking them for a value of any kind.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto::commands;
  const std::string_view text = zelto::as_text({data, size});
  if (!zelto::is_valid_utf8(text)) return 0;
  try {
    const CommandArgs args = parse_command_arguments(zelto::SecretText(text));
    ask(args, arg_optional_text);
    ask(args, arg_optional_bool);
    ask(args, arg_u16);
    ask(args, arg_uuid_list);
    ask(args, arg_registration_ref);
    ask(args, arg_decision);
    ask(args, arg_drawing_message);
  } catch (const zelto::EngineError&) {
  }
  return 0;
}
