#pragma once

#include <functional>

#include "base/json.hpp"
#include "commands/families.hpp"
#include "engine/engine_handle.hpp"
#include "interface/interface.hpp"
#include "session/view/status_update.hpp"

namespace zelto::engine {

using session::EngineSharedState;
using session::Phase;
using session::SessionEntry;

/// An engine that a test uses through the C interface, while it plays registration and media connections from below.
class TestEngine : public test::Interface {
protected:
  using Change = std::function<void(EngineSharedState&)>;

  TestEngine() : Interface(new ::ZeltoEngine{std::make_shared<ZeltoEngine>(testing::TempDir(), families())}) {}

  /// Does this where sessions live, as a command of its own.
  Result change(Change change) const {
    next_change() = std::move(change);
    return call("change");
  }

  /// What belongs to the engine as a whole.
  session::EngineCore core() const {
    call("find_core");
    return std::exchange(found_core(), {});
  }

  /// The same in the way of the first registration. The answer says whether it still may.
  Result register_change(Change change) const {
    next_change() = std::move(change);
    return call("register_change");
  }

  /// Opens a session and brings it as far as its first picture.
  Uuid open_active_session(std::uint32_t connection = 123'456'789) const {
    Uuid id;
    change([&](EngineSharedState& shared) {
      shared.status.phase = Phase::ready;
      id = open_outgoing_session(shared.sessions, connection);
      SessionEntry& entry = *find_session_entry(shared.sessions, id);
      entry.session = Uuid::random();
      entry.phase = Phase::active;
      entry.link.stop.emplace();
      entry.link.session = new_session(*entry.session);
      entry.video->begin_video_delivery(*entry.session);
    });
    return id;
  }

  /// What lasts of a session for as long as anybody holds it, with time left.
  static std::shared_ptr<session::Session> new_session(const Uuid& id, bool is_host = false) {
    const session::SessionPermit permit;
    permit.set(unix_seconds() + 900, BootClock::now() + std::chrono::seconds(900));
    auto made = std::make_shared<session::Session>(session::SessionFacts{.peer_id = id, .is_host = is_host}, permit);
    made->set_peer_expiry(unix_seconds() + 900);
    return made;
  }

  json::Value status() const {
    const auto [code, text] = call("remote_status");
    EXPECT_EQ(code, 0) << text;
    return json::read<json::Value>(text);
  }

private:
  static Change& next_change() {
    static Change change;
    return change;
  }
  static session::EngineCore& found_core() {
    static session::EngineCore core;
    return core;
  }
  static void find_core(const session::EngineCore& core) { found_core() = core; }
  static async::Awaitable<> run_change(const session::EngineCore& core) {
    const auto shared = co_await core.shared->lock();
    next_change()(*shared);
  }
  static async::Awaitable<bool> run_register_change(const session::EngineCore& core) {
    return session::update_engine_status(core, 0, next_change());
  }
  static std::span<const commands::CommandFamily> families() {
    static constexpr commands::Command test_commands[] = {commands::command<find_core>("find_core"),
                                                          commands::command<run_change>("change"),
                                                          commands::command<run_register_change>("register_change")};
    static const commands::CommandFamily families[] = {commands::chat_commands,      commands::file_commands,
                                                       commands::recording_commands, commands::session_commands,
                                                       commands::platform_commands,  test_commands};
    return families;
  }
};

}  // namespace zelto::engine
