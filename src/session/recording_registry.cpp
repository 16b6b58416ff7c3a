/*
 * Passes received video from connections to file writers, each on a thread of its own, through
 * short queues that do not make the connection wait. A session has at most one entry, which a
 * lease finds by its token; after a takeover the old token matches nothing and its calls have no
 * effect. An entry's queue sender exists while it records, and dropping it tells the writer to
 * finish, while the shared progress stays behind to report the outcome. State is guarded by locks,
 * and where both are needed the writers are locked before the entries.
 */
#include "session/recording_registry.hpp"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <utility>

#include "base/error.hpp"
#include "base/text.hpp"
#include "session/session_snapshot.hpp"

namespace zelto::session {
namespace {

using enum RecordingPhase;

// The queue length also serves as the test for a writer that has caught up: eight free places mean
// that nothing is waiting.
constexpr std::size_t most_entries = max_sessions, most_writers = 4, frames_in_waiting = 8;
constexpr Duration longest_delay = std::chrono::seconds(3);
constexpr const char* unavailable = "Recording is unavailable";
constexpr const char* not_permitted = "This recording permission is no longer available";

bool is_idle(const RecordingStatus& status) {
  return status.phase == saved || status.phase == saved_partial || status.phase == error;
}

/// Guards against a lock that is broken: then there is no recording to tell of.
template <class Look>
auto look_or(std::invoke_result_t<Look&> otherwise, Look look) {
  try {
    return look();
  } catch (const EngineError&) {
    return otherwise;
  }
}

// Begins at 1 because an empty lease holds token 0, which must not match an entry. It is atomic
// since tokens are drawn before the lock is taken.
std::atomic<std::uint64_t> next_token = 1;

}  // namespace

RecordingLease& RecordingLease::operator=(RecordingLease&& other) noexcept {
  if (this == &other) return *this;
  // The lease held so far ends first, with the same effects as its destruction. The check above
  // keeps an assignment to itself from giving up its own lease.
  release();
  registry_ = std::exchange(other.registry_, nullptr);
  token_ = other.token_;
  return *this;
}

bool RecordingLease::wants_keyframe() const {
  return registry_ && registry_->wants_keyframe(token_);
}

void RecordingLease::feed(BytesView access_unit, std::uint64_t media_time, std::uint16_t width,
                          std::uint16_t height) const {
  if (registry_) registry_->feed(token_, access_unit, media_time, width, height);
}

void RecordingLease::release() {
  // Clearing the pointer first makes a second release do nothing, and a lease that was moved from
  // has none left to release.
  if (const auto registry = std::exchange(registry_, nullptr)) registry->release_recording_lease(token_);
}

RecordingRegistry::Entry* RecordingRegistry::find_lease(Entries& entries, std::uint64_t token) {
  const auto found = std::ranges::find(entries, token, &Entry::token);
  return found == entries.end() ? nullptr : &*found;
}

void RecordingRegistry::stop_recording_entry(Entry& entry) {
  // An empty sender marks the entry as stopped, so repeated calls return at the next line. The
  // local sender lives until the end of the function, so the writer sees the end of its queue only
  // after the stop time and the phase are set.
  const auto frames = std::exchange(entry.frames, {});
  if (!frames) return;
  entry.progress->stop_requested_at.set(SteadyClock::now());
  entry.progress->status.update([](RecordingStatus& status) {
    // A writer may already have set a final phase, such as an error, which must not turn back into
    // saving.
    if (status.phase == waiting_for_video || status.phase == recording) status = {saving};
  });
}

RecordingLease RecordingRegistry::acquire_recording_lease(const Uuid& session, Permission permission, bool take_over) {
  Entry entry{session, next_token++, std::move(permission)};
  const std::uint64_t token = entry.token;
  bool is_permitted = false;
  Entries dropped;  // ends outside the lock
  {
    const auto entries = entries_.lock(unavailable);
    // A connection whose permission has lapsed does not count, so its session can be leased again
    // without a takeover.
    const bool is_taken = std::ranges::any_of(
        *entries, [&](const Entry& other) { return other.session == session && other.permission(); });
    is_permitted = entry.permission() && (take_over || !is_taken);
    if (is_permitted) {
      for (Entry& other : *entries) {
        if (other.session != session || !other.progress) continue;
        // The writer goes on with video from a different connection, which has to supply a
        // keyframe before its frames can be decoded on their own. The progress moves along even
        // when the recording is over, so its outcome stays known. The deadline and the record of
        // lateness start afresh.
        other.progress->wants_keyframe = true;
        entry.frames = std::move(other.frames);
        entry.progress = std::move(other.progress);
      }
      const auto is_over = [&](const Entry& other) {
        // Drops the session's previous entry, whose recording has just been moved out, and entries
        // without permission that have never recorded. An entry with a recording stays even
        // without permission, so that its status can still be read.
        return other.session == session || (!other.progress && !other.permission());
      };
      std::erase_if(*entries, is_over);
      // New entries go to the back, so the front is the oldest. Its recording is stopped properly
      // and its writer still finishes the file.
      while (entries->size() >= most_entries) {
        stop_recording_entry(entries->front());
        dropped.push_back(std::move(entries->front()));
        entries->erase(entries->begin());
      }
      entries->push_back(std::move(entry));
    }
  }
  // A refusal leaves the list as it was, because everything above that changes it depends on the
  // permission.
  require(is_permitted, not_permitted);
  return {shared_from_this(), token};
}

void RecordingRegistry::extend_recording_lease(const Uuid& session, Duration duration) {
  look_or(false, [&] {
    const auto entries = entries_.lock(unavailable);
    for (Entry& entry : *entries) {
      // Counts from now and replaces an earlier deadline, so a later call can also shorten the
      // wait.
      if (entry.session == session) entry.deadline = SteadyClock::now() + duration;
    }
    return true;
  });
}

// Expects the caller to hold both locks, and returns null on success.
const char* RecordingRegistry::try_start(Entries& entries, std::vector<OwnerThread>& writers, const Uuid& session,
                                         const std::filesystem::path& target, RecordingWriter writer) {
  const auto entry =
      std::ranges::find_if(entries, [&](const Entry& one) { return one.session == session && one.permission(); });
  if (entry == entries.end()) return not_permitted;
  // A finished or failed recording does not stand in the way of a new one.
  if (entry->progress && !is_idle(entry->progress->status.get())) return "A recording is already running or saving";

  auto progress = std::make_shared<RecordingProgress>();
  auto [frames, receiver] = async::make_queue<RecordingFrame>(frames_in_waiting);
  // Only what can be copied fits into a thread's job.
  const auto shared_receiver = std::make_shared<async::QueueReceiver<RecordingFrame>>(std::move(receiver));
  try {
    // The receiver is moved out when the job runs, so the job can run only once. The entry is
    // changed after the thread exists, so a failed start leaves the previous recording's status
    // untouched.
    writers.emplace_back(
        "zelto-session-recording", [=] { return writer(std::move(*shared_receiver), target, progress); }, endings_);
  } catch (const std::system_error&) {
    return "The recording writer could not start";
  }
  entry->frames = std::move(frames);
  entry->progress = std::move(progress);
  return nullptr;
}

void RecordingRegistry::start_session_recording(const Uuid& session, const std::filesystem::path& target,
                                                RecordingWriter writer) {
  std::error_code failure;
  // The error code separates a failed check from a file that is not there. This runs before the
  // locks, so a slow file system does not hold up the video.
  const bool exists = std::filesystem::exists(target, failure);
  require(!failure, "Could not check that recording filename");
  require(!exists, "Choose a new filename for the recording");

  const char* refusal = "Wait for a previous recording to finish saving";
  {
    const auto writers = writers_.lock("Recording workers are unavailable");
    // Ended threads must go before the count. With four writers still alive a fifth recording is
    // refused, even if all four are merely saving.
    std::erase_if(*writers, [](const OwnerThread& thread) { return !thread.lives(); });
    if (writers->size() < most_writers) {
      // The temporary lock on the entries lasts until the end of this statement and so covers the
      // whole of `try_start`.
      refusal = try_start(*entries_.lock(unavailable), *writers, session, target, std::move(writer));
    }
  }
  if (refusal != nullptr) throw EngineError(refusal);
}

void RecordingRegistry::stop_session_recording(const Uuid& session) {
  bool is_there = false;
  {
    const auto entries = entries_.lock(unavailable);
    const auto entry = std::ranges::find(*entries, session, &Entry::session);
    // Progress outlives its recording, so stopping one that has already ended succeeds quietly.
    // Only a session without any recording is refused. Permission is not asked, so a lapsed one
    // does not prevent a stop.
    is_there = entry != entries->end() && entry->progress;
    if (is_there) stop_recording_entry(*entry);
  }
  require(is_there, "There is no recording to stop");
}

bool RecordingRegistry::recording_may_start(const Uuid& session) {
  const auto status = recording_status_for_session(session);
  // An error counts as idle too, so a failed recording can be followed by another.
  return status && (status->phase == ready || is_idle(*status));
}

std::optional<RecordingStatus> RecordingRegistry::recording_status_for_session(const Uuid& session) {
  return look_or(std::nullopt, [&]() -> std::optional<RecordingStatus> {
    const auto entries = entries_.lock(unavailable);
    for (const Entry& entry : *entries) {
      // Without permission the session looks as if it had no entry, even while its file is still
      // being saved.
      if (entry.session != session || !entry.permission()) continue;
      return entry.progress ? entry.progress->status.get() : RecordingStatus{ready};
    }
    return std::nullopt;
  });
}

std::vector<std::string> RecordingRegistry::recording_entry_texts(const Uuid& session) {
  return look_or({}, [&] {
    std::vector<std::string> texts;
    const auto entries = entries_.lock(unavailable);
    // Permission is not asked here, unlike for the status, so finished files stay listed after it
    // has lapsed.
    const auto entry = std::ranges::find(*entries, session, &Entry::session);
    if (entry == entries->end() || !entry->progress) return texts;
    for (const std::filesystem::path& part : entry->progress->parts.get()) {
      append_repaired(texts.emplace_back(), part.native());
    }
    return texts;
  });
}

std::optional<RecordingStatus> RecordingRegistry::current_recording_status() {
  return look_or(std::nullopt, [&]() -> std::optional<RecordingStatus> {
    const auto entries = entries_.lock(unavailable);
    // The order is that of the leases, so the newest entry with a recording wins, even if an older
    // entry started its recording later.
    for (auto entry = entries->rbegin(); entry != entries->rend(); ++entry) {
      if (entry->progress) return entry->progress->status.get();
    }
    return std::nullopt;
  });
}

async::Awaitable<> RecordingRegistry::finish_all(Duration limit) {
  {
    const auto entries = entries_.lock(unavailable);
    // All writers are told to finish before the wait, so they save side by side. The lock is gone
    // before the coroutine suspends.
    for (Entry& entry : *entries) stop_recording_entry(entry);
  }
  co_await wait_for_owners<OwnerThread>(
      writers_, endings_, [](const OwnerThread&) { return true; }, limit,
      {"Recording workers are unavailable", "A recording writer failed", "A recording is still saving"});
}

bool RecordingRegistry::wants_keyframe(std::uint64_t token) {
  return look_or(false, [&] {
    const auto entries = entries_.lock(unavailable);
    const Entry* entry = find_lease(*entries, token);
    // Once the recording is stopped, the connection is no longer asked for keyframes.
    if (entry == nullptr || !entry->frames) return false;
    return entry->progress->wants_keyframe || entry->progress->status.get().phase == waiting_for_video;
  });
}

void RecordingRegistry::feed(std::uint64_t token, BytesView access_unit, std::uint64_t media_time, std::uint16_t width,
                             std::uint16_t height) {
  look_or(false, [&] {
    const auto entries = entries_.lock(unavailable);
    Entry* entry = find_lease(*entries, token);
    if (entry == nullptr || !entry->frames) return false;
    // Asked for each frame, so a withdrawn permission ends the recording at the next one, which is
    // not stored.
    if (!entry->permission()) {
      stop_recording_entry(*entry);
      return false;
    }
    const std::size_t free_places = entry->frames.free_places();
    // Only an empty queue ends the lateness; a single free place does not. If a frame is lost at
    // 0s and the writer then frees three places, new frames are accepted but the clock runs on. A
    // loss at 2.9s is still tolerated, one at 3s ends the recording.
    if (free_places == frames_in_waiting) entry->late_since.reset();
    if (free_places == 0) {
      leave_out_frame(*entry);
      return false;
    }
    // The bytes are copied because the view belongs to the caller, while the frame waits for
    // another thread. The exchange marks just the first frame after a loss as following a gap.
    const async::Sent sent = entry->frames.try_send({.access_unit = SecretBytes(access_unit.begin(), access_unit.end()),
                                                     .arrived = SteadyClock::now(),
                                                     .media_time = media_time,
                                                     .width = width,
                                                     .height = height,
                                                     .lease = token,
                                                     .follows_gap = std::exchange(entry->has_lost_frames, false)});
    // A full queue was dealt with above, so a frame refused here ends the recording.
    if (sent != async::Sent::yes) stop_recording_entry(*entry);
    return true;
  });
}

/// A busy computer should not cost more of a recording than the moment in which it was busy.
void RecordingRegistry::leave_out_frame(Entry& entry) {
  const Instant now = SteadyClock::now();
  // The mark in the progress stays for the whole recording, while the one in the entry is cleared
  // by the next frame that is queued.
  entry.progress->partial = entry.has_lost_frames = true;
  if (!entry.late_since) entry.late_since = now;
  if (now - *entry.late_since >= longest_delay) stop_recording_entry(entry);
}

void RecordingRegistry::stop_lease(std::uint64_t token) {
  look_or(false, [&] {
    const auto entries = entries_.lock(unavailable);
    if (Entry* entry = find_lease(*entries, token)) stop_recording_entry(*entry);
    return true;
  });
}

async::Awaitable<> RecordingRegistry::guard_renewal(std::weak_ptr<RecordingRegistry> registry, std::uint64_t token,
                                                    Instant deadline) {
  // Allows a little time beyond the deadline for a connection that arrives at the last moment.
  const Instant end = deadline + std::chrono::milliseconds(200);
  const auto waits = [&] {
    const auto found = registry.lock();
    return found && found->awaits_connection(token);
  };
  while (SteadyClock::now() < end && waits()) {
    // Wakes at least once a second to notice a takeover or an ended session early. With a deadline
    // 2.5s away it looks again after 1s and 2s, and stops the recording at 2.7s. The registry is
    // held only during each look, so this wait does not keep it alive.
    co_await take(async::at(std::min(end, SteadyClock::now() + std::chrono::seconds(1))));
  }
  // After a takeover the token is gone from the list, so this does not touch the recording that
  // moved on.
  if (const auto found = registry.lock()) found->stop_lease(token);
}

/// False when another one came already, and when the session has ended.
bool RecordingRegistry::awaits_connection(std::uint64_t token) {
  return look_or(false, [&] {
    const auto entries = entries_.lock(unavailable);
    const Entry* entry = find_lease(*entries, token);
    return entry != nullptr && entry->frames && entry->permission();
  });
}

void RecordingRegistry::release_recording_lease(std::uint64_t token) {
  // Gives a deadline only for a running recording that is still permitted; in other cases there is
  // nothing to wait for. The entry stays in the list either way, so the status remains readable.
  const auto deadline = look_or(std::nullopt, [&]() -> std::optional<Instant> {
    const auto entries = entries_.lock(unavailable);
    const Entry* entry = find_lease(*entries, token);
    return entry != nullptr && entry->frames && entry->permission() ? entry->deadline : std::nullopt;
  });
  if (!deadline || *deadline <= SteadyClock::now()) return stop_lease(token);
  try {
    const auto guards = guards_.lock(unavailable);
    std::erase_if(*guards, [](const OwnerThread& thread) { return !thread.lives(); });
    // The registry owns this thread, so the job holds a weak pointer; a shared one would keep the
    // registry alive through its own member. The cell is a throwaway, since nothing here waits for
    // guards to end.
    guards->emplace_back(
        "zelto-recording-renewal-guard",
        [registry = weak_from_this(), token, deadline = *deadline] { return guard_renewal(registry, token, deadline); },
        async::Cell<int>());
  } catch (const std::exception&) {
    // Without a guard nothing would end the wait, so the recording ends now. The exception must
    // not escape, because leases are released in a destructor and in a `noexcept` assignment.
    stop_lease(token);
  }
}

}  // namespace zelto::session
