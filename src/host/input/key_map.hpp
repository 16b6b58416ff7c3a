#pragma once

#include <cstdint>
#include <optional>

#include "platform/input_sink.hpp"

namespace zelto::host {

/// Where the key with a USB usage is on the host's keyboard; nothing when the host has no such key.
std::optional<platform::KeyPlace> key_of_usage(std::uint16_t usage, platform::InputSink& sink);

}  // namespace zelto::host
