/*
 * Passes AI requests to `upkeep`, with the address and model taken from each call's own arguments.
 */
#include "commands/families.hpp"
#include "upkeep/assistant.hpp"

namespace zelto::commands {
namespace {

Awaitable<upkeep::AiConnection> ai_connect(const CommandArgs& args) {
  // Read before the call because the evaluation order of call arguments is open; a missing
  // `address` is thus reported ahead of a missing `model`.
  SecretText address = arg_text(args, "address");
  return upkeep::connect_ai(std::move(address), arg_text(args, "model"));
}

Awaitable<SecretText> ai_ask(const CommandArgs& args) {
  SecretText address = arg_text(args, "address");
  upkeep::AiQuestion question{.model = arg_text(args, "model"),
                              .system = arg_text(args, "system"),
                              .prompt = arg_text(args, "prompt"),
                              .image = arg_optional_text(args, "image")};
  return upkeep::ask_ai(std::move(address), std::move(question));
}

constexpr Command table[] = {command<ai_connect>("ai_connect"), command<ai_ask>("ai_ask")};

}  // namespace

const CommandFamily assistant_commands = table;

}  // namespace zelto::commands
