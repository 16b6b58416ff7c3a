#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/one_shot.hpp"
#include "features/files/file_transfer.hpp"
#include "features/files/incoming_file.hpp"
#include "features/files/record_output.hpp"

namespace zelto::features {

/// Receives one file after another, each into a place that the person at this computer chose. Belongs to the thread of
/// its owner. What the other computer may not say is thrown as an `EngineError`.
class FileReceiver {
public:
  /// A file that was checked and saved beside everything else, which can take minutes. With a sentence when it failed.
  struct Saved {
    std::unique_ptr<IncomingFile> file;
    std::optional<std::string> failure;
  };

  FileReceiver(const FileRecordOutput& output, std::function<bool()> may_go_on)
      : output_(output), may_go_on_(std::move(may_go_on)) {}
  /// What is not saved by then will not be.
  ~FileReceiver();

  /// Of the last file, if there was one.
  const std::optional<FileTransfer>& transfer() const { return transfer_; }

  /// Makes a place for the file that the other computer offers. Throws an `EngineError` when that can't be.
  void accept(const Uuid& id, const std::string& destination, Instant now);

  /// Tells the other computer from where on the content is wanted.
  void request_content(Instant now);

  /// On a new connection the other computer has as long as before to go on.
  void resume(Instant now) {
    active_at_ = now;
    is_offered_ = false;
  }
  void pause();

  /// Ends what was cancelled or lasts too long, and deletes what could not be deleted before.
  void proceed(Instant now);
  std::optional<Instant> deadline() const;

  /// A source, while a file is being saved.
  async::Answer<Saved>& saving() { return saving_; }
  void on_saved(std::optional<Saved> saved);

  /// Gives up the file under way, unless it is being saved. What can't be deleted now is still to be.
  void stop();
  bool must_clean_up() const { return !leftovers_.empty(); }

  // What the other computer says:
  void on(const Uuid& id, const wire::file::Offer& offer, Instant now);
  void on(const Uuid& id, const wire::file::Data& data, Instant now);
  void on(const Uuid& id, const wire::file::Digest& digest, Instant now);
  void on_end(const Uuid& id);

private:
  /// A file that is over, as the other side knows it.
  struct Ended {
    Uuid id;
    std::string name;
    std::uint64_t size;
    std::optional<Digest> saved;
  };

  bool is_active() const { return transfer_ && session::is_active(transfer_->phase); }
  bool receives(const Uuid& id) const { return is_active() && transfer_->id == id; }
  bool is_same_file(const wire::file::Offer& offer) const;
  void answer_again(const Ended& ended, const wire::file::Offer& offer) const;
  std::optional<Instant> transfer_deadline() const;
  bool knows(const Uuid& id, const char* sentence) const;
  void give_up(std::string message, const wire::file::Message& word);
  void end(TransferPhase outcome, std::string message, std::optional<Digest> saved = std::nullopt);
  void let_go(std::unique_ptr<IncomingFile> file);

  const FileRecordOutput& output_;
  const std::function<bool()> may_go_on_;
  std::optional<FileTransfer> transfer_;
  std::unique_ptr<IncomingFile> file_;  // from its acceptance until it is being saved
  Instant offered_at_{}, active_at_{};
  bool is_offered_ = false;  // on this connection

  async::Answer<Saved> saving_;
  Digest saved_content_{};
  std::optional<std::string> withdrawn_;  // why it should not be saved any more

  Recent<Ended> ended_;
  std::vector<std::unique_ptr<IncomingFile>> leftovers_;
  Instant next_cleanup_{};
};

}  // namespace zelto::features
