/*
 * Follows the recording commands through the conditions for a recording, each of which has its own
 * sentence. A picture must have arrived, a lease must give permission, the path must be usable and
 * earlier recordings must have left room. The test supplies these one after another through the
 * shared state and the engine's own recording registry. At the end it starts a recording, stops it
 * and reads the message in the status.
 */
#include <fmt/format.h>

#include "engine/engine_test.hpp"
#include "features/recording/recording_writer.hpp"
#include "support/eventually.hpp"
#include "support/own_home.hpp"

namespace zelto::engine {
namespace {

using namespace std::chrono_literals;

class RecordingCommands : public TestEngine {
protected:
  std::string ask(std::string_view command, const Uuid& id, const std::string& path = "") {
    const std::string more = path.empty() ? "" : fmt::format(R"(,"path":"{}")", path);
    return call(fmt::format("remote_record_{}", command).c_str(),
                fmt::format(R"({{"session":"{}"{}}})", id.text(), more).c_str())
        .second;
  }
  // Gives a session permission to be recorded. The session is kept in sessions_ so that a test can
  // end it later; the first one acquired has index 0.
  session::RecordingLease acquire(const Uuid& id) {
    sessions_.push_back(new_session(id));
    return recordings_->acquire_recording_lease(sessions_.back(), std::make_shared<session::ReceivedVideo>(), false);
  }

  const test::OwnHome home_;
  const std::string film_ = (home_.folder() / "film.mp4").string();
  const std::shared_ptr<session::RecordingRegistry> recordings_ = core().recordings;
  std::vector<std::shared_ptr<session::Session>> sessions_;
};

TEST_F(RecordingCommands, tell_why_nothing_is_recorded) {
  constexpr const char* no_screen = "Start a permitted recording after the remote screen appears";
  constexpr const char* not_permitted = "Recording permission expired";
  const Uuid id = open_active_session();
  EXPECT_EQ(ask("start", Uuid::random(), film_), no_screen);
  EXPECT_EQ(ask("may_start", Uuid::random()), "false");
  EXPECT_EQ(ask("stop", Uuid::random()), "There is no recording to stop");
  EXPECT_EQ(ask("start", id, film_), no_screen);
  Uuid session;
  change([&](EngineSharedState& shared) {
    SessionEntry& entry = *find_session_entry(shared.sessions, id);
    // With a picture counted as received, the missing lease is the next obstacle and the sentence
    // changes.
    entry.received = 1;
    session = *entry.session;
  });
  EXPECT_EQ(ask("start", id, film_), not_permitted);
  EXPECT_EQ(ask("may_start", id), "false");

  const auto lease = acquire(session);
  EXPECT_EQ(ask("may_start", id), "true");
  // The id of the entry and that of its session both lead to the same recording.
  EXPECT_EQ(ask("may_start", session), "true");
  EXPECT_EQ(ask("start", id), "Missing or invalid argument: path");
  EXPECT_EQ(ask("start", id, "film.mp4"), "Choose where to save the recording");
  EXPECT_EQ(ask("start", id, home_.folder().string()), "Choose a new filename for the recording");
  // Such a name is longer than the 255 bytes that Linux file systems commonly allow, so looking it
  // up fails instead of finding nothing.
  EXPECT_EQ(ask("start", id, film_ + std::string(300, 'x')), "Could not check that recording filename");
  {
    // Four recordings of other sessions use up the room, so this one has to wait. Ending starts at
    // index 1, because index 0 is the session under test.
    std::vector<session::RecordingLease> others;
    for (int i = 0; i < 4; ++i) {
      const Uuid other = Uuid::random();
      others.push_back(acquire(other));
      recordings_->start_session_recording(other, film_, features::run_recording_writer);
    }
    EXPECT_EQ(ask("start", id, film_), "Wait for a previous recording to finish saving");
    for (std::size_t i = 1; i < sessions_.size(); ++i) sessions_[i]->end();
  }
  // The other writers finish in their own time, so the start is repeated until it succeeds.
  test::eventually([&] { return ask("start", id, film_) == "null"; });
  EXPECT_EQ(ask("may_start", id), "false");
  EXPECT_EQ(ask("start", id, film_), not_permitted) << "there is one already";
  EXPECT_EQ(ask("stop", id), "null");
  // Stopping again is no failure, in contrast to stopping a session that has no recording at all.
  EXPECT_EQ(ask("stop", id), "null");
  // The lease still holds, so another recording may start once this one is finished.
  test::eventually([&] { return ask("may_start", id) == "true"; });
  EXPECT_EQ(status()["recording"]["message"].text(), "Recording ended before a complete video frame arrived");
}

}  // namespace
}  // namespace zelto::engine
