#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "async/runtime.hpp"
#include "async/task.hpp"
#include "async/unfinished.hpp"
#include "base/byte_block.hpp"
#include "base/product.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"
#include "commands/dispatcher.hpp"
#include "session/engine_core.hpp"
#include "wire/input_event.hpp"

namespace zelto::engine {

/// Facts about the build.
struct CoreInfo {
  std::string_view version = product::version;
  std::string_view platform = product::platform;
  bool controller_only = false;
};

/// One engine: its threads, and the core with everything that it keeps.
///
/// Each operation is a task with its own copy of the core. It goes on when its caller leaves, and ends when the engine
/// does.
class ZeltoEngine {
public:
  explicit ZeltoEngine(std::string_view data_dir,
                       std::span<const commands::CommandFamily> commands = commands::all_command_families(),
                       std::size_t workers = 4);

  static CoreInfo info() { return {}; }

  /// Runs a command and gives its answer as JSON.
  async::Task<SecretText> call(std::string command, SecretText args) const;

  /// False when the other computer takes no input from here now.
  async::Task<bool> input(const Uuid& session, wire::InputEvent event) const;

  /// The next picture or packet of a session; empty when there is none yet.
  async::Task<ByteBlock> next_video(const Uuid& session, bool compressed) const;

  /// Runs what drives the engine from within, in the place of an application.
  async::Task<> run(const std::function<async::Awaitable<>(session::EngineCore)>& driver) const;

  /// Goes offline and signs out, before the application quits.
  async::Task<> shutdown() const;

  /// For what has to go on until one of these is done.
  async::Executor executor() const { return runtime_.executor(); }

private:
  /// Outlives everything else of the engine, and waits until what that did to this computer is undone.
  struct LastWork {
    async::Unfinished unfinished;
    ~LastWork();
  };

  LastWork last_work_;
  async::Runtime runtime_;
  session::EngineCore core_;
  std::span<const commands::CommandFamily> commands_;
};

}  // namespace zelto::engine
