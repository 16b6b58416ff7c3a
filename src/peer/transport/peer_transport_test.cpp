#include <cstdlib>
#include <future>

#include "base/error.hpp"
#include "peer/transport/description_text.hpp"
#include "peer/transport/scripted_relay_test.hpp"
#include "peer/transport/transport_pair_test.hpp"
#include "rtc/turn_server_process_test.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

/// Before anything asks whom to trust.
const int trusts_test_services = setenv("SSL_CERT_FILE", ZELTO_TEST_SERVICES "/certificates/localhost.pem", 1);

const std::string only_tls = "--no-udp --no-tcp --no-dtls --cert " ZELTO_TEST_SERVICES
                             "/certificates/localhost.pem --pkey " ZELTO_TEST_SERVICES "/certificates/localhost.key";

wire::IceServer relay(std::vector<std::string> urls) {
  return {std::move(urls), SecretText("user"), SecretText("secret")};
}

async::Awaitable<Bytes> next_message(rtc::DataChannel& channel) {
  while (auto event = co_await channel.next_event()) {
    if (auto* message = std::get_if<rtc::ChannelMessage>(&*event)) co_return std::move(message->bytes);
  }
  co_return Bytes();
}

/// Two computers that meet after a pause, talk and part.
async::Awaitable<> meet(std::vector<wire::IceServer> servers, bool relay_only, Duration pause, std::string name) {
  TransportPair pair = co_await TransportPair::make(std::move(servers), relay_only);
  co_await async::sleep_for(pause);
  co_await pair.connect(pair.viewer.local_offer);
  const rtc::PeerConnection& connection = *pair.viewer.transport.peer_connection;
  EXPECT_EQ(connection.selected_pair()->is_relayed, relay_only);
  EXPECT_EQ(transport_name_for_log(pair.viewer.transport), name);
  EXPECT_EQ(remote_certificate_sha256(*pair.host.peer_connection),
            sdp_dtls_fingerprint_sha256(pair.viewer.local_offer));

  auto arrived = co_await pair.host.incoming_channels.receive();
  EXPECT_EQ(arrived->settings().label, "zelto-control-v1");
  const Bytes message(60'000, 7);
  EXPECT_TRUE(co_await pair.viewer.control_channel.send(message));
  EXPECT_EQ(co_await next_message(*arrived), message);
  co_await pair.close();
}

TEST(PeerTransport, connects_directly) {
  run(meet({}, false, 0s, "udp"));
}

TEST(PeerTransport, connects_through_every_kind_of_relay) {
  const std::string udp = "turn:127.0.0.1:{}";
  const std::string tcp = "turn:127.0.0.1:{}?transport=tcp";
  const struct {
    std::string options;
    std::vector<std::string> urls;
    const char* name;
    Duration pause = 0s;
  } cases[] = {
      {"--no-tcp --no-tls --no-dtls", {udp}, "udp"},
      {"--no-udp --no-tls --no-dtls", {tcp}, "tcp"},
      {"--no-udp --no-tls --no-dtls", {udp, tcp}, "tcp"},
      {"--no-udp --no-tls --no-dtls --stale-nonce=1", {tcp}, "tcp", 1500ms},
      {only_tls, {"turns:localhost:{}"}, "tls"},
  };
  for (auto [options, urls, name, pause] : cases) {
    const rtc::TurnServerProcess server(options);
    if (name != std::string_view("udp")) server.wait_until_it_accepts_connections();
    for (std::string& url : urls) url = fmt::format(fmt::runtime(url), server.port());
    run(meet({relay(urls)}, true, pause, name));
  }
}

async::Awaitable<> open_many_channels() {
  TransportPair pair = co_await TransportPair::make();
  co_await pair.connect(pair.viewer.local_offer);
  std::vector<rtc::DataChannel> channels{pair.viewer.control_channel};
  while (channels.size() < 5) channels.push_back(pair.viewer.transport.peer_connection->create_data_channel({}));
  std::optional<rtc::ChannelEvent> last;
  while (auto event = co_await channels.back().next_event()) last = std::move(event);
  EXPECT_TRUE(std::holds_alternative<rtc::ChannelClosed>(last.value()));
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(co_await (co_await pair.host.incoming_channels.receive())->send(Bytes{1}));
  co_await pair.close();
}

TEST(PeerTransport, closes_channels_when_too_many_wait) {
  run(open_many_channels());
}

async::Awaitable<> drop_while_others_work() {
  std::optional<TransportPair> pair = co_await TransportPair::make();
  co_await pair->connect(pair->viewer.local_offer);
  std::promise<void> dropped;
  std::promise<bool> came_first;
  // All connections share this thread.
  boost::asio::post(rtc::default_transport_runtime()->executor(),
                    [&] { came_first.set_value(dropped.get_future().wait_for(10s) == std::future_status::ready); });
  pair.reset();
  dropped.set_value();
  EXPECT_TRUE(came_first.get_future().get());
}

TEST(PeerTransport, is_dropped_without_waiting) {
  run(drop_while_others_work());
}

async::Awaitable<> fail(std::vector<wire::IceServer> servers, std::string sentence, Duration limit) {
  const Instant start = SteadyClock::now();
  try {
    co_await build_ready_transport(std::move(servers), true);
    ADD_FAILURE() << "expected: " << sentence;
  } catch (const EngineError& error) {
    EXPECT_EQ(error.what(), sentence);
  }
  EXPECT_LT(SteadyClock::now() - start, limit);
}

TEST(PeerTransport, needs_a_relay_that_answers_when_nothing_else_is_allowed) {
  const std::string sentence = "no usable relay candidate was gathered";
  ScriptedRelay silent([](auto& client) { client.hold(); });
  run(fail({relay({silent.url()})}, sentence, 4s));

  const rtc::TurnServerProcess nameless(only_tls);
  nameless.wait_until_it_accepts_connections();
  run(fail({relay({fmt::format("turns:127.0.0.1:{}", nameless.port())})}, sentence, 2s));
}

TEST(PeerTransport, can_be_kept_to_tcp) {
  const rtc::TurnServerProcess server;
  server.wait_until_it_accepts_connections();
  setenv("ZELTO_TURN_TCP_ONLY", "1", 1);
  run(meet({relay({server.url(), server.url() + "?transport=tcp"})}, true, 0s, "tcp"));
  run(fail({relay({server.url()})}, "Cannot create the native WebRTC transport", 1s));
  run(meet({relay({server.url()})}, false, 0s, "udp"));
  unsetenv("ZELTO_TURN_TCP_ONLY");
}

}  // namespace
}  // namespace zelto::peer
