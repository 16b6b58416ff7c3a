/*
 * Runs a recording registry against a writer that keeps one letter for each frame, so a test can
 * read from the finished file which frames arrived and in what order. Tests acquire a lease, start
 * a recording, feed letters and then compare phases, error texts and file contents. The disk's
 * mode is shared with the writers, which poll it, so a test can hold them back in the middle of
 * the frames or just before the file appears. A session needs a lease before its recording can
 * start.
 */
#include "session/recording/recording_registry.hpp"

#include <gtest/gtest.h>

#include <fstream>
#include <map>

#include "base/error.hpp"
#include "session/view/session_snapshot.hpp"
#include "support/eventually.hpp"

namespace zelto::session {
namespace {

using namespace std::chrono_literals;

/// Recordings whose files hold one letter for each frame, written by a disk that a test can make slow.
class Recordings : public testing::Test {
protected:
  ~Recordings() override {
    // A writer still polling a slow or stalled disk would use up the whole time limit of the wait.
    // The folder goes last, since the writers put their files into it.
    disk_.set(Disk::quick);
    wait();
    std::filesystem::remove_all(folder_);
  }

  RecordingWriter writer() {
    // The captured cell must go on seeing later changes of the mode. Captures live in the closure
    // and not in the coroutine's frame, so the closure has to outlast the coroutine.
    return [disk = disk_](RecordingJob job) -> async::Awaitable<> {
      std::string text;
      while (const auto frame = co_await job.frames.receive()) {
        job.progress->status.set({RecordingPhase::recording});
        // Takes the first byte alone, so a fed access unit must not be empty.
        text += static_cast<char>(frame->access_unit.front());
        while (disk.get() == Disk::stalled) co_await async::sleep_for(1ms);
      }
      while (disk.get() == Disk::slow) co_await async::sleep_for(1ms);
      std::ofstream(job.target) << text;
      // Set before the final status, so whoever sees the recording as saved also finds its file.
      job.progress->parts.set({job.target});
      const bool frames_lost = (co_await job.end.receive())->frames_lost;
      job.progress->status.set({frames_lost ? RecordingPhase::saved_partial : RecordingPhase::saved});
    };
  }

