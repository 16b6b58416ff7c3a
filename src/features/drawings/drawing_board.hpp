#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "base/clock.hpp"
#include "base/uuid.hpp"
#include "wire/drawing_message.hpp"

namespace zelto::features {

/// What viewers have drawn on the screen of this computer, and how long it can be seen.
class DrawingBoard {
public:
  /// True when it looks different now. Too many messages, and those that make no sense, are dropped.
  bool apply(const Uuid& viewer, wire::drawing::Message message, Instant now);

  /// The same, when this viewer has gone, or all.
  bool forget(const Uuid& viewer);
  bool clear();

  struct Visibility {
    double part;    // from 0 to 1
    Instant until;  // when to ask again
  };
  /// Nothing when there is nothing to see. What has faded away is forgotten.
  std::optional<Visibility> visibility(Instant now);

  bool is_empty() const { return strokes_.empty(); }
  /// In the order in which they were begun.
  std::vector<wire::drawing::Stroke> strokes() const;
  /// Grows with each change of them.
  std::uint64_t version() const { return version_; }

private:
  struct OwnedStroke {
    Uuid viewer;
    wire::drawing::Stroke stroke;
  };
  struct Rate {
    Instant start;
    std::uint32_t count = 0;
  };

  bool is_too_fast(const Uuid& viewer, Instant now);
  bool add(const Uuid& viewer, wire::drawing::Stroke stroke);
  bool undo(const Uuid& viewer);
  bool erase_strokes(const Uuid& viewer);
  bool note(bool has_changed);

  std::vector<OwnedStroke> strokes_;
  std::uint64_t version_ = 0;
  std::map<Uuid, Rate> rates_;
  Instant last_change_{};
};

}  // namespace zelto::features
