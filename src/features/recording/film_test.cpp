/*
 * Tests how received pictures become files that play. The fixture encodes pictures, stamps them
 * with clocks that it moves by hand, passes them through the editor to the files, and opens the
 * results to compare length, width and number of pictures. Each frame moves the clocks by 100 ms,
 * so ten make one second. The last test goes through the registry and the writer instead, with
 * real pauses.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "async/runtime.hpp"
#include "base/error.hpp"
#include "features/connection_end_test.hpp"
#include "features/recording/film_files.hpp"
#include "features/recording/recording_writer.hpp"
#include "media/encoder_pictures_test.hpp"
#include "media/encoder_software.hpp"
#include "support/full_disk.hpp"
#include "support/played_film.hpp"
#include "support/test_home.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using media::PictureKind;

/// A screen that shows ten new pictures a second, and a recording of it.
class Film : public test::TestHome {
protected:
  void set_size(std::uint32_t width, std::uint32_t height) {
    encoder_ = media::open_software_encoder({width, height, 10, 1'000'000}).value();
    width_ = width, height_ = height;
  }

  // The frame carries the time before the step, so after n frames both clocks stand n times 100 ms
  // past the first.
  session::RecordingFrame next_frame(PictureKind kind = PictureKind::usual) {
    const auto picture = media::test_pictures::video(width_, height_, ++number_);
    const auto frame = encoder_->encode_software_frame(picture, number_ * 100, kind).value();
    session::RecordingFrame made{frame->annexb, now_, media_time_, video_};
    pass(100ms);
    return made;
  }
  void pass(std::chrono::milliseconds time) {
    now_ += time;
    media_time_ += 90 * time.count();
  }

  void show(int pictures) {
    for (int i = 0; i < pictures; ++i) editor_.add(next_frame(i == 0 ? PictureKind::keyframe : PictureKind::usual));
  }

  void store(std::vector<FilmPortion> portions) {
    for (const FilmPortion& portion : portions) files_.store(portion);
  }
  void end() {
    store(editor_.take_end(now_));
    files_.check_names();
  }

  // 322 is no multiple of 16, the block size of H.264, so this width comes back only if the
  // cropping is kept.
  void expect_film(const std::string& name, double seconds, int pictures, int width = 322) const {
    SCOPED_TRACE(name);
    const test::PlayedFilm film(home_ / name);
    EXPECT_EQ(film.width, width);
    EXPECT_NEAR(film.seconds, seconds, 0.0001);
    EXPECT_EQ(film.pictures, pictures);
    EXPECT_EQ(film.complaints, "");
  }

  const std::shared_ptr<session::RecordingProgress> progress_ = std::make_shared<session::RecordingProgress>();
  FilmEditor editor_;
  FilmFiles files_{home_ / "a.mp4", progress_};
  std::optional<media::SoftwareEncoder> encoder_;
  std::uint32_t width_ = 0, height_ = 0;
  std::size_t number_ = 0;
  Instant now_ = SteadyClock::now();
  std::uint64_t media_time_ = 1'000'000;
  std::shared_ptr<session::ReceivedVideo> video_ = std::make_shared<session::ReceivedVideo>();
};

TEST_F(Film, lasts_as_long_as_what_it_shows) {
  set_size(322, 242);
  // A new encoder begins with a keyframe. It is thrown away here, so that the next frame has
  // nothing to build on.
  next_frame();
  editor_.add(next_frame());
  EXPECT_FALSE(editor_.has_begun()) << "without a keyframe";
  show(10);
  store(editor_.take_portions(now_));
  pass(5s);
  store(editor_.take_portions(now_));
  editor_.add(next_frame());  // after 6 s
  EXPECT_FALSE(editor_.wants_keyframe() || editor_.is_partial());

  video_ = std::make_shared<session::ReceivedVideo>();  // the next connection has a clock of its own
  media_time_ = 5;
  now_ += 1900ms;
  editor_.add(next_frame());
  EXPECT_TRUE(editor_.wants_keyframe());
  show(10);  // after 8.1 s
  EXPECT_FALSE(editor_.wants_keyframe() || editor_.is_partial());

  session::RecordingFrame spoiled = next_frame();
  // An Annex B unit begins with a start code, whose first byte is zero. With a one there the unit
  // makes no sense.
  spoiled.access_unit[0] = 1;
  editor_.add(spoiled);
  EXPECT_TRUE(editor_.wants_keyframe() && editor_.is_partial());
  editor_.add(next_frame());
  show(5);
  EXPECT_FALSE(editor_.wants_keyframe());
  session::RecordingFrame late = next_frame();
  late.follows_gap = true;
  editor_.add(late);
  EXPECT_TRUE(editor_.wants_keyframe());
  pass(2s);
  end();
  // Ten pictures from 0 s, one at 6 s, ten from 8.1 s and five from 9.3 s make 26. The last one
  // stays from 9.7 s to the end at 11.9 s.
  expect_film("a.mp4", 11.9, 26);
  EXPECT_EQ(names_in(home_), std::vector<std::string>{"a.mp4"});
}

TEST_F(Film, goes_on_in_another_file_when_the_size_changes) {
  // The name that would come next is taken, so the second part must become number 3.
  std::ofstream(home_ / "a-part2.mp4") << "somebody's own";
  set_size(322, 242);
  show(10);
  pass(1s);
  set_size(402, 98);
  show(5);
  end();
  expect_film("a.mp4", 2, 10);
  expect_film("a-part3.mp4", 0.5, 5, 402);
  EXPECT_EQ(content(home_ / "a-part2.mp4"), "somebody's own");
  EXPECT_EQ(progress_->parts.get(), (std::vector{home_ / "a.mp4", home_ / "a-part3.mp4"}));
}

TEST_F(Film, goes_on_in_another_file_when_one_is_full) {
  struct Case {
    const char* name;
    FilmLimits limits;
    int pictures;
  };
  for (const Case& full :
       {Case{"pictures", {.pictures = 10}, 10}, Case{"bytes", {.bytes = 1}, 1}, Case{"time", {.ticks = 90'000}, 10}}) {
    SCOPED_TRACE(full.name);
    FilmEditor editor(full.limits);
    FilmFiles files(home_ / (full.name + std::string(".mp4")), progress_);
    set_size(322, 242);
    // Eleven frames start at 0 to 1.0 s. Ten of them fit into 10 pictures or 90'000 ticks, which
    // are 1 s. With one byte allowed, the first is taken all the same and nothing after it.
    for (int i = 0; i < 11; ++i) editor.add(next_frame());
    EXPECT_TRUE(editor.wants_keyframe());
    editor.add(next_frame(PictureKind::keyframe));
    EXPECT_FALSE(editor.wants_keyframe() || editor.is_partial() || editor.is_full());
    for (const FilmPortion& portion : editor.take_end(now_)) files.store(portion);
    // The refused frame leaves no hole: the last picture stays until the keyframe at 1.1 s begins
    // the next part.
    expect_film(full.name + std::string(".mp4"), 1.1, full.pictures);
    expect_film(full.name + std::string("-part2.mp4"), 0.1, 1);
  }
}

TEST_F(Film, shows_a_screen_that_stood_still_for_hours) {
  set_size(322, 242);
  show(10);
  pass(6h);
  show(1);
  end();
  // 1 s and 6 h, or 21'600 s, in one file: the limit of four hours bars further pictures, not the
  // showing of the last.
  expect_film("a.mp4", 21'601, 10);
  expect_film("a-part2.mp4", 0.1, 1);
}

TEST_F(Film, goes_on_when_the_clock_of_the_host_leaps) {
  set_size(322, 242);
  show(10);
  // 2^32 ticks are about 47'722 s, of which the film takes 10: 1 s before, 10 s of pause and 1 s
  // after make 12.
  media_time_ += std::uint64_t{1} << 32;
  show(10);
  EXPECT_FALSE(editor_.is_full());
  end();
  expect_film("a.mp4", 12, 20);
}

TEST_F(Film, does_not_fill_a_folder_with_parts) {
  set_size(322, 242);
  const auto one = next_frame(PictureKind::keyframe);
  set_size(402, 98);
  const auto other = next_frame(PictureKind::keyframe);
  // Each frame is a keyframe of another size than the one before, so each asks for a part of its
  // own, until there are 1000.
  for (int i = 0; i < 2000; ++i) editor_.add(i % 2 == 0 ? one : other);
  EXPECT_TRUE(editor_.is_full() && editor_.is_partial());
  EXPECT_EQ(editor_.take_end(now_).size(), 1000u);
}

TEST_F(Film, is_not_lost_when_somebody_takes_its_name) {
  set_size(322, 242);
  show(10);
  store(editor_.take_portions(now_));
  std::ofstream(home_ / "a.mp4") << "somebody's own";
  // The throw comes from `check_names`, after the film was published under a number.
  EXPECT_THROW(end(), EngineError);
  EXPECT_EQ(content(home_ / "a.mp4"), "somebody's own");
  expect_film("a-part2.mp4", 1, 10);
  EXPECT_EQ(names_in(home_).size(), 2u);
}

TEST_F(Film, keeps_what_is_whole_when_the_disk_is_full) {
  set_size(322, 242);
  for (const char* name : {"with room for an index.mp4", "without.mp4"}) {
    FilmEditor editor;
    FilmFiles files(home_ / name, progress_);
    const auto show = [&](int pictures) {
      for (int i = 0; i < pictures; ++i) editor.add(next_frame(i == 0 ? PictureKind::keyframe : PictureKind::usual));
      for (const FilmPortion& portion : editor.take_portions(now_)) files.store(portion);
    };
    show(10);
    const std::filesystem::path file = home_ / names_in(home_).back();
    {
      // The fifth character is a blank in the first name. Both allowances are too small for twenty
      // more pictures, but 5'000 bytes hold an index. With 10 the film must play from its
      // fragments alone.
      const test::FullDisk full(std::filesystem::file_size(file) + (name[4] == ' ' ? 5'000 : 10));
      EXPECT_THAT([&] { show(20); }, testing::ThrowsMessage<EngineError>("Could not write the recording video"));
    }
    expect_film(name, 1, 10);
  }
  EXPECT_EQ(names_in(home_).size(), 2u);
}

TEST_F(Film, is_written_while_it_is_received) {
  const auto recordings = std::make_shared<session::RecordingRegistry>();
  const Uuid id = Uuid::random();
  const auto session = new_session({.peer_id = id});
  const auto lease = recordings->acquire_recording_lease(session, video_, false);
  recordings->start_session_recording(id, home_ / "a.mp4", run_recording_writer);
  const auto show_live = [&](std::uint32_t width, int pictures) {
    set_size(width, 242);
    // Thirty frames take at least 1.8 s here, enough for a portion to be sent midway, but 3 s on
    // the media clock, which the film follows.
    for (int i = 0; i < pictures; ++i, std::this_thread::sleep_for(60ms)) {
      const auto frame = next_frame();
      lease.feed(frame.access_unit, frame.media_time);
    }
  };
  EXPECT_TRUE(video_->key_frame_wanted().try_take());
  show_live(322, 30);
  EXPECT_FALSE(video_->key_frame_wanted().try_take());
  show_live(402, 10);
  async::Runtime({"quitting"}).spawn(recordings->finish_all()).wait().value();
  EXPECT_EQ(recordings->recording_status_for_session(id)->phase, session::RecordingPhase::saved);
  expect_film("a.mp4", 3, 30);
  EXPECT_EQ(test::PlayedFilm(home_ / "a-part2.mp4").pictures, 10);
}

}  // namespace
}  // namespace zelto::features
