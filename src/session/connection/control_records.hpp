#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.hpp"
#include "base/secret.hpp"

namespace zelto::session {

/// Brings each control record of the peer to whoever is there for its kind. Belongs to the connection's thread.
class ControlRecords {
public:
  /// Gets the whole record. It must not wait: what takes time goes to a queue. What it throws ends the connection.
  using Handler = std::function<void(BytesView record)>;

  /// For the records that begin so. A later handler takes the place of an earlier one.
  void on(std::string_view beginning, Handler handler);

  /// For those that no other handler is there for.
  void on_others(Handler handler) { others_ = std::move(handler); }

  void hand_over(BytesView record);
  /// For a handler that found that the record only looks like one of its own.
  void hand_over_as_other(BytesView record) const { others_(record); }

  /// When the peer was last heard; at first, when this connection began.
  Instant last_received() const { return last_received_; }

private:
  struct Kind {
    std::string beginning;
    Handler handler;
  };

  std::vector<Kind> kinds_;
  Handler others_ = [](BytesView) {};
  Instant last_received_ = SteadyClock::now();
};

}  // namespace zelto::session
