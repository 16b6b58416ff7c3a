#pragma once

#include <filesystem>

#include "async/awaitable.hpp"
#include "upkeep/update_manifest.hpp"

namespace zelto::upkeep {

/// Fetches the program that the manifest describes and gives its path. It is whole and the one that was announced; who
/// signed it is for `check_update_signer` to say. `folder` is made anew for it: whatever was there is gone. It must lie
/// where nobody else can write. Throws `EngineError`.
async::Awaitable<std::filesystem::path> download_update(UpdateManifest manifest, std::filesystem::path folder);

}  // namespace zelto::upkeep
