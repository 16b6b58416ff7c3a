#pragma once

#include <cstdint>

/// The first bytes of H.264 payloads (RFC 6184).
namespace zelto::rtc::h264 {

constexpr std::uint8_t last_unit_type = 23;  // the types above are kinds of packets
constexpr std::uint8_t aggregate = 24;       // STAP-A: several whole units
constexpr std::uint8_t fragment = 28;        // FU-A: a part of one unit

constexpr std::uint8_t fragment_start = 0x80;
constexpr std::uint8_t fragment_end = 0x40;

constexpr std::uint8_t type_of(std::uint8_t first_byte) {
  return first_byte & 0x1f;
}
constexpr std::uint8_t importance_of(std::uint8_t first_byte) {
  return first_byte & 0x60;
}

}  // namespace zelto::rtc::h264
