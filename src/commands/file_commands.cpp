#include <filesystem>

#include "commands/families.hpp"
#include "features/files/file_owner_registry.hpp"

namespace zelto::commands {
namespace {

using features::require_file_transfer_permission;

std::string absolute_path(const CommandArgs& args, std::string_view otherwise) {
  auto path = args.get<std::string>("path");
  require(std::filesystem::path(path).is_absolute(), otherwise);
  return path;
}

Awaitable<session::FileTransferStatus> remote_file_status(const EngineCore& core, const CommandArgs& args) {
  const auto owner = co_await require_file_transfer_permission(core, arg_uuid(args, "consent"));
  co_return owner->file_transfer_status();
}

Awaitable<> remote_file_send(const EngineCore& core, const CommandArgs& args) {
  const auto owner = co_await require_file_transfer_permission(core, arg_uuid(args, "consent"));
  owner->check_can_send_file();
  co_await owner->files_command_offer(absolute_path(args, "Choose a file to send"));
}

Awaitable<std::string> remote_file_pending(const EngineCore& core, const CommandArgs& args) {
  const auto owner = co_await require_file_transfer_permission(core, arg_uuid(args, "consent"));
  co_return owner->accept_file_offer(arg_uuid(args, "id"));
}

Awaitable<> remote_file_accept(const EngineCore& core, const CommandArgs& args) {
  const auto owner = co_await require_file_transfer_permission(core, arg_uuid(args, "consent"));
  const Uuid id = arg_uuid(args, "id");
  owner->accept_file_offer(id);
  co_await owner->files_command_answer(id, absolute_path(args, "Choose where to save the received file"));
}

Awaitable<> remote_file_cancel(const EngineCore& core, const CommandArgs& args) {
  const auto owner = co_await require_file_transfer_permission(core, arg_uuid(args, "consent"));
  owner->cancel_file_transfer(arg_uuid(args, "id"));
}

constexpr Command table[] = {
    command<remote_file_accept>("remote_file_accept"),   command<remote_file_cancel>("remote_file_cancel"),
    command<remote_file_pending>("remote_file_pending"), command<remote_file_send>("remote_file_send"),
    command<remote_file_status>("remote_file_status"),
};

}  // namespace

const CommandFamily file_commands = table;

}  // namespace zelto::commands
