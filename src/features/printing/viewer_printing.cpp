/*
 * Puts print records from a connection together into jobs and shows the application where the
 * stored files are. Each connection has its own relay with at most one unfinished job, while
 * finished ones go to the ReceivedPrintJobs of the session, which outlives the connection. The
 * coroutine then copies the list of files into the session's view whenever it changes.
 */
#include "features/printing/viewer_printing.hpp"

#include <fmt/format.h>

#include <optional>

#include "base/error.hpp"
#include "features/printing/print_job.hpp"
#include "features/printing/received_print_jobs.hpp"
#include "platform/message.hpp"
#include "wire/clipboard_transaction.hpp"
#include "wire/control_words.hpp"

namespace zelto::features {
namespace {

using wire::ClipboardTransaction;
namespace clipboard = wire::clipboard;

/// Puts the records of a connection together to jobs. A bad one costs its job, but not the connection.
class PrintJobRelay {
public:
  explicit PrintJobRelay(std::shared_ptr<ReceivedPrintJobs> jobs) : jobs_(std::move(jobs)) {}

  void relay_print_job_record(BytesView bytes, Instant now) {
    // Whatever fails ends the job that is under way.
    std::optional<ClipboardTransaction> job = std::exchange(job_, std::nullopt);
    try {
      const auto record = require(wire::clipboard_record_parse(bytes), wire::clipboard_transaction_error_text);
      if (std::holds_alternative<clipboard::Begin>(record.body)) {
        // A new beginning replaces a job that is still unfinished.
        job = require(ClipboardTransaction::begin_print_job(record, now), wire::clipboard_transaction_error_text);
      } else if (std::holds_alternative<clipboard::Chunk>(record.body)) {
        // Chunks without a job are passed over silently: they are the rest of one that has failed,
        // and its failure was already reported.
        require(!job || job->append(record, now), wire::clipboard_transaction_error_text);
      } else if (std::holds_alternative<clipboard::End>(record.body)) {
        if (!job) return;
        require(record.transaction == job->id(), wire::clipboard_transaction_error_text);
        // The job is moved out, so nothing is put back below. add may refuse it, which is caught
        // here like a bad record.
        jobs_->add(*std::exchange(job, std::nullopt), now);
      } else {
        throw EngineError("Invalid print job message");
      }
      // Reached only when the record was good; after an exception job_ stays empty and the
      // remaining chunks are ignored.
      job_ = std::move(job);
    } catch (const EngineError& error) {
      platform::write_message(stderr, fmt::format("print job dropped: {}", error.what()));
    }
  }

private:
  const std::shared_ptr<ReceivedPrintJobs> jobs_;
  std::optional<ClipboardTransaction> job_;
};

}  // namespace

async::Awaitable<> receive_print_jobs(session::LiveConnection connection) {
  const auto jobs = connection.session->part<ReceivedPrintJobs>();
  // The handler owns the relay, so the relay lives as long as the handler does. The prefix is cut
  // off because the parser expects the bare record.
  connection.records->on(wire::print_prefix, [relay = std::make_shared<PrintJobRelay>(jobs)](BytesView record) {
    relay->relay_print_job_record(record.subspan(wire::print_prefix.size()), SteadyClock::now());
  });
  auto changes = jobs->files().values();
  while (true) {
    const std::vector<std::string> files = co_await async::take(changes);
    co_await connection.update([&](const session::SessionPlace& session) { session.view.print_jobs = files; });
  }
}

}  // namespace zelto::features
