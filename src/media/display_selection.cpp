#include "media/display_selection.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <thread>
#include <utility>

#include "base/error.hpp"
#include "base/number_text.hpp"
#include "media/input_desktop.hpp"

namespace zelto::media {
namespace {

constexpr std::string_view one_display_prefix = "dxgi:";
constexpr std::size_t longest_name = 128;

/// The text before the next colon, which is taken off with it; nothing when there is none.
std::optional<std::string_view> take_field(std::string_view& text) {
  const std::size_t colon = text.find(':');
  if (colon == text.npos) return std::nullopt;
  const std::string_view field = text.substr(0, colon);
  text.remove_prefix(colon + 1);
  return field;
}

std::optional<DisplayInfo> find_display(const std::vector<DisplayInfo>& displays, std::string_view id) {
  const auto wanted = read_display_id(id);
  return wanted ? current_display(displays, *wanted) : std::nullopt;
}

void follow_when_on_sign_in_screen(platform::Seat& seat) {
  if (sign_in_host_mode()) follow_input_desktop(seat.desktops());
}

}  // namespace

std::string display_selection_id(const DisplayInfo& display) {
  if (display.is_combined()) return std::string(all_displays_id);
  return fmt::format("{}{}:{}:{}", one_display_prefix, display.adapter, display.output, display.name);
}

std::vector<std::string> display_selection_ids(const std::vector<DisplayInfo>& displays) {
  std::vector<std::string> ids;
  for (const DisplayInfo& display : displays) ids.push_back(display_selection_id(display));
  return ids;
}

std::optional<DisplayInfo> read_display_id(std::string_view id) {
  if (id == all_displays_id) return DisplayInfo{.name = "all", .adapter = DisplayInfo::all_adapters};
  if (!id.starts_with(one_display_prefix)) return std::nullopt;
  id.remove_prefix(one_display_prefix.size());
  const auto adapter = read_number<std::uint32_t>(take_field(id).value_or(""));
  const auto output = read_number<std::uint32_t>(take_field(id).value_or(""));
  if (!adapter || !output || id.empty() || id.size() > longest_name) return std::nullopt;
  return DisplayInfo{.name = std::string(id), .adapter = *adapter, .output = *output};
}

bool is_valid_display_id(std::string_view id) {
  return id != all_displays_id && read_display_id(id);
}

std::vector<DisplayInfo> list_capture_displays(platform::Seat& seat, bool include_all) {
  follow_when_on_sign_in_screen(seat);
  auto displays = list_displays(seat.displays());
  if (!displays) return {};
  if (include_all && displays->size() > 1) {
    if (auto all = all_displays_bounds(*displays)) displays->push_back(std::move(*all));
  }
  return std::move(*displays);
}

std::optional<std::string> first_display_id(platform::Seat& seat) {
  const auto displays = list_capture_displays(seat, false);
  return displays.empty() ? std::nullopt : std::optional(display_selection_id(displays.front()));
}

std::vector<std::string> display_choice_ids(platform::Seat& seat, std::string_view selected, bool include_all) {
  if (!is_valid_display_id(selected)) return {};
  std::vector<std::string> ids = display_selection_ids(list_capture_displays(seat, include_all));
  if (ids.size() < 2) ids.clear();
  return ids;
}

DisplayInfo resolve_display_selection(platform::Seat& seat, std::string_view id) {
  follow_when_on_sign_in_screen(seat);
  const auto displays = list_displays(seat.displays());
  if (id == all_displays_id) {
    auto all = displays ? all_displays_bounds(*displays) : std::nullopt;
    if (!all) throw EngineError("The displays are unavailable");
    return std::move(*all);
  }
  if (!displays) throw EngineError(capture_error_text(displays.error()));
  if (auto found = find_display(*displays, id)) return std::move(*found);
  if (displays->empty()) throw EngineError("The selected display is unavailable");
  return displays->front();
}

bool display_is_available(platform::Seat& seat, std::string_view id) {
  return is_valid_display_id(id) && find_display(list_capture_displays(seat, false), id);
}

std::optional<DisplayInfo> resolve_display_target(platform::Seat& seat, std::string_view id) {
  try {
    return resolve_display_selection(seat, id);
  } catch (const EngineError&) {
    return std::nullopt;
  }
}

CaptureWorker resolve_display_selection_for_host(const std::shared_ptr<platform::Seat>& seat, std::string_view id) {
  for (const Instant end = SteadyClock::now() + std::chrono::seconds(1);;) {
    try {
      return start_capture_worker(seat, resolve_display_selection(*seat, id));
    } catch (const EngineError&) {
      // While displays are switched, one may go in the moment in which it was found.
      if (SteadyClock::now() >= end) throw;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

}  // namespace zelto::media
