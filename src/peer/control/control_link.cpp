#include "peer/control/control_link.hpp"

#include "session/connection/data_channels.hpp"

namespace zelto::peer {

bool is_control_channel(const rtc::ChannelSettings& settings) {
  return session::is_session_channel(settings, control_channel_label);
}

async::Awaitable<> until_open(rtc::DataChannel& channel) {
  return session::until_open(channel, "Control transport failed before authentication");
}

}  // namespace zelto::peer
