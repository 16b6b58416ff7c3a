#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelto::rtc {

enum class MediaKind : std::uint8_t { audio, video };

constexpr std::string_view media_kind_name(MediaKind kind) {
  return kind == MediaKind::video ? "video" : "audio";
}

/// One way to code video or sound, as descriptions name it.
struct Codec {
  MediaKind kind = MediaKind::video;
  std::uint8_t payload_type = 0;
  std::string name;
  std::uint32_t clock_rate = 0;
  std::uint16_t channels = 0;         // 0 for video
  std::string parameters;             // "packetization-mode=1;profile-level-id=42e01f"
  std::vector<std::string> feedback;  // "nack pli"

  std::string mime_type() const { return std::string(media_kind_name(kind)) + "/" + name; }
  bool is_named(std::string_view other) const;
  /// One of the parameters; nothing when it isn't there.
  std::optional<std::string_view> parameter(std::string_view key) const;
  bool has_feedback(std::string_view wanted) const;
  /// For "rtx", which carries repaired packets: the payload type that they had.
  std::optional<std::uint8_t> repaired_payload_type() const;

  friend bool operator==(const Codec&, const Codec&) = default;
};

}  // namespace zelto::rtc
