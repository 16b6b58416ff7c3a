#pragma once

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string>

namespace zelto::test {

/// What a command writes.
inline std::string output_of(const std::string& command) {
  std::string output;
  FILE* const program = ::popen(command.c_str(), "r");
  for (int byte = 0; program != nullptr && (byte = std::fgetc(program)) != EOF;) output += static_cast<char>(byte);
  if (program != nullptr) ::pclose(program);
  return output;
}

/// What a player of others finds in a film.
struct PlayedFilm {
  int width = 0;
  int height = 0;
  double seconds = 0;
  int pictures = 0;
  std::string complaints;  // of whoever decodes all of it

  explicit PlayedFilm(const std::filesystem::path& file) {
    const std::string told = output_of(
        "ffprobe -v quiet -count_frames -of csv=p=0 -show_entries "
        "stream=width,height,duration,nb_read_frames '" +
        file.string() + "'");
    std::sscanf(told.c_str(), "%d,%d,%lf,%d", &width, &height, &seconds, &pictures);
    complaints =
        output_of("ffmpeg -nostdin -v warning -xerror -i '" + file.string() + "' -fps_mode vfr -f null - 2>&1");
  }
};

}  // namespace zelto::test
