#pragma once

namespace zelto::platform {

/// Gives the system what this process has freed but still keeps for itself. That takes some milliseconds.
void return_freed_memory();

}  // namespace zelto::platform
