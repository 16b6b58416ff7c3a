#pragma once

#include <memory>
#include <utility>

#include "async/runtime.hpp"
#include "features/connection_end_test.hpp"

namespace zelto::features {

/// The two computers of a session in one process, for tests of what their connections carry.
class JoinedComputers {
public:
  struct Connection {
    std::unique_ptr<ConnectionEnd> host, viewer;
  };

  explicit JoinedComputers(const session::Decision& grants = {.files = true, .chat = true})
      : host(new_session({.is_host = true, .grants = grants})), viewer(new_session({})) {}

  /// Waits for a test's own step.
  template <class T>
  T run(async::Awaitable<T> body) const {
    return runtime_.spawn(std::move(body)).wait().value();
  }

  Connection connect() const {
    Connection ends{std::make_unique<ConnectionEnd>(host_core, host, runtime_.executor()),
                    std::make_unique<ConnectionEnd>(viewer_core, viewer, runtime_.executor())};
    ends.viewer->take(run(ends.host->answer(run(ends.viewer->offer()))));
    run(ends.host->until_connected());
    run(ends.viewer->until_connected());
    return ends;
  }

  /// Ends a connection with everything on it, as when its line is cut.
  void cut(const Connection& connection) const {
    run(connection.host->close());
    run(connection.viewer->close());
  }

private:
  const async::Runtime runtime_{{.name = "joined"}};

public:
  const std::shared_ptr<session::Session> host, viewer;
  const session::EngineCore host_core{}, viewer_core{};
};

}  // namespace zelto::features
