/*
 * Turns the frames of a recording job into stored films with two coroutines. One feeds the editor
 * and sends off what has come together about once a second; the other writes it on a blocking
 * thread, behind a queue. When the writing fails, sending gives false and the editing stops. The
 * writing is joined before the outcome is judged, so a failure of the disk is told before one of
 * the video. Whatever happens, the last step sets a final status.
 */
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

constexpr Duration between_portions = std::chrono::seconds(1);
constexpr std::size_t portions_in_waiting = 16;

/// Writes beside the taking of frames, which must not wait for a slow disk.
async::Awaitable<> store(std::shared_ptr<FilmFiles> files, async::QueueReceiver<FilmPortion> portions) {
  while (auto portion = co_await portions.receive()) {
    // One portion at a time, so that they reach the file in order. The captured pointer keeps the
    // files until the write is over.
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

/// Takes frames until there are no more, or none of them can be stored. Gives whether some never came here.
async::Awaitable<bool> edit(FilmEditor& editor, session::RecordingJob& job, async::QueueSender<FilmPortion> storing) {
  Instant next_portion = SteadyClock::now() + between_portions;
  std::optional<session::EndOfFrames> end;
  while (!editor.is_full()) {
    // The clock wakes this even when a still screen brings no frames, so that the stored film
    // keeps getting longer.
    const auto ready = co_await async::race(job.frames, async::at(next_portion));
    if (const auto* const frame = std::get_if<0>(&ready)) {
      if (!*frame) {
        end = co_await job.end.receive();
        break;
      }
      const bool had_begun = editor.has_begun();
      editor.add(**frame);
      if (editor.has_begun() && !had_begun) job.progress->status.set({RecordingPhase::recording});
      if (editor.wants_keyframe()) (*frame)->video->request_key_frame();
    }
    const Instant now = SteadyClock::now();
    // A frame within the second just stays in the editor, unless 4 MB have come together.
    if (now < next_portion && !editor.is_loaded()) continue;
    next_portion = now + between_portions;
    if (!co_await send(storing, editor.take_portions(now))) co_return false;
  }
  // Lets go of the frames first, so that no more pile up here while the rest waits for the disk.
  job.frames = {};
  co_await send(storing, editor.take_end(end ? end->when : SteadyClock::now()));
  co_return end && end->frames_lost;
}

/// Gives how the recording ended. Throws an `EngineError` when it failed.
async::Awaitable<RecordingPhase> write_recording_mp4(session::RecordingJob job) {
  auto portions = async::make_queue<FilmPortion>(portions_in_waiting);
  const auto files = std::make_shared<FilmFiles>(job.target, job.progress);
  auto storing = async::spawn(co_await boost::asio::this_coro::executor, store(files, std::move(portions.receiver)));
  FilmEditor editor;
  // The sender must be moved along: it goes when `edit` is over, which ends the loop in `store`
  // and lets the join below return.
  const bool frames_lost = co_await edit(editor, job, std::move(portions.sender));
  (co_await storing.join()).value();
  require(editor.has_begun(), editor.is_partial() ? "The recording received invalid video"
                                                  : "Recording ended before a complete video frame arrived");
  co_return editor.is_partial() || frames_lost ? RecordingPhase::saved_partial : RecordingPhase::saved;
}

}  // namespace

async::Awaitable<> run_recording_writer(session::RecordingJob job) {
  // Kept here because the job is moved away below.
  const auto progress = job.progress;
  session::RecordingStatus end{RecordingPhase::error, {}};
  try {
    end.phase = co_await write_recording_mp4(std::move(job));
  } catch (const EngineError& failure) {
    end.message = failure.what();
  } catch (const std::exception&) {
    end.message = "Could not write the recording video";
  }
  progress->status.set(std::move(end));
}

}  // namespace zelto::features
