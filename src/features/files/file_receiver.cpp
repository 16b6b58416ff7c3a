/*
 * Receives one offered file at a time. An offer fills `transfer_`, `accept` opens a partial file
 * as `file_`, and `request_content` tells the sender where to go on. Chunks are written and
 * acknowledged as they come, until the sender's digest moves the file into a blocking job that
 * checks and publishes it. The owner waits on `saving_` and hands the result to `on_saved`.
 * Finished transfers stay in `ended_` to answer repeated offers, and partial files that could not
 * be deleted wait in `leftovers_`. Nothing here has a timer, so the owner must call `proceed` when
 * `deadline` is reached.
 */
#include "features/files/file_receiver.hpp"

#include <chrono>

#include "async/blocking.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace file = wire::file;

constexpr Duration time_to_decide = 90s, between_cleanups = 500ms;
constexpr const char* cancelled_here = "Declined or cancelled locally";

/// Checks and names a file on a thread that may take its time.
async::Answer<FileReceiver::Saved> save(std::unique_ptr<IncomingFile> incoming, const Digest& content, Instant now,
                                        std::function<bool()> may_go_on) {
  auto [reply, answer] = async::make_one_shot<FileReceiver::Saved>();
  struct Job {
    FileReceiver::Saved result;
    async::Reply<FileReceiver::Saved> reply;
  };
  // Shared, so that the lambda stays copyable although the job holds a `unique_ptr`. The file sits
  // in the result from the start and so goes back to the owner after a failure too.
  const auto job = std::make_shared<Job>(Job{{std::move(incoming), std::nullopt}, std::move(reply)});
  async::run_blocking([job, content, now, may_go_on = std::move(may_go_on)] {
    try {
      job->result.file->commit(content, now, may_go_on);
    } catch (const std::exception& error) {
      job->result.failure = error.what();
    }
    job->reply.send(std::move(job->result));
  });
  // A structured binding is not moved implicitly on return, hence the explicit move.
  return std::move(answer);
}

}  // namespace

FileReceiver::~FileReceiver() {
  if (transfer_) transfer_->cancel.raise();
}

// Leaves the phase at `offered` and sends nothing; `request_content` has to follow. The limit
// matches `transfer_deadline`: an offer made at second 10 can be accepted until just before second
// 100, when `proceed` would end it.
void FileReceiver::accept(const Uuid& id, const std::string& destination, Instant now) {
  require(leftovers_.empty(), "Previous partial-file cleanup must finish first");
  require(receives(id) && transfer_->phase == TransferPhase::offered && !transfer_->cancel.is_raised(),
          "This file offer is no longer waiting");
  require(now - offered_at_ < time_to_decide, "The file offer expired");
  require(output_.is_connected(), "Wait for the encrypted file channel");
  auto created = std::make_unique<IncomingFile>(destination, transfer_->size, now);
  // Asked again because creating the file may have taken a while. The new file goes through
  // `let_go`, so that a failed deletion is retried and not forgotten.
  if (!may_go_on_() || transfer_->cancel.is_raised()) {
    let_go(std::move(created));
    throw EngineError("File permission expired during selection");
  }
  file_ = std::move(created);
}

// Needs both `transfer_` and `file_`. The offset and digest sent here let the sender check that
// both sides hold the same beginning before it goes on.
void FileReceiver::request_content(Instant now) {
  active_at_ = now;
  // The other side takes one answer for each offer, and offers again as soon as it is here.
  transfer_->phase = is_offered_ ? TransferPhase::transferring : TransferPhase::paused;
  if (!is_offered_) return;
  output_.send(transfer_->id, file::Accept{file_->state().accepted(), file_->state().digest()});
}

void FileReceiver::pause() {
  // Without `file_` the phase must stay: an undecided offer has to remain `offered` for `accept`,
  // and a file being saved does not need the connection.
  if (is_active() && file_) transfer_->phase = TransferPhase::paused;
}

std::optional<Instant> FileReceiver::transfer_deadline() const {
  // A file being saved has no deadline, which also keeps `proceed` from ending it under the
  // running job.
  if (!is_active() || saving_) return std::nullopt;
  if (!file_) return offered_at_ + time_to_decide;
  const Instant end = offered_at_ + TransferState::lifetime;
  // Silence counts only while connected. Without a connection just the overall lifetime, measured
  // from the first offer, limits the wait.
  return output_.is_connected() ? std::min(end, active_at_ + TransferState::longest_pause) : end;
}

std::optional<Instant> FileReceiver::deadline() const {
  const auto end = transfer_deadline();
  if (leftovers_.empty()) return end;
  return end ? std::min(*end, next_cleanup_) : next_cleanup_;
}

void FileReceiver::proceed(Instant now) {
  if (const auto end = transfer_deadline()) {
    if (transfer_->cancel.is_raised()) {
      give_up(cancelled_here, file::Cancel{});
    } else if (now >= *end) {
      give_up("The file transfer deadline expired", file::Decline{file::Decline::expired});
    }
  }
  if (leftovers_.empty() || now < next_cleanup_) return;
  std::erase_if(leftovers_, [](const auto& leftover) { return leftover->discard(); });
  // Sets the pace of retries: if a deletion fails at 1000 ms, the next attempt comes at 1500 ms at
  // the earliest, and `deadline` reports that time.
  next_cleanup_ = now + between_cleanups;
}

