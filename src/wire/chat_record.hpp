#pragma once

#include <cstddef>
#include <string_view>

namespace zelto::wire {

// What the chat channel of a session carries: two words by which both sides agree to chat, and then messages.

inline constexpr std::string_view chat_grant = "ZCH1:grant";  // the host's word
inline constexpr std::string_view chat_ready = "ZCH1:ready";  // the viewer's answer
inline constexpr std::string_view chat_text_prefix = "ZCH1:text:";

inline constexpr std::size_t longest_chat_text = 2048;
inline constexpr std::size_t largest_sealed_chat_record = 2176;

/// Throws an `EngineError` for what is no plain-text message. The text must be valid UTF-8.
void validate_chat_text(std::string_view text);

/// The text of a received message, inside of it. Throws an `EngineError` when it is none.
std::string_view read_chat_message(std::string_view record);

}  // namespace zelto::wire
