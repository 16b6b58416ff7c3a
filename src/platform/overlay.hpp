#pragma once

#include <cstdint>
#include <vector>

#include "platform/failure.hpp"

namespace zelto::platform {

/// One line, filled area or dot on an overlay, in pixels from the upper left corner.
struct Mark {
  enum class Kind : std::uint8_t { line, area, dot };
  struct Point {
    double x = 0;
    double y = 0;
    bool operator==(const Point&) const = default;
  };

  Kind kind = Kind::line;
  std::vector<Point> points;
  double width = 1;           // of a line or dot
  std::uint32_t color = 0;    // 0xRRGGBB
  bool is_highlight = false;  // lets what lies beneath shine through
};

/// Marks above everything on the screen, for the people in front of it. The pictures of a `ScreenSource` show what lies
/// beneath, and clicks go there. Used by one thread at a time; goes with its object.
class Overlay {
public:
  virtual ~Overlay() = default;

  /// Shows these marks in place of the earlier ones.
  virtual Result<void> draw(const std::vector<Mark>& marks) = 0;

  /// From 1, as they were drawn, down to 0. Where nothing can shine through, anything less than 1 hides them.
  virtual Result<void> set_visibility(double visibility) = 0;

  virtual Result<void> move(std::int32_t left, std::int32_t top) = 0;

  /// Brings it before windows that came later. To be called now and then. Fails once the person has another desktop
  /// before them.
  virtual Result<void> raise() = 0;
};

}  // namespace zelto::platform
