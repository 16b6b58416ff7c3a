#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "features/recording/film_editor.hpp"
#include "platform/file_handles.hpp"

namespace zelto::features {

/// The files of one recording: the chosen one, and one beside it for each further part. Whatever happens, what has come
/// to the disk can be played. All of this blocks and throws an `EngineError` with what the person is to know.
class FilmFiles {
public:
  FilmFiles(const std::filesystem::path& target, std::shared_ptr<session::RecordingProgress> progress);

  /// After a failure nothing more can be stored.
  void store(const FilmPortion& portion);

  /// To be called after the last portion.
  void check_names() const;

private:
  /// A file that is being written.
  struct Part {
    platform::UnpublishedFile file;
    media::Mp4Film film;
    std::uint64_t size;  // up to the end of what is whole
    std::string name;
  };

  void begin(const media::FilmTrack& track);
  void append(const FilmPortion& portion);
  void save_what_is_whole(std::uint32_t end);
  std::string_view finish(std::uint32_t end);
  void publish();
  std::string next_free_name();

  const std::filesystem::path target_;
  const std::shared_ptr<session::RecordingProgress> progress_;
  std::optional<Part> part_;
  int last_number_ = 1;  // that was given to a part
  bool has_begun_ = false;
  bool was_name_taken_ = false;  // the chosen one, while the film was written
};

}  // namespace zelto::features
