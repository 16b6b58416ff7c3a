#include "session/engine_core.hpp"

#include <system_error>

#include "base/error.hpp"

namespace zelto::session {

EngineCore new_engine_core(std::string_view data_dir, std::shared_ptr<platform::Seat> seat) {
  std::filesystem::path folder(data_dir);
  require(folder.is_absolute(), "The app data folder must be an absolute path");
  std::error_code failure;
  std::filesystem::create_directories(folder, failure);
  require(!failure, "The app data folder is unavailable");
  return {.data_dir = std::move(folder),
          .account = account::new_account_state(),
          .shared = std::make_shared<async::Locked<EngineSharedState>>(),
          .device_identity = std::make_shared<account::IdentityCell>(),
          .media_owners = std::make_shared<MediaOwnerRegistry>(),
          .recordings = std::make_shared<RecordingRegistry>(),
          .peers = nullptr,
          .seat = std::move(seat),
          .mirrors = std::make_shared<media::SessionMirrors>()};
}

std::filesystem::path pending_self_removal_path(const EngineCore& core) {
  return core.data_dir / "pending-self-removal.json";
}

async::Awaitable<bool> engine_is_offline(const EngineCore& core) {
  const auto shared = co_await core.shared->lock();
  const bool is_registered = shared->commands && shared->registered_as != RegistrationKind::support_host;
  co_return shared->status.is_offline() || !is_registered;
}

}  // namespace zelto::session
