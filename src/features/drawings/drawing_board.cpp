/*
 * Holds the strokes of all viewers in the order in which they were begun and tells how visible
 * they are at a given time. A message passes the rate limit and the validity check, then adds to,
 * takes back or erases strokes of its sender. Each change raises the version, by which a caller
 * can tell whether to fetch the strokes again. The whole board shares one time of last change, so
 * everything on it fades together. It has no lock of its own, so callers must not use it from two
 * threads at once.
 */
#include "features/drawings/drawing_board.hpp"

#include <algorithm>
#include <chrono>

#include "base/overloaded.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace drawing = wire::drawing;

constexpr std::uint32_t most_messages_a_second = 200;
constexpr std::ptrdiff_t most_strokes = 100;  // of one viewer
constexpr std::size_t most_points = 4096;     // of one stroke

constexpr Duration time_to_look = 5s;
constexpr Duration time_to_fade = 600ms;
constexpr Duration one_picture = 16ms;

}  // namespace

bool DrawingBoard::apply(const Uuid& viewer, drawing::Message message, Instant now) {
  // The rate comes first, so that invalid messages count towards it, too.
  if (is_too_fast(viewer, now) || wire::drawing_message_is_invalid(message)) return false;
  const bool has_changed =
      std::visit(Overloaded{[&](drawing::Stroke& stroke) { return add(viewer, std::move(stroke)); },
                            [&](const drawing::Undo&) { return undo(viewer); },
                            [&](const drawing::Clear&) { return erase_strokes(viewer); }},
                 message);
  // Only messages from viewers put off the fading; forget and clear do not.
  if (has_changed) last_change_ = now;
  return note(has_changed);
}

bool DrawingBoard::note(bool has_changed) {
  if (has_changed) ++version_;
  return has_changed;
}

bool DrawingBoard::is_too_fast(const Uuid& viewer, Instant now) {
  Rate& rate = rates_.try_emplace(viewer, Rate{.start = now}).first->second;
  // The second runs from the first message counted in it. The 200th message within it still
  // passes, the 201st does not, and one that comes exactly a second after the start begins a new
  // count.
  if (now - rate.start >= 1s) rate = {.start = now};
  return ++rate.count > most_messages_a_second;
}

bool DrawingBoard::add(const Uuid& viewer, drawing::Stroke stroke) {
  const auto known = std::ranges::find_if(
      strokes_, [&](const OwnedStroke& other) { return other.viewer == viewer && other.stroke.id == stroke.id; });
  if (known != strokes_.end() && !known->stroke.done) {
    std::vector<drawing::Point>& points = known->stroke.points;
    // With 4090 points held, 6 of 10 new ones are taken and the rest dropped. The end of the
    // stroke counts even then.
    const std::size_t room = most_points - points.size();
    points.insert(points.end(), stroke.points.begin(),
                  stroke.points.begin() + static_cast<std::ptrdiff_t>(std::min(room, stroke.points.size())));
    known->stroke.done = stroke.done;
    return true;
  }
  // Checked after the joining above, because an empty message may finish a stroke but cannot begin
  // one.
  if (stroke.points.empty()) return false;
  if (known != strokes_.end()) strokes_.erase(known);
  strokes_.push_back({viewer, std::move(stroke)});
  // One stroke was added, so removing one is enough, and the first found is this viewer's oldest.
  if (std::ranges::count(strokes_, viewer, &OwnedStroke::viewer) > most_strokes) {
    strokes_.erase(std::ranges::find(strokes_, viewer, &OwnedStroke::viewer));
  }
  return true;
}

bool DrawingBoard::undo(const Uuid& viewer) {
  const auto newest = std::ranges::find(strokes_.rbegin(), strokes_.rend(), viewer, &OwnedStroke::viewer);
  if (newest == strokes_.rend()) return false;
  // The base of a reverse iterator is one element further on. For A, B, C with B found,
  // newest.base() is C and the base of the next one is B.
  strokes_.erase(std::next(newest).base());
  return true;
}

bool DrawingBoard::forget(const Uuid& viewer) {
  rates_.erase(viewer);
  return note(erase_strokes(viewer));
}

bool DrawingBoard::erase_strokes(const Uuid& viewer) {
  return std::erase_if(strokes_, [&](const OwnedStroke& stroke) { return stroke.viewer == viewer; }) > 0;
}

bool DrawingBoard::clear() {
  rates_.clear();
  return note(!std::exchange(strokes_, {}).empty());
}

/// Each new point is a change, so an unfinished stroke stays, too, for as long as somebody draws on.
std::optional<DrawingBoard::Visibility> DrawingBoard::visibility(Instant now) {
  if (strokes_.empty()) return std::nullopt;
  const Instant fades = last_change_ + time_to_look;
  if (now < fades) return Visibility{1, fades};
  // At 300 ms after the fading began this is 0.5, which leaves half of the visibility.
  const double gone = std::chrono::duration<double>(now - fades) / time_to_fade;
  if (gone < 1) return Visibility{1 - gone, now + one_picture};
  // Raises the version as well, so that a caller lets go of its copy of the strokes.
  clear();
  return std::nullopt;
}

std::vector<drawing::Stroke> DrawingBoard::strokes() const {
  std::vector<drawing::Stroke> strokes;
  for (const OwnedStroke& owned : strokes_) strokes.push_back(owned.stroke);
  return strokes;
}

}  // namespace zelto::features
