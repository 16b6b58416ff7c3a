#pragma once

#include <optional>
#include <string>
#include <vector>

#include "screen_link/emulated_line.hpp"
#include "screen_link/moving_screen.hpp"
#include "screen_link/role_process.hpp"

namespace zelto::screen_link {

/// A picture that the viewer decoded.
struct SeenPicture {
  Instant when;
  std::optional<Duration> delay;  // since what it shows came to the screen
};

/// What carries the screen: only its video, or a whole session between two engines. A session may have its transport
/// before it begins.
enum class Carrier { video, session, prepared_session };

/// A picture that the viewer left for measuring.
struct Sample {
  Instant when;
  Instant drawn_at;  // when what it shows came to the screen
  std::size_t width = 0;
  std::size_t height = 0;
  std::string file;  // packed pixels
};

/// A moving screen, the process that shares it and the one that shows it.
class Link {
public:
  struct Setting {
    Carrier carrier = Carrier::video;
    std::string relay = "";  // this one and the next as in `view_screen`
    std::string samples = "";
    const EmulatedLine* line = nullptr;  // the viewer sits at its far end
  };
  explicit Link(const Setting& setting);

  MovingScreen& screen() { return screen_; }

  /// The next picture; nothing when none comes until then. Throws an `EngineError` when the viewer has failed, which
  /// has said why.
  std::optional<SeenPicture> next_picture(Instant until);

  /// How long the viewer took to its first picture, and how it reached the host. Known with that picture.
  Duration time_to_first_picture() const { return first_picture_ - start_; }
  const std::string& path() const { return path_; }

  const std::vector<Sample>& samples() const { return samples_; }

  /// Of both processes together.
  Duration cpu_time() const { return host_->cpu_time() + viewer_->cpu_time(); }

private:
  std::optional<std::string> next_line(Instant until);

  MovingScreen screen_;
  std::optional<RoleProcess> host_;
  std::optional<RoleProcess> viewer_;
  std::string unread_;
  Instant start_;
  Instant first_picture_;
  std::string path_;
  std::vector<Sample> samples_;
};

}  // namespace zelto::screen_link
