#include "peer/session/features.hpp"

#include "peer/session/idle_limit.hpp"

namespace zelto::peer {

void start_features(const session::LiveConnection& connection, async::TaskGroup& tasks) {
  if (connection.session->facts.is_host) tasks.start(end_when_idle(connection));
}

}  // namespace zelto::peer
