#include "media/mp4_film.hpp"

#include <gtest/gtest.h>

#include <fstream>

#include "media/encoder_pictures_test.hpp"
#include "media/encoder_software.hpp"
#include "media/h264_access_unit.hpp"
#include "support/own_home.hpp"
#include "support/played_film.hpp"

namespace zelto::media {
namespace {

void expect_plays(const Bytes& film, double seconds, int pictures, bool without_complaint = true) {
  const test::OwnHome home;
  const std::string file = home.folder() / "film.mp4";
  std::ofstream(file, std::ios::binary).write(as_text(film).data(), static_cast<std::streamsize>(film.size()));
  const test::PlayedFilm played(file);
  EXPECT_EQ(played.width, 322);
  EXPECT_EQ(played.height, 242);
  EXPECT_EQ(played.seconds, seconds);
  EXPECT_EQ(played.pictures, pictures);
  if (without_complaint) EXPECT_EQ(played.complaints, "");
}

void put(Bytes& file, const Mp4Film::Correction& correction) {
  std::ranges::copy(correction.bytes, file.begin() + static_cast<std::ptrdiff_t>(correction.position));
}

TEST(Mp4Film, can_be_played_at_each_stage) {
  constexpr std::uint32_t width = 322, height = 242, tick = 9000;
  auto encoder = open_software_encoder({width, height, 10, 1'000'000});
  std::optional<Mp4Film> film;
  Bytes file;
  std::vector<FilmPicture> pictures;
  std::uint32_t now = 0;
  for (int number = 0; number < 30; ++number, now += tick) {
    const auto kind = number % 15 == 0 ? PictureKind::keyframe : PictureKind::usual;
    const auto frame =
        encoder->encode_software_frame(test_pictures::video(width, height, number), number * 100'000, kind);
    const auto unit = h264_annexb_to_avcc((*frame)->annexb);
    if (!film) {
      film.emplace(*FilmTrack::of(unit->sps, unit->pps));
      append(file, film->head());
    }
    pictures.push_back({now, unit->keyframe, unit->avcc});
    if (number % 10 != 9) continue;
    const SecretBytes fragment = film->fragment(pictures, now + tick);
    film->add_fragment(file.size(), pictures);
    append(file, fragment);
    pictures.clear();
    if (number == 9) expect_plays(file, 1, 10);
  }
  now += 20 * tick;
  put(file, film->show_last_until(now));
  expect_plays(file, 5, 30);
  const Bytes cut(file.begin(), file.end() - 1'000);
  expect_plays(cut, 5, 29, false);

  const std::size_t end_of_fragments = file.size();
  append(file, film->index(now));
  expect_plays(file, 5, 30, false);
  put(file, Mp4Film::join_fragments(end_of_fragments));
  expect_plays(file, 5, 30);
}

TEST(Mp4Film, holds_what_graphics_cards_send) {
  const std::string made = test::output_of(
      "ffmpeg -nostdin -v error -f lavfi -i testsrc=size=322x242:rate=10:duration=3 -pix_fmt yuv420p -c:v libx264 "
      "-profile:v high -x264-params bframes=0:aud=1 -f h264 -");
  const std::string_view border("\0\0\0\1\x09", 5);
  std::vector<FilmPicture> pictures;
  std::optional<Mp4Film> film;
  for (std::size_t begin = 0, end = 0; begin < made.size(); begin = end) {
    end = std::min(made.find(border, begin + 1), made.size());
    const auto unit = h264_annexb_to_avcc(as_bytes(made).subspan(begin, end - begin));
    ASSERT_TRUE(unit);
    if (!film) film.emplace(*FilmTrack::of(unit->sps, unit->pps));
    pictures.push_back({static_cast<std::uint32_t>(9000 * pictures.size()), unit->keyframe, unit->avcc});
  }
  Bytes file;
  append(file, film->head());
  const SecretBytes fragment = film->fragment(pictures, 270'000);
  film->add_fragment(file.size(), pictures);
  append(file, fragment);
  const auto joint = Mp4Film::join_fragments(file.size());
  append(file, film->index(270'000));
  put(file, joint);
  expect_plays(file, 3, 30);
}

}  // namespace
}  // namespace zelto::media
