#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "async/cell.hpp"
#include "wire/clipboard_transaction.hpp"

namespace zelto::features {

/// The documents that came out at the viewer of a session. A part of the session.
class ReceivedPrintJobs : public std::enable_shared_from_this<ReceivedPrintJobs> {
public:
  /// Keeps a job of which all is here. Never waits. Fails with an `EngineError` when too many wait.
  void add(wire::ClipboardTransaction job, Instant now);

  /// Where all of them are now, in the order in which they came.
  const async::Cell<std::vector<std::string>>& files() const { return files_; }

private:
  struct Waiting {
    wire::ClipboardTransaction job;
    Instant complete;
  };

  void store_waiting();
  void store(Waiting waiting);

  std::mutex mutex_;
  std::deque<Waiting> waiting_;
  bool is_storing_ = false;
  std::uint64_t stored_ = 0;                           // bytes; belongs to whoever stores
  std::deque<std::pair<std::uint64_t, Digest>> last_;  // a host sends again what may have been lost with a connection
  async::Cell<std::vector<std::string>> files_;
};

}  // namespace zelto::features
