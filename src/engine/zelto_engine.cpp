#include "engine/zelto_engine.hpp"

#include <system_error>

#include "account/failure_of.hpp"
#include "account/sign_out.hpp"
#include "base/error.hpp"
#include "peer/session/peer_connections.hpp"
#include "platform/log.hpp"
#include "registration/going_offline.hpp"
#include "session/requests/input_delivery.hpp"
#include "session/requests/next_video.hpp"
#include "upkeep/agent_commands.hpp"

namespace zelto::engine {
namespace {

/// Locking the screen may take some seconds, but a desktop that no longer answers must not keep the application from
/// quitting.
constexpr Duration time_to_undo = std::chrono::seconds(10);

async::Runtime start_runtime(std::size_t workers) {
  try {
    return async::Runtime({
        .name = "zelto-engine",
        .workers = workers,
        .on_fault = [](std::string_view what) { platform::append_log_line("diagnostics", what); },
    });
  } catch (const std::system_error&) {
    throw EngineError("The engine could not start");
  }
}

/// Signs out also when the computer could not go offline as it should, and tells that then.
async::Awaitable<> end_sessions_and_sign_in(session::EngineCore core) {
  const auto failure = co_await account::failure_of(registration::disconnect_for_good(core));
  co_await account::end_sign_in_for_shutdown(core.account);
  co_await core.unfinished.done_within(time_to_undo);
  if (failure) throw *failure;
}

}  // namespace

ZeltoEngine::ZeltoEngine(std::string_view data_dir, std::span<const commands::CommandFamily> commands,
                         std::size_t workers)
    : runtime_(start_runtime(workers)), core_(session::new_engine_core(data_dir)), commands_(commands) {
  core_.peers = std::make_shared<peer::PeerConnections>();
  core_.agent = upkeep::AgentCommands::of_this_process();
  core_.unfinished = last_work_.unfinished;
}

ZeltoEngine::LastWork::~LastWork() {
  if (unfinished.is_done()) return;
  try {
    async::Runtime({"zelto-engine-end"}).spawn(unfinished.done_within(time_to_undo)).wait();
  } catch (const std::system_error&) {  // no thread to wait with
  }
}

async::Task<SecretText> ZeltoEngine::call(std::string command, SecretText args) const {
  return runtime_.spawn(commands::dispatch_command(commands_, core_, std::move(command), std::move(args)));
}

async::Task<bool> ZeltoEngine::input(const Uuid& session, wire::InputEvent event) const {
  return runtime_.spawn(session::deliver_input(core_, session, std::move(event)));
}

async::Task<ByteBlock> ZeltoEngine::next_video(const Uuid& session, bool compressed) const {
  return runtime_.spawn(session::take_next_video(core_, session, compressed));
}

async::Task<> ZeltoEngine::run(const std::function<async::Awaitable<>(session::EngineCore)>& driver) const {
  return runtime_.spawn(driver(core_));
}

async::Task<> ZeltoEngine::shutdown() const {
  return runtime_.spawn(end_sessions_and_sign_in(core_));
}

}  // namespace zelto::engine
