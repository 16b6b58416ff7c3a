#pragma once

#include "async/awaitable.hpp"
#include "peer/transport/ready_transport.hpp"
#include "session/connection/sealed_channel.hpp"

namespace zelto::peer {

using session::ControlLink;

/// Whether a channel that the peer opened is what both sides expect as their control channel.
bool is_control_channel(const rtc::ChannelSettings& settings);

/// Throws an `EngineError` when that will never be.
async::Awaitable<> until_open(rtc::DataChannel& channel);

}  // namespace zelto::peer
