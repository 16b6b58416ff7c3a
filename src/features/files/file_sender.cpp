/*
 * Sends one chosen file at a time. `begin` opens it, `propose` offers it, and once the other side
 * accepts, `proceed` reads and sends chunks as far as the window and the transport allow. Sending
 * a chunk adds a checkpoint with the offset and digest so far; an Ack drops the older ones, and an
 * Accept has to match one of those left. When everything is acknowledged the digest goes out, and
 * only a matching Confirm completes the transfer. `end` destroys `work_` with its checkpoints,
 * while `transfer_` keeps the outcome.
 */
#include "features/files/file_sender.hpp"

#include <chrono>

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace file = wire::file;

constexpr std::size_t most_chunks_under_way = 24;

constexpr Duration time_to_accept = 90s, time_to_acknowledge = 30s, time_to_save = 1800s;

}  // namespace

void FileSender::begin(const std::string& path, Instant now) {
  require(output_.is_connected(), "Wait for the encrypted file channel");
  require(!work_, "One outgoing file can be transferred at a time");
  // Opened before `transfer_` is replaced: if this throws, the previous transfer remains visible
  // as it was. No offer is sent until `propose` is called.
  OutgoingFile chosen(path);
  transfer_.emplace(Uuid::random(), chosen.name(), chosen.size(), TransferPhase::waiting);
  work_.emplace(Work{std::move(chosen), now});
}

void FileSender::propose(Instant now) {
  if (!work_) {
    // The other side may still wait for a file that was given up without a line.
    if (transfer_ && transfer_->phase == TransferPhase::failed) output_.send(transfer_->id, file::Cancel{});
    return;
  }
  // Acceptance and digest count per connection and start afresh. The checkpoints stay, since the
  // other side may resume at any of them, and so does `offered_at`, so that new offers don't
  // extend the lifetime.
  work_->is_accepted = work_->sent_digest = false;
  work_->progress_at = now;
  transfer_->phase = TransferPhase::waiting;
  output_.send(transfer_->id, file::Offer{transfer_->size, transfer_->name});
}

void FileSender::pause() {
  if (!work_) return;
  work_->is_accepted = false;
  transfer_->phase = TransferPhase::paused;
}

bool FileSender::proceed(Instant now) {
  if (!work_) return true;
  if (transfer_->cancel.is_raised()) {
    give_up("Cancelled locally");
  } else if (is_late(now)) {
    give_up("The file transfer deadline expired");
  }
  // `give_up` may just have destroyed `work_`, so it is tested again before use.
  return !work_ || !work_->is_accepted || !output_.is_connected() || send_content(now);
}

std::optional<Instant> FileSender::deadline() const {
  if (!work_) return std::nullopt;
  const Instant end = work_->offered_at + TransferState::lifetime;
  if (!output_.is_connected()) return end;
  // The other side may still be writing to its disk what it got on an earlier connection.
  const Duration patience = work_->sent_digest || (work_->was_complete && !work_->is_accepted) ? time_to_save
                            : work_->is_accepted                                               ? time_to_acknowledge
                                                                                               : time_to_accept;
  return std::min(end, work_->progress_at + patience);
}

bool FileSender::is_late(Instant now) const {
  // Needs `work_`, without which `deadline` is empty; `proceed` checks that first.
  return now >= *deadline();
}

/// False when it stops only because the transport has no room.
bool FileSender::send_content(Instant now) {
  auto& checkpoints = work_->checkpoints;
  while (checkpoints.back().accepted() < transfer_->size) {
    // The front checkpoint is the acknowledged start, so 25 entries mean 24 chunks under way. The
    // next Ack makes room.
    if (checkpoints.size() > most_chunks_under_way) return true;
    if (!output_.has_room_for_content()) return false;
    // Works on a copy, so that a chunk that can't be read or is refused leaves the last checkpoint
    // untouched.
    TransferState next = checkpoints.back();
    const std::uint64_t position = next.accepted();
    const SecretBytes* chunk = nullptr;
    try {
      chunk = &work_->file.read_chunk(position);
      require(next.accept_chunk(position, *chunk, now), invalid_file_transfer);
    } catch (const EngineError& error) {
      give_up(error.what());
      // `checkpoints` refers into the destroyed `work_` from here on, so the loop must not
      // continue.
      return true;
    }
    output_.send(transfer_->id, file::Data{position, *chunk});
    checkpoints.push_back(std::move(next));
  }
  // One checkpoint left means that the whole file is acknowledged. An empty file gets here without
  // sending a chunk, and its digest goes out right after acceptance.
  if (checkpoints.size() == 1 && !work_->sent_digest) send_digest(now);
  return true;
}

