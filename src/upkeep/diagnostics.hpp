#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.hpp"

namespace zelto::upkeep {

/// The file that a person can send to support.
struct DiagnosticsFile {
  std::string path;
  std::uint64_t size_bytes = 0;
  std::string log_dir;
};
constexpr auto json_record(json::Tag<DiagnosticsFile>) {
  using T = DiagnosticsFile;
  return json::record(json::field("path", &T::path), json::field("size_bytes", &T::size_bytes),
                      json::field("log_dir", &T::log_dir));
}

/// Gathers the latest log lines, without secrets, and what else explains a connection. Blocks.
DiagnosticsFile export_diagnostics(std::string_view version);

}  // namespace zelto::upkeep
