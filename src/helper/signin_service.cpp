#include "async/runtime.hpp"
#include "base/error.hpp"
#include "helper/commands.hpp"
#include "helper/helper_pipe.hpp"
#include "helper/host_keeper.hpp"
#include "platform/service_process.hpp"
#include "platform/signin_files.hpp"

namespace zelto::helper {

void run_signin_service(const Parameter&) {
  require(platform::is_system_service(), "Run this as the Windows service");
  platform::StopRequest stop;
  platform::append_signin_host_log("service started");
  const async::Runtime runtime({.name = "helper-pipe"});
  const auto pipe = runtime.spawn(serve_helper_pipe());
  platform::tell_service_runs();

  HostKeeper keeper;
  while (!stop.wait(keeper.look())) {
  }
  platform::tell_service_stops();
  keeper.stop_host();
  platform::append_signin_host_log("service stopped");
}

}  // namespace zelto::helper
