#pragma once

#include <map>
#include <memory>
#include <string>

#include "async/unfinished.hpp"
#include "features/files/file_owner_handle.hpp"
#include "features/files/file_receiver.hpp"
#include "features/files/file_sender.hpp"

namespace zelto::features {

/// Holds the files that a session sends and receives, and talks with the owner at the other side, whatever connection
/// carries that. It blocks for the disk, so it has a thread of its own; only its shell waits.
class FileOwner {
public:
  /// `unfinished` is kept until the last file is deleted or saved.
  explicit FileOwner(std::shared_ptr<FileOwnerHandle> handle, async::Unfinished::Work unfinished = nullptr);
  /// Nobody else takes over its work.
  ~FileOwner();

  void take(FileOwnerCommand command, Instant now);
  void take_saved(std::optional<FileReceiver::Saved> saved);

  /// Does what is due, and lets the application see how things stand.
  void proceed(Instant now);

  /// When to proceed at the latest, if nothing happens.
  Instant next_look(Instant now) const;
  /// A source, while a file is being saved.
  async::Answer<FileReceiver::Saved>& saving() { return receiver_.saving(); }
  /// A source, when the transport ends, or has the room that was missing.
  auto transport_change() const { return offers_.change(needs_room_); }

  /// The session is over. True when nothing is left of its files.
  bool clear_up(Instant now);

private:
  void perform(file_command::AttachTransport command, Instant now);
  void perform(file_command::TransportFailed command, Instant now);
  void perform(file_command::RecordReceived command, Instant now);
  void perform(file_command::SendFile command, Instant now);
  void perform(file_command::AcceptOffer command, Instant now);
  void perform(file_command::CancelTransfer /*command*/, Instant /*now*/) {}
  void read(const wire::FileRecord& record, std::uint64_t generation, Instant now);

  /// Does something on a transport, and gives that up when it fails.
  template <class Work>
  void talk(std::uint64_t generation, Work work);
  void give_up(std::uint64_t generation, std::string_view reason);
  void choose_transports(Instant now);

  const std::shared_ptr<FileOwnerHandle> handle_;
  std::map<std::uint64_t, FileRecordOutput::Transport> transports_;  // by generation

  // Our file goes by the oldest transport. The other side gets its answers where it offered its own. An older engine
  // offers by the newest one, and may go back: we follow once the newer one ends here, too.
  FileRecordOutput offers_, answers_;
  std::optional<file_command::RecordReceived> early_offer_;

  FileSender sender_{offers_};
  FileReceiver receiver_;
  std::string message_;
  bool needs_room_ = false;
};

/// The work of the owner's thread, for as long as the session may go on and then until nothing is left to delete.
async::Awaitable<> run_file_owner(std::shared_ptr<FileOwnerHandle> handle,
                                  async::QueueReceiver<FileOwnerCommand> commands, async::Unfinished::Work unfinished);

}  // namespace zelto::features
