#include <algorithm>
#include <chrono>
#include <memory>
#include <thread>

#include "async/blocking.hpp"
#include "base/error.hpp"
#include "engine/zelto_engine.hpp"
#include "helper/commands.hpp"
#include "helper/host_loop.hpp"
#include "helper/left_wishes.hpp"
#include "helper/machine_identity.hpp"
#include "helper/signin_settings.hpp"
#include "media/input_desktop.hpp"
#include "platform/folders.hpp"
#include "platform/service_process.hpp"
#include "platform/signin_files.hpp"
#include "rtc/openssl_end.hpp"

namespace zelto::helper {

void run_signin_host(const Parameter&) try {
  platform::StopRequest stop;
  platform::end_with_parent();
  media::enter_sign_in_host_mode();
  const wire::SigninSettings settings = read_signin_settings();
  const auto identity = std::make_shared<account::IdentityCell>(load_or_create_machine_identity(false));

  rtc::outlive_openssl();
  const engine::ZeltoEngine engine(platform::program_data_folder().string(), commands::all_command_families(),
                                   std::max(std::thread::hardware_concurrency(), 1U));
  auto wishes = engine.run([](session::EngineCore core) { return take_up_wishes(std::move(core)); });
  const auto renewal = engine.run([](session::EngineCore core) { return renew_wishes(std::move(core)); });
  auto loop = engine.run([&](session::EngineCore core) { return run_host_loop(std::move(core), settings, identity); });
  const auto leave = [](const session::EngineCore& core) { return async::blocking([core] { leave_wishes(core); }); };
  while (!stop.wait(std::chrono::seconds(5))) {
    // The service starts another host then.
    require(!loop.try_take(), "The host ended unexpectedly");
    engine.run(leave).wait();
  }
  // Sessions end as they should, and no key stays down.
  engine.run(leave).wait();
  wishes.abort();
  loop.abort();
  engine.shutdown().wait();
} catch (const std::exception& failure) {
  platform::append_signin_host_log(failure.what());  // nobody reads what it prints
  throw;
}

}  // namespace zelto::helper
