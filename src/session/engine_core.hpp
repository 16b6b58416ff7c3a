#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "account/account_state.hpp"
#include "account/identity_cell.hpp"
#include "async/mutex.hpp"
#include "async/unfinished.hpp"
#include "media/session_mirror.hpp"
#include "platform/seat.hpp"
#include "session/media_owners.hpp"
#include "session/parts.hpp"
#include "session/recording/recording_registry.hpp"
#include "session/view/engine_shared_state.hpp"

namespace zelto::session {

class MaintenanceAgent;
class PeerLauncher;

/// References to everything that one engine keeps. Each task holds a copy, so that it depends on nobody else.
struct EngineCore {
  std::filesystem::path data_dir;
  std::shared_ptr<account::Account> account;
  std::shared_ptr<async::Locked<EngineSharedState>> shared;
  std::shared_ptr<account::IdentityCell> device_identity;
  std::shared_ptr<MediaOwnerRegistry> media_owners;
  std::shared_ptr<RecordingRegistry> recordings;
  std::shared_ptr<PeerLauncher> peers;  // put in by the engine
  std::shared_ptr<platform::Seat> seat;
  std::shared_ptr<media::SessionMirrors> mirrors;
  async::Unfinished unfinished;             // what is to be undone on this computer before the engine may end
  std::shared_ptr<MaintenanceAgent> agent;  // put in by the engine; without one no maintenance command has any effect
  std::shared_ptr<Parts> parts = std::make_shared<Parts>();

  /// What a later room keeps for the engine, made from this core by whoever asks first: `core.part<HostActions>()`. It
  /// takes from the core what it needs, but holds no copy, or neither would ever go.
  template <class Part>
  std::shared_ptr<Part> part() const {
    return parts->part<Part>(*this);
  }
};

/// Creates the data folder when it is missing, and reads nothing from it.
EngineCore new_engine_core(std::string_view data_dir, std::shared_ptr<platform::Seat> seat = platform::this_seat());

/// Where the request by which this computer leaves its company waits until the service has heard it.
std::filesystem::path pending_self_removal_path(const EngineCore& core);

/// False from the moment the computer begins to register, unless that is only to get help without an account.
async::Awaitable<bool> engine_is_offline(const EngineCore& core);

}  // namespace zelto::session
