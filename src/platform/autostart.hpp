#pragma once

namespace zelto::platform {

// What starts the application when the person signs in to the computer. The first two block.

/// Throws `EngineError`.
void set_autostart(bool enable);
bool autostart_enabled();

/// Whether the running application was started that way.
bool launched_with_autostart();

}  // namespace zelto::platform
