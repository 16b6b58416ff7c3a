#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <vector>

#include "base/clock.hpp"
#include "wire/link_id.hpp"

namespace zelto::registration {

/// So long a viewer whose session has ended waits for the word that somebody has sent it away.
constexpr Duration patience_with_service = std::chrono::seconds(5);

/// Viewers that somebody at this computer has sent away. Where nobody has to agree, a viewer that takes the end for a
/// failure asks again by itself for a minute, and must not get in. One that has heard the word in time asks only when
/// its person wants to come again, and may.
class SentAway {
public:
  /// The service tells the viewer by the end of the session `told_by`. There is none for a viewer that takes that for a
  /// failure, too: its line had broken before, or it has seen nothing yet.
  void add(std::uint32_t viewer, std::optional<wire::LinkId> told_by, BootInstant since);

  /// A new line to the service. What was said before may not have arrived.
  void note_new_line(BootInstant now) { line_since_ = now; }

  /// The word for the end of this session has gone out only now.
  void note_sent(const wire::LinkId& session, BootInstant now);

  /// The service has told both sides of the end. When that took long the viewer has asked again before, and may have
  /// ended the session itself to do so.
  void note_told(const wire::LinkId& session, BootInstant now);

  /// The line of this viewer has broken, or went with that to the service. It comes back by itself.
  void note_lost(std::uint32_t viewer, BootInstant now);
  void note_return(std::uint32_t viewer) { returning_.erase(viewer); }

  /// Somebody here has let this viewer in again.
  void note_welcome(std::uint32_t viewer);

  /// Whoever ends the session of one viewer also means those who are coming back to it.
  void add_returning(BootInstant now);

  /// Whether this viewer is to be refused. It may have noticed the end late, and asks for a minute from then.
  bool includes(std::uint32_t viewer, BootInstant now);

private:
  struct Viewer {
    std::uint32_t number;
    std::optional<wire::LinkId> told_by;
    BootInstant since;
  };
  std::vector<Viewer> viewers_;
  BootInstant line_since_;
  std::map<std::uint32_t, BootInstant> returning_;  // and until when
};

}  // namespace zelto::registration
