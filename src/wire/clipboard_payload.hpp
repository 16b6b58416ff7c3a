#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::wire {

inline constexpr std::size_t max_clipboard_text = 1'048'576;

namespace clipboard {

struct Text {
  SecretText text;
  bool operator==(const Text&) const = default;
};

/// A picture in a file format of its own, such as PNG.
struct Picture {
  SecretBytes image;
  bool operator==(const Picture&) const = default;
};

struct File {
  std::string name;
  SecretBytes contents;
  bool operator==(const File&) const = default;
};

struct Files {
  std::vector<File> files;
  bool operator==(const Files&) const = default;
};

}  // namespace clipboard

/// What a clipboard transfer carries as a whole.
using ClipboardPayload = std::variant<clipboard::Text, clipboard::Picture, clipboard::Files>;

/// True when a text is too long to cross or holds a zero character.
bool text_is_unsafe_for_clipboard(std::string_view text);

/// Nothing for content that no peer would accept.
std::optional<SecretBytes> encode_clipboard_payload(const ClipboardPayload& payload);
std::optional<ClipboardPayload> decode_clipboard_payload(BytesView bytes);

/// Nothing unless the bytes are a text that may be put on a clipboard.
std::optional<SecretText> decode_clipboard_text(BytesView bytes);

}  // namespace zelto::wire
