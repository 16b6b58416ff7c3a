#pragma once

#include <deque>
#include <optional>
#include <string>

#include "features/files/file_transfer.hpp"
#include "features/files/outgoing_file.hpp"
#include "features/files/record_output.hpp"

namespace zelto::features {

/// Sends one file after another. Belongs to the thread of its owner, which it keeps busy with the disk and never with
/// the network. What the other computer may not say is thrown as an `EngineError`.
class FileSender {
public:
  explicit FileSender(const FileRecordOutput& output) : output_(output) {}

  /// Of the last file, if there was one.
  const std::optional<FileTransfer>& transfer() const { return transfer_; }
  bool sends(const Uuid& id) const { return work_ && transfer_->id == id; }

  /// Takes a file that the person chose. Throws an `EngineError` when it can't be sent.
  void begin(const std::string& path, Instant now);

  /// Proposes the file to the other computer. On a new connection that is done again for the one under way.
  void propose(Instant now);
  void pause();

  /// Ends what was cancelled or lasts too long, and sends what may be sent. False while only room is missing.
  bool proceed(Instant now);
  std::optional<Instant> deadline() const;

  // What the other computer says:
  void on(const Uuid& id, const wire::file::Accept& accept, Instant now);
  void on(const Uuid& id, const wire::file::Ack& ack, Instant now);
  void on(const Uuid& id, const wire::file::Confirm& confirm);
  void on_end(const Uuid& id);

private:
  /// What is needed until the file has arrived.
  struct Work {
    OutgoingFile file;
    Instant offered_at;
    Instant progress_at = offered_at;
    /// How things stood after each chunk, from the last acknowledged one on.
    std::deque<TransferState> checkpoints{TransferState(file.size(), offered_at)};
    bool is_accepted = false;   // on this connection
    bool sent_digest = false;   // on this connection
    bool was_complete = false;  // on any
  };

  bool is_late(Instant now) const;
  bool send_content(Instant now);
  void send_digest(Instant now);
  void end(TransferPhase outcome, std::string message);
  void give_up(std::string message);
  bool knows(const Uuid& id, const char* sentence) const;

  const FileRecordOutput& output_;
  std::optional<FileTransfer> transfer_;
  std::optional<Work> work_;
  Recent<Uuid> ended_;  // the other side may not have heard of it yet
};

}  // namespace zelto::features
