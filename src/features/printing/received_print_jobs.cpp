/*
 * Takes complete print jobs from the connection and writes them to disk in the background, in the
 * order of their arrival. add only checks and queues under the mutex; a single blocking task
 * empties the queue, unpacks each job, stores its document and publishes the path through files_.
 * A job that fails is reported and skipped, and the next one goes on.
 */
#include "features/printing/received_print_jobs.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "async/blocking.hpp"
#include "base/error.hpp"
#include "features/clipboard/clipboard_transfer.hpp"
#include "features/printing/received_print_job.hpp"
#include "platform/message.hpp"

namespace zelto::features {
namespace {

constexpr std::size_t most_waiting_jobs = 8;
// Nobody prints more in a session, but a hostile host could fill the disk.
constexpr std::size_t most_jobs = 500;
constexpr std::uint64_t most_bytes = std::uint64_t{2} << 30;
constexpr std::size_t most_sent_again = 8;
constexpr std::string_view invalid = "Invalid print job";

SecretBytes document_of(wire::ClipboardTransaction job, Instant complete) {
  // The id is read first because the next line moves the job away.
  const std::uint64_t id = job.id();
  auto payload = finish_clipboard_transfer(std::move(job), id, true, complete);
  auto* const files = std::get_if<wire::clipboard::Files>(&payload);
  require(files != nullptr && files->files.size() == 1, invalid);
  return std::move(files->files.front().contents);
}

}  // namespace

void ReceivedPrintJobs::add(wire::ClipboardTransaction job, Instant now) {
  const std::lock_guard lock(mutex_);
  std::pair name(job.id(), job.digest());
  // A repeat is passed over before the limits are checked, so sending again does not fail on a
  // full queue.
  if (std::ranges::find(last_, name) != last_.end()) return;
  require(waiting_.size() < most_waiting_jobs && files_.get().size() < most_jobs, invalid);
  // Noted only once accepted: a refused job that is sent again is not mistaken for a repeat.
  last_.push_back(std::move(name));
  if (last_.size() > most_sent_again) last_.pop_front();
  waiting_.push_back({std::move(job), now});
  // The task needs the mutex held here, so it can't clear the flag before it is set. Its shared
  // pointer keeps this object alive until the queue is empty.
  if (!is_storing_) is_storing_ = async::run_blocking([self = shared_from_this()] { self->store_waiting(); });
}

void ReceivedPrintJobs::store_waiting() {
  while (true) {
    std::unique_lock lock(mutex_);
    if (waiting_.empty()) {
      // Cleared under the lock that saw the empty queue; otherwise a job added in between would
      // find no task to store it.
      is_storing_ = false;
      return;
    }
    Waiting next = std::move(waiting_.front());
    waiting_.pop_front();
    lock.unlock();
    store(std::move(next));
  }
}

void ReceivedPrintJobs::store(Waiting waiting) {
  SecretBytes document;
  try {
    document = document_of(std::move(waiting.job), waiting.complete);
  } catch (const EngineError& error) {
    platform::write_message(stderr, fmt::format("print job dropped: {}", error.what()));
    return;
  }
  try {
    // Subtracting can't wrap, because stored_ grows only after this check and so stays within
    // most_bytes.
    require(document.size() <= most_bytes - stored_, invalid);
    stored_ += document.size();
    std::string file = store_received_print_job(document);
    files_.update([&](std::vector<std::string>& files) { files.push_back(std::move(file)); });
  } catch (const EngineError&) {
    platform::write_message(stderr, "print job could not be stored");
  }
}

}  // namespace zelto::features
