#pragma once

#include "session/recording/recording_registry.hpp"

namespace zelto::features {

/// Makes a film of the frames, in a file that gets its name when it is whole. In the end the status tells what became
/// of it. Runs on a thread of the recording's own.
async::Awaitable<> run_recording_writer(session::RecordingJob job);

}  // namespace zelto::features
