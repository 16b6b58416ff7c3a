#pragma once

#include <filesystem>

namespace zelto::upkeep {

/// Hands a downloaded installer over to a script, if the maker signed it. The script ends this application within some
/// ten seconds, lets the installer replace it without a question, and starts it again. Blocks; throws `EngineError`.
void start_update_installer(const std::filesystem::path& installer);

}  // namespace zelto::upkeep
