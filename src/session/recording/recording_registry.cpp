#include "session/recording/recording_registry.hpp"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <utility>

#include "async/task.hpp"
#include "base/error.hpp"
#include "base/text.hpp"
#include "session/view/session_snapshot.hpp"

namespace zelto::session {
namespace {

using enum RecordingPhase;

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

/// The guard goes when the writer has ended.
async::Awaitable<> write_guarded(RecordingWriter writer, std::shared_ptr<RecordingJob> job,
                                 async::OwnerThread::Body guard) {
  const auto guarding = async::spawn(co_await boost::asio::this_coro::executor, guard());
  co_await writer(std::move(*job));
}

}  // namespace

RecordingLease& RecordingLease::operator=(RecordingLease&& other) noexcept {
  if (this == &other) return *this;
  release();
  registry_ = std::exchange(other.registry_, nullptr);
  session_ = other.session_;
  video_ = std::move(other.video_);
  return *this;
}

void RecordingLease::feed(BytesView access_unit, std::uint64_t media_time) const {
  if (registry_) registry_->feed(session_, video_, access_unit, media_time);
}

void RecordingLease::release() {
  if (const auto registry = std::exchange(registry_, nullptr)) registry->release_recording_lease(session_, video_);
}

RecordingStatus RecordingRegistry::Recording::status() const {
  RecordingStatus told = progress->status.get();
  return frames || is_idle(told) ? told : RecordingStatus{saving};
}

/// A busy computer should not cost more of a recording than the moment in which it was busy.
void RecordingRegistry::Recording::add(RecordingFrame frame) {
  if (!frames) return;
  const std::size_t free_places = frames.free_places();
  if (free_places == frames_in_waiting) late_since.reset();
  if (free_places > 0) {
    frame.follows_gap = std::exchange(has_gap, false);
    if (frames.try_send(std::move(frame)) != async::Sent::yes) stop();
    return;
  }
  has_gap = frames_lost = true;
  if (!late_since) late_since = frame.arrived;
  if (frame.arrived - *late_since >= longest_delay) stop();
}

void RecordingRegistry::Recording::stop() {
  end.send({.frames_lost = frames_lost});
  frames = {};
}

bool RecordingRegistry::Entry::is_permitted() const {
  const auto held = session.lock();
  return held && held->may_continue();
}

std::shared_ptr<ReceivedVideo> RecordingRegistry::Entry::video() const {
  const Videos present = videos.get();
  return present.empty() ? nullptr : present.back();
}

RecordingRegistry::Entry* RecordingRegistry::find(Entries& entries, const Uuid& session) {
  const auto found = std::ranges::find(entries, session, &Entry::id);
  return found == entries.end() ? nullptr : &*found;
}

bool RecordingRegistry::try_acquire(Entries& entries, const std::shared_ptr<const Session>& session,
                                    const std::shared_ptr<ReceivedVideo>& video, bool take_over) {
  const auto known = std::ranges::find(entries, session->facts.peer_id, &Entry::id);
  if (!session->may_continue() || (known != entries.end() && !take_over)) return false;
  if (known == entries.end()) {
    entries.push_back({.id = session->facts.peer_id, .session = session});
  } else {
    std::rotate(known, known + 1, entries.end());
  }
  Entry& entry = entries.back();
  entry.videos.update([&](Videos& videos) { videos.push_back(video); });
  if (entry.recording && entry.recording->frames) video->request_key_frame();
  std::erase_if(entries, [](const Entry& other) { return !other.recording && !other.is_permitted(); });
  for (; entries.size() > most_entries; entries.erase(entries.begin())) {
    if (entries.front().recording) entries.front().recording->stop();
  }
  return true;
}

RecordingLease RecordingRegistry::acquire_recording_lease(const std::shared_ptr<const Session>& session,
                                                          std::shared_ptr<ReceivedVideo> video, bool take_over) {
  const bool is_permitted = try_acquire(*entries_.lock(unavailable), session, video, take_over);
  require(is_permitted, not_permitted);
  return {shared_from_this(), session->facts.peer_id, std::move(video)};
}

/// Ends a recording with its session, and when no connection brings its video for too long.
async::Awaitable<> RecordingRegistry::guard(std::weak_ptr<RecordingRegistry> registry,
                                            std::shared_ptr<const Session> session, async::Cell<Videos> videos,
                                            Duration patience) {
  auto changes = videos.values();
  Instant too_late = Instant::max();
  while (true) {
    const auto ready = co_await async::race(session->ended(), session->permit().stop(), changes, async::at(too_late));
    const auto* const present = std::get_if<2>(&ready);
    if (present == nullptr) break;
    too_late = present->empty() ? SteadyClock::now() + patience : Instant::max();
  }
  if (const auto found = registry.lock()) found->stop_session_recording(session->facts.peer_id);
}

const char* RecordingRegistry::try_start(Entries& entries, std::vector<async::OwnerThread>& writers, const Uuid& id,
                                         const std::filesystem::path& target, RecordingWriter writer) {
  Entry* const entry = find(entries, id);
  const auto session = entry == nullptr ? nullptr : entry->session.lock();
  if (!session || !session->may_continue()) return not_permitted;
  if (entry->recording && !is_idle(entry->recording->status())) return "A recording is already running or saving";

  const auto progress = std::make_shared<RecordingProgress>();
  auto [frames, receiver] = async::make_queue<RecordingFrame>(frames_in_waiting);
  auto [end, answer] = async::make_one_shot<EndOfFrames>();
  // Only what can be copied fits into a thread's job.
  const auto job = std::make_shared<RecordingJob>(target, std::move(receiver), std::move(answer), progress);
  const auto guarding = [registry = weak_from_this(), session, videos = entry->videos, patience = patience_] {
    return guard(registry, session, videos, patience);
  };
  try {
    writers.emplace_back("zelto-session-recording", [=] { return write_guarded(writer, job, guarding); }, endings_);
  } catch (const std::system_error&) {
    return "The recording writer could not start";
  }
  entry->recording = {.frames = std::move(frames), .end = std::move(end), .progress = progress};
  // A screen that stands still sends nothing by itself.
  if (const auto video = entry->video()) video->request_key_frame();
  return nullptr;
}

void RecordingRegistry::start_session_recording(const Uuid& session, const std::filesystem::path& target,
                                                RecordingWriter writer) {
  std::error_code failure;
  const bool exists = std::filesystem::exists(target, failure);
  require(!failure, "Could not check that recording filename");
  require(!exists, "Choose a new filename for the recording");

  const char* refusal = "Wait for a previous recording to finish saving";
  {
    const auto writers = writers_.lock("Recording workers are unavailable");
    std::erase_if(*writers, [](const async::OwnerThread& thread) { return !thread.lives(); });
    if (writers->size() < most_writers) {
      refusal = try_start(*entries_.lock(unavailable), *writers, session, target, std::move(writer));
    }
  }
  if (refusal != nullptr) throw EngineError(refusal);
}

void RecordingRegistry::stop_session_recording(const Uuid& session) {
  bool is_there = false;
  {
    const auto entries = entries_.lock(unavailable);
    Entry* const entry = find(*entries, session);
    is_there = entry != nullptr && entry->recording;
    if (is_there) entry->recording->stop();
  }
  require(is_there, "There is no recording to stop");
}

bool RecordingRegistry::recording_may_start(const Uuid& session) {
  const auto status = recording_status_for_session(session);
  return status && (status->phase == ready || is_idle(*status));
}

std::optional<RecordingStatus> RecordingRegistry::recording_status_for_session(const Uuid& session) {
  return look_or(std::nullopt, [&]() -> std::optional<RecordingStatus> {
    const auto entries = entries_.lock(unavailable);
    const Entry* const entry = find(*entries, session);
    if (entry == nullptr || !entry->is_permitted()) return std::nullopt;
    return entry->recording ? entry->recording->status() : RecordingStatus{ready};
  });
}

std::vector<std::string> RecordingRegistry::recording_entry_texts(const Uuid& session) {
  return look_or({}, [&] {
    std::vector<std::string> texts;
    const auto entries = entries_.lock(unavailable);
    const Entry* const entry = find(*entries, session);
    if (entry == nullptr || !entry->recording) return texts;
    for (const std::filesystem::path& part : entry->recording->progress->parts.get()) {
      append_repaired(texts.emplace_back(), part.native());
    }
    return texts;
  });
}

std::optional<RecordingStatus> RecordingRegistry::current_recording_status() {
  return look_or(std::nullopt, [&]() -> std::optional<RecordingStatus> {
    const auto entries = entries_.lock(unavailable);
    for (auto entry = entries->rbegin(); entry != entries->rend(); ++entry) {
      if (entry->recording) return entry->recording->status();
    }
    return std::nullopt;
  });
}

async::Awaitable<> RecordingRegistry::finish_all(Duration limit) {
  {
    const auto entries = entries_.lock(unavailable);
    for (Entry& entry : *entries) {
      if (entry.recording) entry.recording->stop();
    }
  }
  co_await async::wait_for_owners<async::OwnerThread>(
      writers_, endings_, [](const async::OwnerThread&) { return true; }, limit,
      {"Recording workers are unavailable", "A recording writer failed", "A recording is still saving"});
}

void RecordingRegistry::feed(const Uuid& session, const std::shared_ptr<ReceivedVideo>& video, BytesView access_unit,
                             std::uint64_t media_time) {
  look_or(false, [&] {
    const auto entries = entries_.lock(unavailable);
    Entry* const entry = find(*entries, session);
    if (entry == nullptr || !entry->recording || entry->video() != video) return false;
    if (!entry->is_permitted()) {
      entry->recording->stop();
      return false;
    }
    entry->recording->add({.access_unit = SecretBytes(access_unit.begin(), access_unit.end()),
                           .arrived = SteadyClock::now(),
                           .media_time = media_time,
                           .video = video});
    return true;
  });
}

void RecordingRegistry::release_recording_lease(const Uuid& session, const std::shared_ptr<ReceivedVideo>& video) {
  look_or(false, [&] {
    const auto entries = entries_.lock(unavailable);
    if (Entry* const entry = find(*entries, session)) {
      entry->videos.update([&](Videos& videos) { std::erase(videos, video); });
    }
    return true;
  });
}

}  // namespace zelto::session
