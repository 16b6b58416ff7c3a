#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "media/h264_access_unit.hpp"
#include "media/mp4_film.hpp"
#include "session/recording/recording_registry.hpp"

namespace zelto::features {

/// A piece of a recording on its way to the disk.
struct FilmPortion {
  std::optional<media::FilmTrack> track;     // of the part that begins with these pictures
  std::vector<media::FilmPicture> pictures;  // may be none: then the last one is just shown for longer
  std::uint32_t end = 0;                     // until when the last one is shown, as far as is known
  bool ends_part = false;
};

/// What one file holds well.
struct FilmLimits {
  std::uint64_t ticks = 1'296'000'000;  // four hours
  std::uint64_t pictures = 250'000;
  std::uint64_t bytes = 2'147'483'648;
};

/// Decides which of the received pictures make up a recording, and when each of them is shown. A film holds pictures of
/// one size only, and not without end: so another part begins now and then.
class FilmEditor {
public:
  explicit FilmEditor(FilmLimits limits = {}) : limits_(limits) {}

  void add(const session::RecordingFrame& frame);

  /// What has come together since the last time.
  std::vector<FilmPortion> take_portions(Instant now);
  /// The same, and the end of the film.
  std::vector<FilmPortion> take_end(Instant stopped);

  /// More should not come together in memory.
  bool is_loaded() const { return loaded_bytes_ >= 4'000'000; }

  bool has_begun() const { return has_begun_; }
  /// Until there is one, nothing that comes can be used.
  bool wants_keyframe() const { return wants_keyframe_; }
  /// Some of the video made no sense, or there were too many parts.
  bool is_partial() const { return is_partial_; }
  /// It takes no more.
  bool is_full() const { return is_full_; }

private:
  /// The time in the present part, which follows the media clock of one connection after the other.
  struct Clock {
    std::shared_ptr<session::ReceivedVideo> video;  // tells the connections apart
    std::uint64_t base = 0;                         // when its last picture came
    std::uint64_t media_time = 0;                   // what it said then
  };

  bool has_room_for(const session::RecordingFrame& frame) const;
  void begin_part(media::FilmTrack track, const session::RecordingFrame& frame);
  void end_part(std::uint64_t end);
  void append(std::uint64_t start, media::H264AccessUnit unit, Instant arrived);
  std::uint64_t start_of(const session::RecordingFrame& frame) const;
  std::uint64_t shown_until(Instant now) const;

  const FilmLimits limits_;
  std::optional<media::FilmTrack> track_;  // while a part is under way
  Clock clock_;
  Instant begun_;  // the part
  std::uint32_t last_start_ = 0;
  Instant last_arrival_;
  int parts_ = 0;
  std::uint64_t pictures_ = 0;
  std::uint64_t bytes_ = 0;

  FilmPortion portion_;
  std::vector<FilmPortion> ended_parts_;
  std::size_t loaded_bytes_ = 0;

  bool has_begun_ = false;
  bool wants_keyframe_ = true;
  bool is_partial_ = false;
  bool is_full_ = false;
};

}  // namespace zelto::features
