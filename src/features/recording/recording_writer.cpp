#include "features/recording/recording_writer.hpp"

#include <chrono>
#include <utility>

#include "async/blocking.hpp"
#include "async/task.hpp"
#include "base/error.hpp"
#include "features/recording/film_files.hpp"

namespace zelto::features {
namespace {

using session::RecordingPhase;
using session::RecordingProgress;

constexpr Duration between_portions = std::chrono::seconds(1);
constexpr std::size_t portions_in_waiting = 16;

/// Writes beside the taking of frames, which must not wait for a slow disk.
async::Awaitable<> store(std::shared_ptr<FilmFiles> files, async::QueueReceiver<FilmPortion> portions) {
  while (auto portion = co_await portions.receive()) {
    co_await async::blocking([files, portion = std::move(*portion)] { files->store(portion); });
  }
  files->check_names();
}

/// False when nobody stores them any more.
async::Awaitable<bool> send(const async::QueueSender<FilmPortion>& storing, std::vector<FilmPortion> portions) {
  for (FilmPortion& portion : portions) {
    if (!co_await storing.send(std::move(portion))) co_return false;
  }
  co_return true;
}

void show_progress(RecordingProgress& progress, const FilmEditor& editor) {
  progress.wants_keyframe = editor.wants_keyframe();
  if (!editor.has_begun() || progress.status.get().phase != RecordingPhase::waiting_for_video) return;
  progress.status.update([](auto& status) {
    if (status.phase == RecordingPhase::waiting_for_video) status = {RecordingPhase::recording};
  });
}

/// Takes frames until there are no more, or none of them can be stored.
async::Awaitable<> edit(FilmEditor& editor, async::QueueReceiver<session::RecordingFrame> frames,
                        async::QueueSender<FilmPortion> storing, RecordingProgress& progress) {
  Instant next_portion = SteadyClock::now() + between_portions;
  while (!editor.is_full()) {
    const auto ready = co_await async::race(frames, async::at(next_portion));
    if (const auto* const frame = std::get_if<0>(&ready)) {
      if (!*frame) break;
      editor.add(**frame);
      show_progress(progress, editor);
    }
    const Instant now = SteadyClock::now();
    if (now < next_portion && !editor.is_loaded()) continue;
    next_portion = now + between_portions;
    if (!co_await send(storing, editor.take_portions(now))) co_return;
  }
  frames = {};
  const auto stopped = progress.stop_requested_at.get();
  co_await send(storing, editor.take_end(stopped.value_or(SteadyClock::now())));
}

/// Gives how the recording ended. Throws an `EngineError` when it failed.
async::Awaitable<RecordingPhase> write_recording_mp4(async::QueueReceiver<session::RecordingFrame> frames,
                                                     std::filesystem::path target,
                                                     std::shared_ptr<RecordingProgress> progress) {
  auto portions = async::make_queue<FilmPortion>(portions_in_waiting);
  auto storing = async::spawn(co_await boost::asio::this_coro::executor,
                              store(std::make_shared<FilmFiles>(target, progress), std::move(portions.receiver)));
  FilmEditor editor;
  co_await edit(editor, std::move(frames), std::move(portions.sender), *progress);
  (co_await storing.join()).value();
  require(editor.has_begun(), editor.is_partial() ? "The recording received invalid video"
                                                  : "Recording ended before a complete video frame arrived");
  co_return editor.is_partial() || progress->partial ? RecordingPhase::saved_partial : RecordingPhase::saved;
}

}  // namespace

async::Awaitable<> run_recording_writer(async::QueueReceiver<session::RecordingFrame> frames,
                                        std::filesystem::path target, std::shared_ptr<RecordingProgress> progress) {
  session::RecordingStatus end{RecordingPhase::error, {}};
  try {
    end.phase = co_await write_recording_mp4(std::move(frames), std::move(target), progress);
  } catch (const EngineError& failure) {
    end.message = failure.what();
  } catch (const std::exception&) {
    end.message = "Could not write the recording video";
  }
  progress->status.set(std::move(end));
}

}  // namespace zelto::features
