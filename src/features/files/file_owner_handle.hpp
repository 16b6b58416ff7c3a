#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "async/mutex.hpp"
#include "features/files/file_owner_command.hpp"
#include "features/files/file_transfer.hpp"
#include "session/session.hpp"

namespace zelto::features {

/// How a connection carries records for a file owner: what waits here goes to the other computer. It ends when the
/// owner gives the connection up.
struct FileTransportAttachment {
  async::QueueReceiver<SecretBytes> records;
  std::uint64_t generation = 0;
};

/// The way to the owner of a session's files, for everybody else. Usable from every thread, and never waits for the
/// owner's work. Failures are thrown as `EngineError`.
class FileOwnerHandle {
public:
  /// What the application may see, with the flags by which it cancels.
  struct Shown {
    bool connected = false;
    std::string message;
    std::optional<FileTransfer> incoming, outgoing;
  };

  FileOwnerHandle(std::shared_ptr<session::Session> session, async::QueueSender<FileOwnerCommand> commands)
      : session(std::move(session)), commands_(std::move(commands)) {}

  const std::shared_ptr<session::Session> session;
  const async::StopFlag closed;

  bool permission_is_active() const { return !closed.is_raised() && session->may_continue(); }

  // For the application:
  session::FileTransferStatus file_transfer_status();
  void check_can_send_file();
  async::Awaitable<> files_command_offer(std::string path);
  /// The name of an offered file that waits for an answer.
  std::string accept_file_offer(const Uuid& transfer);
  async::Awaitable<> files_command_answer(Uuid transfer, std::string destination);
  void cancel_file_transfer(const Uuid& transfer);

  // For connections:
  FileTransportAttachment attach_file_transport();
  void send_file_owner_command(FileOwnerCommand command) const;
  /// Lets the application see why no connection carries files any more, unless another one does.
  void report_file_transport_lost(std::string message) const noexcept;

  // For the owner:
  void show(Shown shown);

private:
  async::Guarded<Shown>::Access status();
  async::Awaitable<> ask(FileOwnerCommand question, async::Answer<file_command::Answer> answer) const;

  const async::QueueSender<FileOwnerCommand> commands_;
  async::Guarded<Shown> shown_;
  std::atomic<std::uint64_t> last_generation_ = 0;
};

}  // namespace zelto::features
