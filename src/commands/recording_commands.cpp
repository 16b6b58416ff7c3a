/*
 * Tells whether a session may be recorded, and starts and stops its recording. The caller's
 * session id first goes through `recording_target`, and the id found there is what
 * `core.recordings` is asked about. Only stopping can do without a target.
 */
#include <filesystem>

#include "async/blocking.hpp"
#include "commands/families.hpp"
#include "features/recording/recording_writer.hpp"
#include "session/requests/session_lookup.hpp"

namespace zelto::commands {
namespace {

using session::recording_target;

// Checks what starting also checks about the session, but answers false where
// `remote_record_start` ends with an error.
Awaitable<bool> remote_record_may_start(const EngineCore& core, const CommandArgs& args) {
  const auto target = co_await recording_target(core, arg_uuid(args, "session"));
  co_return target && target->shows_screen() && core.recordings->recording_may_start(target->id);
}

Awaitable<> remote_record_start(const EngineCore& core, const CommandArgs& args) {
  // Looked up and checked afresh, since an earlier yes from `remote_record_may_start` may no
  // longer hold.
  const auto target = co_await recording_target(core, arg_uuid(args, "session"));
  require(target && target->shows_screen(), "Start a permitted recording after the remote screen appears");
  require(core.recordings->recording_may_start(target->id), "Recording permission expired");
  const std::filesystem::path path = args.get<std::string>("path");
  // An empty path is not absolute either and is refused here.
  require(path.is_absolute(), "Choose where to save the recording");
  co_await async::blocking([recordings = core.recordings, id = target->id, path] {
    recordings->start_session_recording(id, path, features::run_recording_writer);
  });
}

/// Also while a session has no connection, and what it last showed is still being recorded.
Awaitable<> remote_record_stop(const EngineCore& core, const CommandArgs& args) {
  const Uuid session = arg_uuid(args, "session");
  const auto target = co_await recording_target(core, session);
  // Without a target, the caller's own id is used, so that stopping still reaches the recordings.
  core.recordings->stop_session_recording(target ? target->id : session);
}

constexpr Command table[] = {
    command<remote_record_may_start>("remote_record_may_start"),
    command<remote_record_start>("remote_record_start"),
    command<remote_record_stop>("remote_record_stop"),
};

}  // namespace

const CommandFamily recording_commands = table;

}  // namespace zelto::commands
