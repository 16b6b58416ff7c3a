/*
 * Queues printed documents from the spool folder until the viewer has them. look fills the queue,
 * next gives the first unsent entry, and note_sent keeps an entry until forget_sent_before drops
 * it or send_again makes it unsent. One mutex guards the folder and may be held for long; the
 * other guards the entries and is held briefly, so senders don't wait for the disk.
 */
#include "features/printing/spooled_print_jobs.hpp"

#include <algorithm>
#include <utility>

#include "base/error.hpp"
#include "platform/folders.hpp"

namespace zelto::features {
namespace {

constexpr std::size_t most_waiting_jobs = 8;
constexpr int most_attempts = 3;

}  // namespace

SpooledPrintJobs::SpooledPrintJobs() : spool_(platform::print_spool_folder()) {}

void SpooledPrintJobs::begin() {
  const std::lock_guard lock(spool_mutex_);
  if (!std::exchange(has_begun_, true)) spool_.clear_print_spool();
}

void SpooledPrintJobs::look(Instant now) {
  const std::lock_guard spool_lock(spool_mutex_);
  {
    const std::lock_guard lock(mutex_);
    // With eight entries queued, the document stays in the folder for a later look.
    if (entries_.size() >= most_waiting_jobs) return;
  }
  auto document = spool_.take_spooled_print_job(now);
  if (!document) return;
  const std::uint64_t transaction = last_transaction_.get() + 1;
  Job job;
  try {
    job = std::make_shared<const OutgoingPrintJob>(prepare_print_job_record(transaction, std::move(*document)));
  } catch (const EngineError&) {
    return;
  }
  {
    const std::lock_guard lock(mutex_);
    entries_.push_back({std::move(job), std::nullopt, 0});
  }
  // Set after the entry is queued, so a sender woken by the change finds it. A document that
  // failed above uses up no number.
  last_transaction_.set(transaction);
}

SpooledPrintJobs::Job SpooledPrintJobs::next() {
  const std::lock_guard lock(mutex_);
  // The third attempt is still handed out; the call after it removes the job if it is unsent.
  std::erase_if(entries_, [](const Entry& entry) { return !entry.sent && entry.attempts == most_attempts; });
  const auto next = std::ranges::find_if(entries_, [](const Entry& entry) { return !entry.sent; });
  if (next == entries_.end()) return nullptr;
  ++next->attempts;
  return next->job;
}

void SpooledPrintJobs::note_sent(const OutgoingPrintJob& job, Instant now) {
  const std::lock_guard lock(mutex_);
  for (Entry& entry : entries_) {
    if (entry.job.get() == &job) entry.sent = now;
  }
}

void SpooledPrintJobs::forget_sent_before(Instant time) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](const Entry& entry) { return entry.sent && *entry.sent < time; });
}

void SpooledPrintJobs::send_again() {
  const std::lock_guard lock(mutex_);
  // The attempts stay counted, or a job that breaks each connection would block the queue for
  // good.
  for (Entry& entry : entries_) entry.sent.reset();
}

void SpooledPrintJobs::drop(const OutgoingPrintJob& job) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](const Entry& entry) { return entry.job.get() == &job; });
}

}  // namespace zelto::features
