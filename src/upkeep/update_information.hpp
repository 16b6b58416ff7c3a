#pragma once

#include <string>

#include "async/awaitable.hpp"
#include "base/product.hpp"
#include "upkeep/update_manifest.hpp"

// What the update store says about the newest installer.
namespace zelto::upkeep {

/// What this build asks for.
inline constexpr UpdateTarget this_target{product::platform, product::architecture};

/// "stable", unless the environment names another channel.
std::string update_channel();

async::Awaitable<UpdateManifest> fetch_update_information(UpdateTarget target);

/// Where the installer lies.
std::string update_download_url(const UpdateManifest& manifest);

}  // namespace zelto::upkeep