void FileSender::send_digest(Instant now) {
  try {
    // The chunks were read over some time, so the file is checked for changes before its digest is
    // vouched for.
    work_->file.check_unchanged();
  } catch (const EngineError& error) {
    return give_up(error.what());
  }
  output_.send(transfer_->id, file::Digest{work_->checkpoints.back().digest()});
  work_->sent_digest = work_->was_complete = true;
  work_->progress_at = now;
  transfer_->phase = TransferPhase::verifying;
}

void FileSender::end(TransferPhase outcome, std::string message) {
  transfer_->end(outcome, std::move(message));
  ended_.add(transfer_->id);
  work_.reset();
}

void FileSender::give_up(std::string message) {
  end(TransferPhase::failed, std::move(message));
  output_.try_send(transfer_->id, file::Cancel{});
}

/// False for a file that is over already. Any other one is a reason to stop listening.
bool FileSender::knows(const Uuid& id, const char* sentence) const {
  if (sends(id)) return true;
  require(ended_.find(id, std::identity()) != nullptr, sentence);
  return false;
}

void FileSender::on(const Uuid& id, const file::Accept& accept, Instant now) {
  if (!knows(id, "Unexpected file acceptance")) return;
  auto& checkpoints = work_->checkpoints;
  // The other side may have stored more than it managed to acknowledge. With checkpoints at 100,
  // 200 and 300, an Accept at 200 is found if the digest of those 200 bytes agrees, and sending
  // goes on from there.
  const auto found = std::ranges::find(checkpoints, accept.offset, &TransferState::accepted);
  const bool is_known = found != checkpoints.end() && found->digest() == accept.prefix;
  if (work_->is_accepted && is_known) return;  // two offers followed each other on one connection
  require(!work_->is_accepted && accept.offset >= checkpoints.front().accepted(), "Invalid file resume offset");
  require(is_known, "File resume prefix does not match transmitted bytes");
  TransferState reached = *found;
  if (!reached.touch(now)) return give_up(invalid_file_transfer);
  // Later checkpoints are dropped too, as their chunks are read and sent again on this connection.
  checkpoints.assign(1, std::move(reached));
  work_->is_accepted = true;
  work_->sent_digest = false;
  work_->progress_at = now;
  transfer_->phase = TransferPhase::transferring;
  transfer_->offset = accept.offset;
}

void FileSender::on(const Uuid& id, const file::Ack& ack, Instant now) {
  if (!knows(id, "Unexpected file acknowledgment")) return;
  if (!work_->is_accepted) return;  // it is about what was sent before the latest offer
  auto& checkpoints = work_->checkpoints;
  const auto found = std::ranges::find(checkpoints, ack.stored, &TransferState::accepted);
  require(found != checkpoints.end(), "File acknowledgment is outside the transmitted window");
  // The acknowledged checkpoint itself stays as the new front: the list must never be empty,
  // because `back` is where sending goes on.
  checkpoints.erase(checkpoints.begin(), found);
  work_->progress_at = now;
  transfer_->offset = ack.stored;
}

void FileSender::on(const Uuid& id, const file::Confirm& confirm) {
  if (!knows(id, "Unexpected completed transfer receipt")) return;
  // Does not ask for acceptance or a digest on this connection: a receiver that saved the file
  // earlier answers a new offer directly with Confirm.
  const TransferState& sent = work_->checkpoints.back();
  require(sent.accepted() == transfer_->size && sent.digest() == confirm.content,
          "The received-file digest does not match");
  try {
    work_->file.check_unchanged();
  } catch (const EngineError& error) {
    return end(TransferPhase::failed, error.what());
  }
  transfer_->offset = transfer_->size;
  end(TransferPhase::complete, "Remote peer confirmed a saved file and matching SHA-256");
}

void FileSender::on_end(const Uuid& id) {
  // Uses `end` and not `give_up`, since the other side already knows and needs no Cancel.
  if (sends(id)) end(TransferPhase::failed, "Remote peer declined or cancelled this transfer");
}

}  // namespace zelto::features
