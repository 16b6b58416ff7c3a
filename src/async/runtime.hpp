#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "async/end_of_process.hpp"
#include "async/task.hpp"

namespace zelto::async {

struct RuntimeOptions {
  std::string name;  // of its threads
  std::size_t workers = 1;
  /// Told of each fault that nobody else hears of.
  std::function<void(std::string_view)> on_fault = {};
};

/// The threads that run tasks. Dropping a runtime aborts its tasks, lets them unwind and ends its threads; on one of
/// its own threads it does not wait for that.
class Runtime {
public:
  explicit Runtime(RuntimeOptions options);
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  Executor executor() const;

  template <class T>
  Task<T> spawn(Awaitable<T> body) const {
    return async::spawn(executor(), std::move(body));
  }

private:
  friend void detail::end_all_runtimes(Instant deadline);
  struct State;
  class Register;
  std::shared_ptr<State> state_;
};

}  // namespace zelto::async
