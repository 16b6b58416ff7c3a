/*
 * Chooses the display by whether the viewer is a colleague, and falls back to the source in the
 * session's grants when that choice is empty.
 */
#include "host/shown_display.hpp"

#include "media/session_mirror.hpp"
#include "session/connection/viewer_choices.hpp"

namespace zelto::host {

std::string shown_display(const session::EngineCore& core, const session::Session& session) {
  // A colleague sees the technician's display.
  std::string shown = session.facts.is_colleague ? core.mirrors->shown_display()
                                                 : session.part<session::ViewerChoices>()->display.get().shown;
  return shown.empty() ? session.facts.grants.source : shown;
}

}  // namespace zelto::host
