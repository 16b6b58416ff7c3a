#include "media/mp4_film.hpp"

#include <gmock/gmock.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "media/encoder_software.hpp"
#include "media/encoder_test_pictures.hpp"
#include "media/h264_access_unit.hpp"

namespace zelto::media {
namespace {

std::string output_of(const std::string& command) {
  std::string output;
  FILE* const pipe = ::popen((command + " 2>&1").c_str(), "r");
  for (int byte = 0; (byte = std::fgetc(pipe)) != EOF;) output += static_cast<char>(byte);
  ::pclose(pipe);
  return output;
}

/// What two programs of others make of a film: its size, and how many pictures it has and until when they are shown.
std::string played(const Bytes& film) {
  const std::string file = testing::TempDir() + "film.mp4";
  std::ofstream(file, std::ios::binary).write(as_text(film).data(), static_cast<std::streamsize>(film.size()));
  const std::string told = output_of(
      "ffprobe -v error -count_frames -of csv=p=0 -show_entries stream=width,height,nb_read_frames,duration " + file);
  const std::string complaints = output_of("ffmpeg -v warning -xerror -i " + file + " -f null -");
  std::filesystem::remove(file);
  return told + complaints;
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
    const auto frame = encoder->encode_software_frame(test_pictures::video(width, height, number), number * 100, kind);
    const auto unit = h264_annexb_to_avcc((*frame)->annexb);
    if (!film) {
      film.emplace(*FilmTrack::of(unit->sps, unit->pps));
      file = film->head();
    }
    pictures.push_back({now, unit->keyframe, unit->avcc});
    if (number % 10 != 9) continue;
    const SecretBytes fragment = film->fragment(pictures, now + tick);
    film->add_fragment(file.size(), pictures);
    append(file, fragment);
    pictures.clear();
    if (number == 9) EXPECT_EQ(played(file), "322,242,1.000000,10\n");
  }
  now += 20 * tick;
  put(file, film->show_last_until(now));
  EXPECT_EQ(played(file), "322,242,5.000000,30\n");
  Bytes cut(file.begin(), file.end() - 10'000);
  EXPECT_THAT(played(cut), testing::ContainsRegex("322,242,.*,2[0-9]\n")) << "killed in the middle of a fragment";

  const std::size_t end_of_fragments = file.size();
  append(file, film->index(now));
  EXPECT_EQ(played(file).substr(0, 20), "322,242,5.000000,30\n") << "before its fragments are joined";
  put(file, Mp4Film::join_fragments(end_of_fragments));
  EXPECT_EQ(played(file), "322,242,5.000000,30\n");
}

}  // namespace
}  // namespace zelto::media
