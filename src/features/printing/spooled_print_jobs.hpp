#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "async/cell.hpp"
#include "features/printing/print_job.hpp"
#include "features/printing/print_spool.hpp"
#include "session/connection/connection_turns.hpp"

namespace zelto::features {

/// What people at the host print during a session, in its order, until the viewer has it. A part of the session: the
/// newest connection sends.
class SpooledPrintJobs : public session::ConnectionTurns {
public:
  using Job = std::shared_ptr<const OutgoingPrintJob>;

  SpooledPrintJobs();

  // Both block:

  /// Forgets what was printed before the session. The printer may still come.
  void begin();
  /// Takes a document that has come, unless too many wait.
  void look(Instant now = SteadyClock::now());

  /// The next one to send, if there is one. Others wait behind it, so it is dropped when three connections could not
  /// bring it to its end.
  Job next();
  /// Tells of each that comes.
  async::CellReader<std::uint64_t> arrivals() const { return last_transaction_.changes(); }

  /// What was sent may still be lost with its connection,
  void note_sent(const OutgoingPrintJob& job, Instant now);
  /// unless the viewer was heard some time later.
  void forget_sent_before(Instant time);
  /// Sends the others again on another connection.
  void send_again();

  void drop(const OutgoingPrintJob& job);

private:
  struct Entry {
    Job job;
    std::optional<Instant> sent;
    int attempts = 0;
  };

  std::mutex spool_mutex_;
  PrintSpoolWatch spool_;
  bool has_begun_ = false;

  std::mutex mutex_;
  std::deque<Entry> entries_;
  async::Cell<std::uint64_t> last_transaction_;
};

}  // namespace zelto::features
