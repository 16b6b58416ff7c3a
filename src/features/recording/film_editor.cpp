/*
 * Cuts the video frames of a session into film parts, timed in ticks of 90 kHz from the start of
 * each part. add opens a part at a unit that starts a stream, and closes the one before when its
 * parameter sets no longer fit or it is full. One part may leave in several portions:
 * take_portions hands out what has gathered and lets the part go on, while take_end closes it
 * first. Track, clock and counters describe the part that is open.
 */
#include "features/recording/film_editor.hpp"

#include <algorithm>
#include <chrono>
#include <utility>

namespace zelto::features {
namespace {

// A thirtieth of a second.
constexpr std::uint64_t shortest_picture = 3'000;         // in ticks of 90 kHz
// 8 × 3600 × 90,000 ticks, which still fits into 32 bits.
constexpr std::uint64_t longest_picture = 2'592'000'000;  // eight hours: no session lasts longer
// Ten seconds.
constexpr std::uint64_t longest_lead = 900'000;           // of the host's clock
constexpr int most_parts = 1000;

// Counts whole milliseconds at 90 ticks each: 100 ms give 9,000, while 20 ms give 1,800 and are
// raised to 3,000. Time that runs backwards counts as none.
std::uint64_t ticks_between(Instant from, Instant to) {
  const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(std::max(to - from, Duration{}));
  return std::clamp(static_cast<std::uint64_t>(time.count()) * 90, shortest_picture, longest_picture);
}

/// Whether the unit can be decoded with these parameter sets. Most units bring none.
bool belongs_to(const media::H264AccessUnit& unit, const media::FilmTrack& track) {
  return (unit.sps.empty() || std::ranges::equal(unit.sps, track.sps)) &&
         (unit.pps.empty() || std::ranges::equal(unit.pps, track.pps));
}

}  // namespace

void FilmEditor::add(const session::RecordingFrame& frame) {
  if (is_full_) return;
  auto unit = media::h264_annexb_to_avcc(frame.access_unit);
  const bool is_known = unit && track_ && belongs_to(*unit, *track_) && has_room_for(frame);
  // A stream start that the open part can't take, for its parameter sets or for lack of room,
  // brings the track of a new part.
  auto track = unit && !is_known && unit->starts_stream() ? media::FilmTrack::of(unit->sps, unit->pps) : std::nullopt;
  const bool makes_sense = unit && (is_known || track || !unit->starts_stream());
  is_partial_ |= !makes_sense;
  // After a gap, a change of connection or an unusable unit, later pictures may refer to ones that
  // are missing, so all are skipped until a stream starts again. The same holds for a full part,
  // which can only be followed by one that begins with a keyframe.
  wants_keyframe_ |= !makes_sense || (!is_known && !track) || frame.follows_gap || frame.video != clock_.video;
  if (!makes_sense || (wants_keyframe_ && !unit->starts_stream())) return;

  wants_keyframe_ = false;
  if (track) {
    // The old part ends where this picture would have started in it, so its last picture is shown
    // until then. It must be closed before begin_part replaces the clock.
    if (track_) end_part(start_of(frame));
    if (parts_ == most_parts) {
      is_partial_ = is_full_ = true;
      return;
    }
    begin_part(std::move(*track), frame);
    return append(0, std::move(*unit), frame.arrived);
  }
  const std::uint64_t start = start_of(frame);
  // Starts must increase strictly. A picture whose media time has not moved on gets the start of
  // the last one and is left out.
  if (start <= last_start_) return;
  // The clock moves along with each picture, so the next start is the last one plus the difference
  // of their media times.
  clock_ = {frame.video, start, frame.media_time};
  append(start, std::move(*unit), frame.arrived);
}

/// Whether the present part takes the picture.
bool FilmEditor::has_room_for(const session::RecordingFrame& frame) const {
  return pictures_ < limits_.pictures && bytes_ < limits_.bytes && start_of(frame) < limits_.ticks;
}

/// By the media clock of the connection that brings the picture. Connections have nothing in common but the time at
/// which their pictures arrive.
std::uint64_t FilmEditor::start_of(const session::RecordingFrame& frame) const {
  // With the last start at 90,000 and an arrival 50 ms later, the picture starts at 94,500.
  if (frame.video != clock_.video) return last_start_ + ticks_between(last_arrival_, frame.arrived);
  const std::uint64_t start =
      clock_.base + (frame.media_time > clock_.media_time ? frame.media_time - clock_.media_time : 0);
  // A clock that leaps must not use up the film.
  const std::uint64_t latest = ticks_between(begun_, frame.arrived) + longest_lead;
  // Two seconds into the part, the latest start is 180,000 + 900,000 ticks. A start beyond it is
  // pulled back, but stays behind the last picture.
  return start <= latest ? start : std::max<std::uint64_t>(latest, last_start_ + 1);
}

std::uint64_t FilmEditor::shown_until(Instant now) const {
  return last_start_ + ticks_between(last_arrival_, now);
}

void FilmEditor::begin_part(media::FilmTrack track, const session::RecordingFrame& frame) {
  // Only the first portion of a part carries the track, since later ones start out empty.
  portion_.track = track;
  track_ = std::move(track);
  clock_ = {frame.video, 0, frame.media_time};
  begun_ = frame.arrived;
  ++parts_;
  pictures_ = bytes_ = 0;
  // What was skipped before the first part began does not make the film partial.
  if (!std::exchange(has_begun_, true)) is_partial_ = false;
}

void FilmEditor::end_part(std::uint64_t end) {
  // Leaves the last picture at least one tick.
  portion_.end = static_cast<std::uint32_t>(std::max<std::uint64_t>(end, last_start_ + 1));
  portion_.ends_part = true;
  ended_parts_.push_back(std::exchange(portion_, {}));
  // Without a track no part is open, so the next picture has to begin one.
  track_.reset();
}

void FilmEditor::append(std::uint64_t start, media::H264AccessUnit unit, Instant arrived) {
  last_start_ = static_cast<std::uint32_t>(start);
  last_arrival_ = arrived;
  ++pictures_;
  bytes_ += unit.avcc.size();
  loaded_bytes_ += unit.avcc.size();
  portion_.pictures.push_back({last_start_, unit.keyframe, std::move(unit.avcc)});
}

std::vector<FilmPortion> FilmEditor::take_portions(Instant now) {
  auto portions = std::exchange(ended_parts_, {});
  // The bytes leave with the portions, while bytes_ goes on counting for the limit of the part.
  loaded_bytes_ = 0;
  if (!track_) return portions;
  // The end is provisional, as the last picture stays on show until another comes.
  portion_.end = static_cast<std::uint32_t>(shown_until(now));
  portions.push_back(std::exchange(portion_, {}));
  return portions;
}

std::vector<FilmPortion> FilmEditor::take_end(Instant stopped) {
  // Closing the part moves its portion to the ended ones, so take_portions returns it with them
  // and adds no open portion.
  if (track_) end_part(shown_until(stopped));
  return take_portions(stopped);
}

}  // namespace zelto::features
