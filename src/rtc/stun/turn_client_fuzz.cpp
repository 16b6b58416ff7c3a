/*
 * Feeds arbitrary datagrams to one client that was first granted an address and a channel. The
 * client is static, so what one input changes in it stays for the next.
 */
#include "rtc/stun/turn_client.hpp"

#include "rtc/stun/granting_server_test.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto;
  using namespace zelto::rtc;
  const Instant now{std::chrono::hours(1)};
  const Endpoint peer(boost::asio::ip::make_address("203.0.113.5"), 4000);
  static stun::TurnClient client = [&] {
    stun::TurnClient granted(now, peer, "user", SecretText("secret"));
    stun::grant_everything(now, granted);
    granted.bind_channel(now, peer);
    stun::grant_everything(now, granted);
    return granted;
  }();
  if (const auto received = client.unwrap({data, size})) {
    // An empty payload may start right at the input's end.
    if (received->payload.data() < data || received->payload.data() + received->payload.size() > data + size) abort();
  }
  client.on_datagram(now, {data, size});
  return 0;
}
