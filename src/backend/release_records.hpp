#pragma once

#include <string>
#include <vector>

#include "backend/record_codec.hpp"

namespace zelto::backend {

/// One version that was released.
struct ReleaseVersionRow {
  std::string version;
};
constexpr auto json_record(json::Tag<ReleaseVersionRow>) {
  return json::record(json::field("version", &ReleaseVersionRow::version));
}

inline constexpr Decoder<std::vector<ReleaseVersionRow>> decode_release_version_rows = json::read;

}  // namespace zelto::backend