void FileReceiver::on_saved(std::optional<Saved> saved) {
  saving_ = {};
  // An empty answer means that the job ended without a result, and is treated as a failure.
  if (!saved) saved.emplace(Saved{nullptr, "The file operation was cancelled"});
  if (saved->file) let_go(std::move(saved->file));
  // Success is looked at first: a cancellation that came too late to stop the job does not turn a
  // saved file into a failed one.
  if (!saved->failure) {
    transfer_->offset = transfer_->size;
    end(TransferPhase::complete, "Saved locally; SHA-256 and actual file bytes verified", saved_content_);
    // On a new connection the other side offers the file again, and takes one answer to that.
    if (output_.is_connected() && is_offered_) output_.send(transfer_->id, file::Confirm{saved_content_});
  } else if (withdrawn_) {
    // Comes before the check of the flag, because `on_end` raises that too and the other side's
    // reason would be lost. The message is passed by value, so it outlives the reset of
    // `withdrawn_` in `end`.
    give_up(*withdrawn_, file::Cancel{});
  } else if (transfer_->cancel.is_raised()) {
    give_up(cancelled_here, file::Cancel{});
  } else {
    give_up(*saved->failure, file::Decline{file::Decline::storage_failed});
  }
}

void FileReceiver::stop() {
  if (!is_active() || saving_) return;
  // The transfer itself stays active here; the next `proceed` sees the flag and ends it with a
  // message.
  transfer_->cancel.raise();
  if (file_) let_go(std::move(file_));
}

void FileReceiver::let_go(std::unique_ptr<IncomingFile> incoming) {
  if (!incoming->discard()) leftovers_.push_back(std::move(incoming));
}

void FileReceiver::end(TransferPhase outcome, std::string message, std::optional<Digest> saved) {
  transfer_->end(outcome, std::move(message));
  ended_.add({transfer_->id, transfer_->name, transfer_->size, saved});
  withdrawn_.reset();
  if (file_) let_go(std::move(file_));
}

void FileReceiver::give_up(std::string message, const file::Message& word) {
  // Ends first, so that the state is settled whether or not the message can go out. `transfer_`
  // survives `end` and still supplies the id.
  end(TransferPhase::failed, std::move(message));
  output_.try_send(transfer_->id, word);
}

bool FileReceiver::is_same_file(const file::Offer& offer) const {
  return transfer_->name == offer.name && transfer_->size == offer.size;
}

/// The other side asks after a file that is over: it missed the end.
void FileReceiver::answer_again(const Ended& ended, const file::Offer& offer) const {
  if (!ended.saved) return output_.send(ended.id, file::Decline{});
  require(ended.name == offer.name && ended.size == offer.size, "Changed completed file offer");
  output_.send(ended.id, file::Confirm{*ended.saved});
}

void FileReceiver::on(const Uuid& id, const file::Offer& offer, Instant now) {
  if (!leftovers_.empty()) return output_.send(id, file::Decline{});
  if (const Ended* const ended = ended_.find(id, &Ended::id)) return answer_again(*ended, offer);
  if (!is_active()) {
    transfer_.emplace(id, std::string(offer.name), offer.size, TransferPhase::offered);
    offered_at_ = active_at_ = now;
    is_offered_ = true;
    return;
  }
  // Just one file is taken at a time, so a second offer is declined and the current transfer goes
  // on undisturbed.
  if (transfer_->id != id) return output_.send(id, file::Decline{});
  require(is_same_file(offer), "Changed resumed file metadata");
  is_offered_ = true;
  if (!file_) return;  // the person has not decided, or the file is being saved
  try {
    // The partial file may have changed during the pause, so it is compared with the recorded
    // state before its offset is promised to the sender.
    file_->refresh(now);
  } catch (const EngineError& error) {
    return give_up(error.what(), file::Decline{file::Decline::storage_failed});
  }
  request_content(now);
}

/// False for a file that is over already, and for what was sent before the latest offer. Any other one is a reason to
/// stop listening.
bool FileReceiver::knows(const Uuid& id, const char* sentence) const {
  if (receives(id)) return is_offered_;
  require(ended_.find(id, &Ended::id) != nullptr, sentence);
  return false;
}

void FileReceiver::on(const Uuid& id, const file::Data& data, Instant now) {
  if (!knows(id, "Unexpected incoming file bytes")) return;
  require(file_ != nullptr, "File destination has not been accepted locally");
  try {
    file_->write_chunk(data.position, data.chunk, now);
  } catch (const EngineError& error) {
    return give_up(error.what(), file::Decline{file::Decline::storage_failed});
  }
  // The offset comes from the file's own state after the write, so an Ack never covers a chunk
  // whose write failed.
  transfer_->offset = file_->state().accepted();
  active_at_ = now;
  output_.send(id, file::Ack{transfer_->offset});
}

void FileReceiver::on(const Uuid& id, const file::Digest& digest, Instant now) {
  if (!knows(id, "Unexpected file completion")) return;
  require(file_ != nullptr, "A destination has not been accepted locally");
  transfer_->phase = TransferPhase::verifying;
  saved_content_ = digest.content;
  // All of it is here, so that the session may end meanwhile. The engine waits for who keeps `may_go_on_`.
  saving_ = save(std::move(file_), digest.content, now,
                 [kept = may_go_on_, cancel = transfer_->cancel] { return !cancel.is_raised(); });
}

void FileReceiver::on_end(const Uuid& id) {
  if (!receives(id)) return;
  constexpr const char* text = "Remote peer cancelled this transfer";
  if (!saving_) return end(TransferPhase::failed, text);
  // The job owns the file now, so it can only be asked to stop. `on_saved` decides the outcome
  // later, and may still find the file saved.
  withdrawn_ = text;
  transfer_->cancel.raise();
}

}  // namespace zelto::features
