#pragma once

#include <cstdint>

#include "base/bytes.hpp"

namespace zelto::rtc {

/// CRC-32C, with the processor's own instruction where it has one. Packets carry it little-endian.
std::uint32_t crc32c(BytesView bytes);

}  // namespace zelto::rtc
