/*
 * Passes requests from the application and the connections to the owner as commands in a bounded
 * queue, and answers questions about status from a guarded copy that the owner replaces through
 * show. A request that needs an outcome carries a one-shot reply, and ask suspends until that is
 * used or dropped. What is checked here against the copy can change before the command is taken,
 * so the owner's answer decides.
 */
#include "features/files/file_owner_handle.hpp"

#include "features/files/record_output.hpp"

namespace zelto::features {
namespace {

constexpr const char* owner_closed = "The file owner closed";

/// The transfer with this id, if it goes on.
FileTransfer* find(std::optional<FileTransfer>& transfer, const Uuid& id) {
  // The pointer leads into the caller's optional, so it holds only while the status stays locked.
  return transfer && transfer->id == id && is_active(transfer->phase) ? &*transfer : nullptr;
}

}  // namespace

/// Never throw while holding the result.
async::Guarded<FileOwnerHandle::Shown>::Access FileOwnerHandle::status() {
  require(permission_is_active(), "File permission has expired");
  return shown_.lock("File status is unavailable");
}

session::FileTransferStatus FileOwnerHandle::file_transfer_status() {
  const auto shown = status();
  return {shown->connected, shown->incoming, shown->outgoing, shown->message};
}

void FileOwnerHandle::check_can_send_file() {
  // A copy, so the lock is released before either check can throw.
  const session::FileTransferStatus status = file_transfer_status();
  require(status.connected, "Wait for the encrypted file channel");
  require(!status.outgoing || !is_active(status.outgoing->phase), "One outgoing file can be transferred at a time");
}

std::string FileOwnerHandle::accept_file_offer(const Uuid& transfer) {
  const auto find_name = [&]() -> std::optional<std::string> {
    const auto shown = status();
    const FileTransfer* const offered = find(shown->incoming, transfer);
    // A cancelled offer keeps its phase until the owner takes note, so the flag is asked as well.
    const bool waits = offered != nullptr && offered->phase == TransferPhase::offered && !offered->cancel.is_raised();
    return waits ? std::optional(offered->name) : std::nullopt;
  };
  return require(find_name(), "This offer is no longer waiting");
}

void FileOwnerHandle::cancel_file_transfer(const Uuid& transfer) {
  const auto find_flag = [&]() -> std::optional<async::StopFlag> {
    const auto shown = status();
    const FileTransfer* found = find(shown->incoming, transfer);
    if (found == nullptr) found = find(shown->outgoing, transfer);
    return found != nullptr ? std::optional(found->cancel) : std::nullopt;
  };
  // The flag comes first because the command names no transfer. With a full queue the caller gets
  // an error, though the cancellation already stands.
  require(find_flag(), "This transfer is already finished").raise();
  send_file_owner_command(file_command::CancelTransfer{});
}

void FileOwnerHandle::send_file_owner_command(FileOwnerCommand command) const {
  require(permission_is_active(), "File permission has expired");
  require(commands_.try_send(std::move(command)) == async::Sent::yes, "The file owner is busy or closed");
}

async::Awaitable<> FileOwnerHandle::ask(FileOwnerCommand question, async::Answer<file_command::Answer> answer) const {
  send_file_owner_command(std::move(question));
  const auto outcome = require(co_await answer.receive(), owner_closed);
  if (!outcome) throw outcome.error();
}

async::Awaitable<> FileOwnerHandle::files_command_offer(std::string path) {
  auto [reply, answer] = async::make_one_shot<file_command::Answer>();
  co_await ask(file_command::SendFile{std::move(path), std::move(reply)}, std::move(answer));
}

async::Awaitable<> FileOwnerHandle::files_command_answer(Uuid transfer, std::string destination) {
  auto [reply, answer] = async::make_one_shot<file_command::Answer>();
  co_await ask(file_command::AcceptOffer{transfer, std::move(destination), std::move(reply)}, std::move(answer));
}

FileTransportAttachment FileOwnerHandle::attach_file_transport() {
  auto records = async::make_queue<SecretBytes>(FileRecordOutput::capacity);
  // The first number is 1, and a number is spent even if the command cannot be sent.
  const std::uint64_t generation = ++last_generation_;
  send_file_owner_command(file_command::AttachTransport{std::move(records.sender), generation});
  return {std::move(records.receiver), generation};
}

void FileOwnerHandle::report_file_transport_lost(std::string message) const noexcept {
  // The result is ignored, so a full or closed queue loses this report.
  commands_.try_send(file_command::TransportFailed{std::move(message)});
}

void FileOwnerHandle::show(Shown shown) {
  const auto status = shown_.lock("File status is unavailable");
  // The old status moves into the parameter, which is destroyed after the lock is released.
  std::swap(*status, shown);
}

}  // namespace zelto::features
