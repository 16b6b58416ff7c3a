/*
 * Sends and lists the chat messages of one session, which both commands first look up by its id.
 */
#include "commands/families.hpp"
#include "features/chat/chat.hpp"
#include "session/requests/session_lookup.hpp"

namespace zelto::commands {
namespace {

Awaitable<> remote_chat_send(const EngineCore& core, const CommandArgs& args) {
  auto session = co_await session::resolve_chat_session(core, arg_uuid(args, "session"));
  // The text is read after the session has been resolved, so an invalid session id is reported
  // ahead of a missing text.
  co_await features::send_chat_message(std::move(session), args.get<std::string>("text"));
}

Awaitable<std::vector<session::ChatMessage>> remote_chat_messages(const EngineCore& core, const CommandArgs& args) {
  const auto session = co_await session::resolve_chat_session(core, arg_uuid(args, "session"));
  co_return session->part<features::Chat>()->messages();
}

constexpr Command table[] = {
    command<remote_chat_messages>("remote_chat_messages"),
    command<remote_chat_send>("remote_chat_send"),
};

}  // namespace

const CommandFamily chat_commands = table;

}  // namespace zelto::commands