  RecordingLease acquire(const Uuid& id, bool take_over = false) {
    auto& session = sessions_[id];
    // A known id gets its old session back, so a second call stands for another connection of the
    // same session.
    if (!session) session = std::make_shared<Session>(SessionFacts{.peer_id = id}, permit_);
    session->set_peer_expiry(unix_seconds() + 900);
    video_ = std::make_shared<ReceivedVideo>();
    return registry_->acquire_recording_lease(session, video_, take_over);
  }
  /// Of the latest connection.
  bool wants_keyframe() const { return video_->key_frame_wanted().try_take().has_value(); }
  std::string start(const Uuid& session, const char* name) {
    return result_of([&] { registry_->start_session_recording(session, folder_ / name, writer()); });
  }
  // Also ends recordings that are still running, and blocks the test until their files are written
  // or the limit is over.
  std::string wait(Duration limit = 5s) {
    return result_of([&] { runtime_.spawn(registry_->finish_all(limit)).wait().value(); });
  }
  static void feed(const RecordingLease& lease, std::string_view letters) {
    for (const char letter : letters) lease.feed(as_bytes({&letter, 1}), 0);
  }
  std::string phase(const Uuid& session) {
    const auto status = registry_->recording_status_for_session(session);
    return status ? std::string(json::write(*status).view()) : "none";
  }
  std::string content(const char* name) const {
    std::ifstream file(folder_ / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  template <class Work>
  static std::string result_of(const Work& work) {
    // Turns a refusal into its text for comparison; an exception of another type goes on to the
    // test framework.
    try {
      work();
      return "fine";
    } catch (const EngineError& failure) {
      return failure.what();
    }
  }

  enum class Disk { quick, slow, stalled };
  const std::filesystem::path folder_ = [] {
    // `mkdtemp` replaces the X letters in place, so it needs a writable array instead of a
    // literal.
    char name[] = "/tmp/zelto-recordings-XXXXXX";
    return std::filesystem::path(::mkdtemp(name));
  }();
  async::Cell<Disk> disk_{Disk::quick};
  const SessionPermit permit_ = [] {
    const SessionPermit permit;
    permit.set(unix_seconds() + 900, BootClock::now() + 900s);
    return permit;
  }();
  std::map<Uuid, std::shared_ptr<Session>> sessions_;
  std::shared_ptr<ReceivedVideo> video_;
  const async::Runtime runtime_{{.name = "test"}};
  // The time for which a recording waits for its session's next connection. The sleeps of 350ms
  // below are meant to outlast it.
  const std::shared_ptr<RecordingRegistry> registry_ = std::make_shared<RecordingRegistry>(300ms);
  const Uuid id_ = Uuid::random();
};

TEST_F(Recordings, go_from_their_start_to_a_whole_file) {
  EXPECT_EQ(start(id_, "a"), "This recording permission is no longer available");
  RecordingLease lease = acquire(id_);
  EXPECT_EQ(phase(id_), R"({"phase":"ready"})");
  EXPECT_EQ(result_of([&] { registry_->stop_session_recording(id_); }), "There is no recording to stop");
  EXPECT_EQ(start(id_, "a"), "fine");
  EXPECT_TRUE(wants_keyframe());
  EXPECT_EQ(start(id_, "b"), "A recording is already running or saving");
  feed(lease, "film");
  // Slow lets the frames through but holds back the file, which keeps the recording in its saving
  // phase for the checks below.
  disk_.set(Disk::slow);
  registry_->stop_session_recording(id_);
  // Stopping twice is allowed, and the letters fed afterwards must not reach the file.
  registry_->stop_session_recording(id_);
  feed(lease, "more");
  EXPECT_EQ(wait(50ms), "A recording is still saving");
  EXPECT_FALSE(registry_->recording_may_start(id_));
  disk_.set(Disk::quick);
  EXPECT_EQ(wait(), "fine");
  EXPECT_EQ(content("a"), "film");
  EXPECT_EQ(phase(id_), R"({"phase":"saved"})");
  EXPECT_EQ(registry_->recording_entry_texts(id_), std::vector{(folder_ / "a").string()});
  EXPECT_EQ(start(id_, "a"), "Choose a new filename for the recording");
  EXPECT_EQ(start(id_, "b"), "fine");
}

TEST_F(Recordings, are_whole_when_the_application_quits) {
  const RecordingLease lease = acquire(id_);
  start(id_, "a");
  feed(lease, "film");
  EXPECT_EQ(wait(), "fine");
  EXPECT_EQ(content("a"), "film");
}

TEST_F(Recordings, end_early_rather_than_hold_up_the_video) {
  disk_.set(Disk::stalled);
  const RecordingLease lease = acquire(id_);
  start(id_, "a");
  // Sixteen letters come while the writer is held at its first. The check covers just the first
  // eight, so it does not depend on how many more found a place.
  feed(lease, "0123456789abcdef");
  disk_.set(Disk::quick);
  EXPECT_EQ(wait(), "fine");
  EXPECT_EQ(phase(id_), R"({"phase":"saved_partial"})");
  EXPECT_EQ(content("a").substr(0, 8), "01234567");
}

TEST_F(Recordings, go_on_after_a_moment_without_a_writer_but_not_after_seconds) {
  disk_.set(Disk::stalled);
  const RecordingLease lease = acquire(id_);
  start(id_, "a");
  feed(lease, "0123456789abcdef");
  disk_.set(Disk::quick);
  // Gives the writer time to catch up, so that "z" is accepted after the losses of the first
  // burst.
  std::this_thread::sleep_for(100ms);
  feed(lease, "z");
  std::this_thread::sleep_for(100ms);
  disk_.set(Disk::stalled);
  feed(lease, "0123456789abcdef");
  EXPECT_EQ(phase(id_), R"({"phase":"recording"})");
  std::this_thread::sleep_for(3s);
  // The phase is checked after another feed, once the writer has been behind for three seconds.
  // Finding "z0" in the file then shows that the second burst followed "z" without a gap.
  feed(lease, "01");
  EXPECT_EQ(phase(id_), R"({"phase":"saving"})");
  disk_.set(Disk::quick);
  EXPECT_EQ(wait(), "fine");
  EXPECT_NE(content("a").find("z0"), std::string::npos);
}

TEST_F(Recordings, end_with_their_permission) {
  const RecordingLease lease = acquire(id_);
  start(id_, "a");
  feed(lease, "film");
  permit_.stop().raise();
  feed(lease, "secret");
  // The session no longer shows a status, while the registry as a whole still knows how its last
  // recording ended.
  EXPECT_EQ(phase(id_), "none");
  EXPECT_EQ(wait(), "fine");
  EXPECT_EQ(content("a"), "film");
  EXPECT_EQ(registry_->current_recording_status()->phase, RecordingPhase::saved);
}

TEST_F(Recordings, pass_to_the_next_connection_of_their_session) {
  RecordingLease first = acquire(id_);
  start(id_, "a");
  feed(first, "1");
  while (phase(id_) != R"({"phase":"recording"})") std::this_thread::yield();
  EXPECT_EQ(result_of([&] { acquire(id_); }), "This recording permission is no longer available");
  RecordingLease second = acquire(id_, true);
  EXPECT_TRUE(wants_keyframe());
  // The file must read "123", so this "x" from the replaced connection has to be dropped.
  feed(first, "x");
  feed(second, "2");
  first = {};
  second = {};
  RecordingLease third = acquire(id_, true);
  // Longer than the 300ms, so the wait begun by the second lease must not end what the third has
  // taken over.
  std::this_thread::sleep_for(350ms);
  feed(third, "3");
  third = {};
  while (phase(id_) != R"({"phase":"saved"})") std::this_thread::sleep_for(1ms);
  EXPECT_EQ(content("a"), "123") << "nobody came within the time";
  const RecordingLease fourth = acquire(id_, true);
  EXPECT_EQ(phase(id_), R"({"phase":"saved"})") << "and what became of it is still known";
}

TEST_F(Recordings, go_back_to_the_connection_before_when_the_next_one_fails) {
  const RecordingLease first = acquire(id_);
  start(id_, "a");
  feed(first, "1");
  RecordingLease second = acquire(id_, true);
  feed(second, "2");
  second = {};
  std::this_thread::sleep_for(350ms);  // its screen stands still
  feed(first, "3");
  EXPECT_EQ(wait(), "fine");
  EXPECT_EQ(content("a"), "123");
}

TEST_F(Recordings, do_not_wait_for_a_connection_when_the_session_has_ended) {
  const auto patient = std::make_shared<RecordingRegistry>(1h);
  // Called for the session and the video it creates; its lease ends at once.
  acquire(id_);
  auto lease = patient->acquire_recording_lease(sessions_[id_], video_, false);
  patient->start_session_recording(id_, folder_ / "a", writer());
  feed(lease, "film");
  lease = {};
  // With a patience of one hour, only the end of the session can finish the file in time for the
  // check.
  sessions_[id_]->end();
  EXPECT_TRUE(test::eventually([&] { return content("a") == "film"; }));
}

TEST_F(Recordings, are_limited_in_number) {
  disk_.set(Disk::slow);
  std::vector<RecordingLease> leases;
  for (const char* name : {"a", "b", "c", "d"}) {
    const Uuid id = Uuid::random();
    leases.push_back(acquire(id));
    EXPECT_EQ(start(id, name), "fine");
  }
  leases.push_back(acquire(id_));
  EXPECT_EQ(start(id_, "e"), "Wait for a previous recording to finish saving");
  // Five leases exist already, so this makes `max_sessions` + 1 in total. One too many pushes out
  // the oldest, whose writer can then finish and free a place.
  for (std::size_t i = 4; i < max_sessions; ++i) leases.push_back(acquire(Uuid::random()));
  disk_.set(Disk::quick);
  EXPECT_TRUE(test::eventually([&] { return start(id_, "e") == "fine"; })) << "the oldest makes room";
}

}  // namespace
}  // namespace zelto::session
