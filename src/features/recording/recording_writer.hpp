#pragma once

#include <filesystem>
#include <memory>

#include "session/recording_registry.hpp"

namespace zelto::features {

/// Makes a film of the frames, in a file that gets its name when it is whole. In the end the status tells what became
/// of it. Runs on a thread of the recording's own.
async::Awaitable<> run_recording_writer(async::QueueReceiver<session::RecordingFrame> frames,
                                        std::filesystem::path target,
                                        std::shared_ptr<session::RecordingProgress> progress);

}  // namespace zelto::features
