#include "registration/computer/rapid_assist.hpp"

#include <chrono>

#include "async/task.hpp"
#include "base/error.hpp"
#include "registration/computer/rapid_assist_registration.hpp"
#include "registration/going_offline.hpp"
#include "registration/going_online.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineCore;
using session::EngineSharedState;
using session::Phase;
using session::RegistrationKind;

enum class Need { nothing, registration, new_registration };

/// Looks after the computer of a person who gets help without an account.
class SupportHost {
public:
  SupportHost(EngineCore core, std::string device_name, std::shared_ptr<account::IdentityCell> identity)
      : core_(std::move(core)), device_name_(std::move(device_name)), identity_(std::move(identity)) {}

  /// Gives the number under which the computer gets help.
  async::Awaitable<std::uint32_t> find_number() {
    found_ = co_await register_rapid_assist_host(device_name_, identity_);
    co_return found_.connection_id;
  }

  /// Registers the computer as what the data service has made of it.
  async::Awaitable<> go_online() const {
    if (!found_.enrollment) co_return co_await show_number();
    const Need need = find_need(*co_await core_.shared->lock());
    if (need == Need::nothing) co_return;
    if (need == Need::new_registration) co_await disconnect_device(core_);
    co_await start_registration(core_, mode::SupportHost{*found_.enrollment}, identity_);
  }

  async::Awaitable<> look_after() {
    while (true) {
      if (may_change(*co_await core_.shared->lock())) {
        try {
          co_await find_number();
          co_await go_online();
        } catch (const EngineError&) {  // the next time may be better
        }
      }
      co_await async::sleep_for(1500ms);
    }
  }

private:
  /// Not while somebody is being helped, and not while the computer is registered for somebody with an account.
  static bool may_change(const EngineSharedState& shared) {
    const Phase phase = shared.status.phase;
    const bool is_busy = phase == Phase::active || phase == Phase::closing || phase == Phase::incoming ||
                         phase == Phase::negotiating || shared.cleaning_up.get();
    return !is_busy && (!shared.commands || shared.registered_as == RegistrationKind::support_host);
  }

  Need find_need(const EngineSharedState& shared) const {
    if (!shared.commands) return Need::registration;
    if (!may_change(shared)) return Need::nothing;
    const auto& present = shared.support_enrollment;
    const bool is_same = present && present->identity == found_.enrollment->identity &&
                         present->generation == found_.enrollment->generation;
    return is_same ? Need::nothing : Need::new_registration;
  }

  async::Awaitable<> show_number() const {
    const auto shared = co_await core_.shared->lock();
    if (shared->commands || shared->cleaning_up.get()) co_return;
    session::EngineStatus& status = shared->status;
    status.host = found_.connection_id;
    status.phase = Phase::ready;
    status.message = "Share this ID with the person helping you";
    status.unattended_display.reset();
    status.unattended_enabled = false;
  }

  const EngineCore core_;
  const std::string device_name_;
  const std::shared_ptr<account::IdentityCell> identity_;
  RapidAssistHost found_;
};

async::Awaitable<> run_support_worker(SupportHost host) {
  co_await host.look_after();
}

}  // namespace

async::Awaitable<std::uint32_t> start_support_host(EngineCore core, std::string device_name,
                                                   std::shared_ptr<account::IdentityCell> identity) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  SupportHost host(core, std::move(device_name), std::move(identity));
  const std::uint32_t number = co_await host.find_number();
  try {
    co_await host.go_online();
  } catch (const EngineError&) {  // the worker goes on trying
  }
  const auto shared = co_await core.shared->lock();
  shared->support_worker = async::spawn(executor, run_support_worker(std::move(host)));
  co_return number;
}

}  // namespace zelto::registration
