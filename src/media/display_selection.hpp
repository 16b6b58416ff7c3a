#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "media/capture_worker.hpp"
#include "media/displays.hpp"
#include "platform/seat.hpp"

namespace zelto::media {

/// What names all displays together. One display is named by "dxgi:", its adapter, its output and its name.
constexpr std::string_view all_displays_id = "dxgi-all";

/// For whoever has no display now: the first that there will be.
constexpr std::string_view later_display_id = "dxgi:0:0:later";

std::string display_selection_id(const DisplayInfo& display);
std::vector<std::string> display_selection_ids(const std::vector<DisplayInfo>& displays);

/// What an id tells of its display, which is enough to find it with `current_display`; nothing for what is no id.
std::optional<DisplayInfo> read_display_id(std::string_view id);

/// True for the form of one display's id. Whoever stores a choice must ask this first: what is no id at all would
/// still resolve to some display.
bool is_valid_display_id(std::string_view id);

/// The displays in the one order that choices, pointer positions and the viewer's list share: all displays together
/// come last, when wanted and when there are several. None when they cannot be listed.
std::vector<DisplayInfo> list_capture_displays(platform::Seat& seat, bool include_all);

std::optional<std::string> first_display_id(platform::Seat& seat);

/// What a viewer of the selected display can choose from; empty when there is no choice.
std::vector<std::string> display_choice_ids(platform::Seat& seat, std::string_view selected, bool include_all);

/// The display with this id; else the one with its name, else the first one. Fails with an `EngineError` when there is
/// none.
DisplayInfo resolve_display_selection(platform::Seat& seat, std::string_view id);

/// Whether exactly this display is there, by its id or by its name. Blocks.
bool display_is_available(platform::Seat& seat, std::string_view id);

/// The same as `resolve_display_selection`, and nothing instead of a failure.
std::optional<DisplayInfo> resolve_display_target(platform::Seat& seat, std::string_view id);

/// Resolves the id and starts capturing there.
CaptureWorker resolve_display_selection_for_host(const std::shared_ptr<platform::Seat>& seat, std::string_view id);

}  // namespace zelto::media
