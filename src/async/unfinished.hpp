#pragma once

#include <memory>

#include "async/cell.hpp"
#include "async/race.hpp"

namespace zelto::async {

/// What has to be done before the process may end, such as letting go of keys that it holds down: nobody would do it
/// afterwards. Copies share it.
class Unfinished {
public:
  /// Counts as unfinished while somebody holds it.
  using Work = std::shared_ptr<void>;

  Work begin() const {
    Cell<int> count = count_;
    count.update([](int& works) { ++works; });
    return {nullptr, [count](void*) mutable { count.update([](int& works) { --works; }); }};
  }

  bool is_done() const { return count_.get() == 0; }

  /// False when something is left after this time.
  Awaitable<bool> done_within(Duration limit) const {
    auto changes = count_.changes();
    const At late = after(limit);
    while (!is_done()) {
      if ((co_await race(changes, late)).index() == 1) co_return is_done();
    }
    co_return true;
  }

private:
  Cell<int> count_;
};

}  // namespace zelto::async
