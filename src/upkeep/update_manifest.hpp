#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/crypto.hpp"
#include "base/json.hpp"

namespace zelto::upkeep {

/// For which computers a release is made.
struct UpdateTarget {
  std::string_view platform;
  std::string_view architecture;
};

/// Describes the newest installer of a channel.
struct UpdateManifest {
  std::string product;
  std::string channel;
  std::string platform;
  std::string arch;
  std::string version;
  std::string file;
  std::uint64_t size = 0;  // bytes
  std::string sha256;      // hexadecimal digits
  std::uint64_t published = 0;

  bool operator==(const UpdateManifest&) const = default;
};
constexpr auto json_record(json::Tag<UpdateManifest>) {
  using T = UpdateManifest;
  return json::record(json::field("product", &T::product), json::field("channel", &T::channel),
                      json::field("platform", &T::platform), json::field("arch", &T::arch),
                      json::field("version", &T::version), json::field("file", &T::file), json::field("size", &T::size),
                      json::field("sha256", &T::sha256), json::field("published", &T::published));
}

/// The manifest in a document of the update store, if `key` has signed it and it is for this channel and target. Throws
/// `EngineError`.
UpdateManifest verify_update_information(BytesView document, std::string_view channel, const PublicKey& key,
                                         const UpdateTarget& target);

}  // namespace zelto::upkeep
