#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.hpp"

namespace zelto::upkeep {

/// A diagnostic script that everybody may run, as the application offers it.
struct ApprovedScript {
  std::string id;
  std::string name;
  std::string description;
  std::string category;
};
constexpr auto json_record(json::Tag<ApprovedScript>) {
  using T = ApprovedScript;
  return json::record(json::field("id", &T::id), json::field("name", &T::name),
                      json::field("description", &T::description), json::field("category", &T::category));
}

struct ApprovedScriptRun {
  std::string id;
  std::string name;
  std::int32_t exit_code = 0;
  std::string output;
  std::uint64_t duration_ms = 0;
};
constexpr auto json_record(json::Tag<ApprovedScriptRun>) {
  using T = ApprovedScriptRun;
  return json::record(json::field("id", &T::id), json::field("name", &T::name), json::field("exit_code", &T::exit_code),
                      json::field("output", &T::output), json::field("duration_ms", &T::duration_ms));
}

std::vector<ApprovedScript> approved_script_catalogue();

/// Blocks. No other script runs than those of the catalogue; the log tells of both.
ApprovedScriptRun run_approved_script_by_id(std::string_view id);

}  // namespace zelto::upkeep
