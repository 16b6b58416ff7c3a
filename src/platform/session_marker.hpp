#pragma once

#include <filesystem>
#include <optional>

#include "base/clock.hpp"

namespace zelto::platform {

/// Says when the marker of a running session must be written again, so that it never looks abandoned.
class SessionMarkerSchedule {
public:
  enum class Step { nothing, write, remove };

  Step next(bool session_active, BootInstant now);

private:
  std::optional<bool> written_;  // none at first: an earlier run may have left a marker
  BootInstant changed_;
};

/// Shows the other people of this computer whether a session runs here, so that they install no update under it.
/// Call it again and again while a session lasts. Never fails.
void write_user_session_marker(bool session_active);

std::optional<std::filesystem::path> user_session_marker_path();

/// Whether somebody else on this computer is in a session. The folder is the one that everybody can write to.
bool another_user_session_active(const std::filesystem::path& shared_folder = "/tmp");

}  // namespace zelto::platform
