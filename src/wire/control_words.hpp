#pragma once

#include <cstddef>
#include <string_view>

// The words of the small records on the control channel. What has more to tell than a word stands in a header of its
// own, such as drawing_message.hpp. Input has no word in front.
namespace zelto::wire {

// The host's.
inline constexpr std::string_view idle_notice = "zelto-video-idle-v1";  // there is no new picture to show
inline constexpr std::string_view input_posted = "zelto-input-posted-v1";
inline constexpr std::string_view input_unsupported = "zelto-input-unsupported-v1";
inline constexpr std::string_view cursor_prefix = "zelto-cursor-v1:";
inline constexpr std::string_view sound_prefix = "zelto-sound-v1:";
inline constexpr std::string_view print_prefix = "zelto-print-v1:";

// The viewer's.
inline constexpr std::string_view keyframe_request = "zelto-video-keyframe-v1";
inline constexpr std::string_view display_selection = "zelto-display-select-v1";  // and a byte: which one
inline constexpr std::string_view action_prefix = "zelto-action-v1:";
inline constexpr std::size_t longest_action = 40;  // behind its prefix

// Of both.
inline constexpr std::string_view voice_prefix = "zelto-voice-v1:";

}  // namespace zelto::wire
