#include "peer/control/control_link.hpp"

#include "base/error.hpp"

namespace zelto::peer {

bool is_control_channel(const rtc::ChannelSettings& settings) {
  return settings.label == control_channel_label && settings.ordered && !settings.max_packet_lifetime &&
         !settings.max_retransmits && settings.protocol.empty() && !settings.negotiated;
}

async::Awaitable<> until_open(rtc::DataChannel& channel) {
  const auto event = co_await channel.next_event();
  require(event && std::holds_alternative<rtc::ChannelOpened>(*event),
          "Control transport failed before authentication");
}

}  // namespace zelto::peer
