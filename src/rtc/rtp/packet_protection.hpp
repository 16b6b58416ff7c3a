#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace zelto::rtc {

/// The layer below RTP: seals and opens packets in place. SRTP, once its keys are there.
class PacketProtection {
public:
  /// How much room `buffer` has behind the packet.
  static constexpr std::size_t trailer_room = 16;

  virtual ~PacketProtection() = default;

  /// The sealed size, or nothing when the packet must not leave.
  virtual std::optional<std::size_t> protect_rtp(std::span<std::uint8_t> buffer, std::size_t size) = 0;
  virtual std::optional<std::size_t> protect_rtcp(std::span<std::uint8_t> buffer, std::size_t size) = 0;

  /// The opened size, or nothing when the packet is forged, repeated or malformed.
  virtual std::optional<std::size_t> unprotect_rtp(std::span<std::uint8_t> packet) = 0;
  virtual std::optional<std::size_t> unprotect_rtcp(std::span<std::uint8_t> packet) = 0;
};

}  // namespace zelto::rtc
