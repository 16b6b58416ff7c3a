#include "peer/session/perf_log.hpp"

#include "async/blocking.hpp"
#include "platform/folders.hpp"
#include "platform/small_log.hpp"

namespace zelto::peer {

void append_perf_log(std::string line) {
  async::run_blocking([line = std::move(line)] {
    if (const auto folder = platform::settings_folder()) platform::append_small_log(*folder / "perf.log", line);
  });
}

}  // namespace zelto::peer
