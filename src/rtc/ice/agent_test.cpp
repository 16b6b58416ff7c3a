#include "rtc/ice/agent.hpp"

#include <gtest/gtest.h>

#include "rtc/ice/virtual_network_test.hpp"
#include "rtc/ice/virtual_turn_server_test.hpp"

namespace zelto::rtc::ice {
namespace {

using namespace std::chrono_literals;

const Endpoint server_address = endpoint("198.51.100.1", 3478);

Server stun_server() {
  return {{"stun:198.51.100.1"}, "", SecretText()};
}
Server turn_server(std::string_view credential = "secret") {
  return {{"turn:198.51.100.1"}, "user", SecretText(credential)};
}

/// The waits that the engine sets for sessions over any path, and over relays only.
Settings session_settings(TransportPolicy policy = TransportPolicy::all) {
  const bool relay_only = policy == TransportPolicy::relay;
  return {.policy = policy,
          .check_interval = 40ms,
          .peer_reflexive_wait = relay_only ? 0ms : 100ms,
          .relayed_wait = relay_only ? 0ms : 450ms};
}

/// One end of a connection: an agent on a host of the virtual network.
class Side {
public:
  Side(VirtualNetwork& network, const char* address, const Settings& settings, std::vector<Server> servers = {})
      : agent(settings, std::move(servers)), network_(network), local_(endpoint(address, 5000)) {
    network.attach(local_, [this](const Endpoint& source, BytesView bytes) {
      if (const auto payload = agent.on_datagram(network_.now(), source, bytes)) {
        received.emplace_back(as_text(*payload));
        agent.confirm(network_.now());
      }
      pump();
    });
    network.add_clockwork([this] { return agent.deadline(); },
                          [this] {
                            agent.on_deadline(network_.now());
                            pump();
                          });
  }

  void gather() {
    agent.gather(network_.now(), local_, {});
    pump();
  }

  /// Gives this side the description of the other: credentials and the candidates known so far.
  void start(const Side& other, Role role) {
    agent.start(network_.now(), other.agent.local_credentials(), role);
    for (const Candidate& candidate : other.agent.local_candidates()) add(candidate);
    pump();
  }

  /// Tells the other side of each further candidate as soon as it is found.
  void trickle_to(Side& other, Duration delay) {
    on_candidate_ = [this, &other, delay](const Candidate& candidate) {
      network_.after(delay, [&other, candidate] { other.add(candidate); });
    };
  }

  void add(const Candidate& candidate) {
    EXPECT_TRUE(agent.add_remote_candidate(network_.now(), to_line(candidate)));
    pump();
  }

  void send(std::string_view text) {
    const auto datagram = agent.wrap(as_bytes(text));
    ASSERT_TRUE(datagram);
    network_.send(local_, datagram->destination, Bytes(datagram->bytes.begin(), datagram->bytes.end()));
  }

  /// Sends something ten times a second, as a session does.
  void talk() {
    if (agent.state() == State::failed) return;
    send("news");
    network_.after(100ms, [this] { talk(); });
  }

  void close() {
    agent.close(network_.now());
    pump();
  }

  std::string path() const {
    const auto pair = agent.selected_pair();
    if (!pair) return "none";
    const auto name = [](const Candidate& candidate) {
      const std::string line = to_line(candidate);
      const std::size_t type = line.find("typ ") + 4;
      return line.substr(type, line.find(' ', type) - type);
    };
    return name(pair->local) + "-" + name(pair->remote) + (pair->is_relayed ? " relayed" : "");
  }

  bool is_connected() const { return agent.state() == State::connected; }

  Agent agent;
  std::vector<State> states;
  std::vector<std::string> received;
  std::set<Endpoint> unreachable;

private:
  void pump() {
    while (const auto datagram = agent.take_datagram()) {
      if (unreachable.contains(datagram->destination)) {
        agent.on_send_error(network_.now(), datagram->destination);
      } else {
        network_.send(local_, datagram->destination, datagram->bytes);
      }
    }
    while (const auto event = agent.take_event()) {
      if (const auto* changed = std::get_if<Agent::StateChanged>(&*event)) states.push_back(changed->state);
      if (const auto* found = std::get_if<Agent::CandidateFound>(&*event); found && on_candidate_) {
        on_candidate_(found->candidate);
      }
    }
  }

  VirtualNetwork& network_;
  Endpoint local_;
  std::function<void(const Candidate&)> on_candidate_;
};

/// Two sides that exchange their descriptions as soon as they have gathered, and a server for both.
struct Connection {
  explicit Connection(const Settings& settings = session_settings(), std::vector<Server> servers = {},
                      const char* a_address = "203.0.113.1", const char* b_address = "203.0.113.2")
      : a(network, a_address, settings, servers), b(network, b_address, settings, servers) {}

  void start(Duration offer_delay = {}, Duration answer_delay = 20ms) {
    a.gather();
    network.run_until([&] { return a.agent.is_gathering_complete(); }, 10s);
    network.run_for(offer_delay);
    b.start(a, Role::controlled);
    b.gather();
    network.run_until([&] { return b.agent.is_gathering_complete(); }, 10s);
    network.run_for(answer_delay);
    a.start(b, Role::controlling);
  }

  bool connects(Duration limit) {
    return network.run_until([&] { return a.is_connected() && b.is_connected(); }, limit);
  }

  bool carries(int count = 1) {
    a.received.clear();
    b.received.clear();
    for (int i = 0; i < count; ++i) {
      a.send("to b");
      b.send("to a");
    }
    network.run_for(200ms);
    return a.received == std::vector<std::string>(count, "to a") &&
           b.received == std::vector<std::string>(count, "to b");
  }

  VirtualNetwork network;
  VirtualTurnServer server{network, server_address, "user", "secret"};
  Side a;
  Side b;
};

const std::vector<State> undisturbed = {State::checking, State::connected};

TEST(IceAgent, connects_over_the_best_way_there_is) {
  struct Case {
    const char* name;
    TransportPolicy policy;
    std::vector<Server> servers;
    bool a_is_hidden;
    bool b_is_hidden;
    const char* path;
    Duration limit;
  };
  const Case cases[] = {
      {"open", TransportPolicy::all, {stun_server(), turn_server()}, false, false, "host-host", 45ms},
      {"one router", TransportPolicy::all, {stun_server()}, true, false, "srflx-host", 45ms},
      {"two routers", TransportPolicy::all, {stun_server()}, true, true, "srflx-srflx", 600ms},
      {"no server knows the router", TransportPolicy::all, {}, true, false, "prflx-host", 45ms},
      {"relay only", TransportPolicy::relay, {turn_server()}, true, true, "relay-relay relayed", 200ms},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Connection connection(session_settings(c.policy), c.servers, "10.0.0.1", "10.1.0.1");
    if (c.a_is_hidden) connection.network.hide("10.0.0.1", "203.0.113.1");
    if (c.b_is_hidden) connection.network.hide("10.1.0.1", "203.0.113.2");
    connection.start();
    EXPECT_TRUE(connection.connects(c.limit));
    EXPECT_EQ(connection.a.path(), c.path);
    EXPECT_TRUE(connection.carries());
    connection.network.run_for(10min);
    EXPECT_TRUE(connection.carries());
    EXPECT_EQ(connection.a.states, undisturbed);
    EXPECT_EQ(connection.b.states, undisturbed);
  }
}

TEST(IceAgent, bears_bad_weather) {
  const VirtualNetwork::Weather weathers[] = {
      {.loss = 0.3},
      {.repetition = 1},
      {.delay = 5ms, .jitter = 300ms},
      {.delay = 150ms, .jitter = 100ms, .loss = 0.1, .repetition = 0.1},
  };
  for (const auto& weather : weathers) {
    for (const auto policy : {TransportPolicy::all, TransportPolicy::relay}) {
      SCOPED_TRACE(&weather - weathers);
      Connection connection(session_settings(policy), {turn_server()});
      connection.network.weather = weather;
      connection.start();
      EXPECT_TRUE(connection.connects(3s));
      connection.network.run_for(5min);
      EXPECT_EQ(connection.a.states, undisturbed);
      EXPECT_EQ(connection.b.states, undisturbed);
    }
  }
}

TEST(IceAgent, survives_cuts_as_its_limits_say) {
  struct Case {
    Duration cut;
    std::vector<State> states;
  };
  const Case cases[] = {
      {4s, {State::checking, State::connected}},
      {8s, {State::checking, State::connected, State::disconnected, State::connected}},
      {40s, {State::checking, State::connected, State::disconnected, State::failed}},
  };
  for (const Case& c : cases) {
    for (const auto policy : {TransportPolicy::all, TransportPolicy::relay}) {
      SCOPED_TRACE(c.cut / 1s);
      Connection connection(session_settings(policy), {turn_server()});
      connection.start();
      ASSERT_TRUE(connection.connects(1s));
      const std::string path = connection.a.path();
      connection.a.talk();
      connection.b.talk();
      connection.network.run_for(1min);
      connection.network.is_cut = true;
      connection.network.run_for(c.cut);
      connection.network.is_cut = false;
      connection.network.run_for(1min);
      EXPECT_EQ(connection.a.states, c.states);
      EXPECT_EQ(connection.b.states, c.states);
      EXPECT_EQ(connection.a.path(), path);
      connection.a.received.clear();
      connection.network.run_for(1s);
      EXPECT_EQ(connection.a.received.size(), c.states.back() == State::connected ? 10 : 0);
    }
  }
}

TEST(IceAgent, connects_after_a_cut_at_the_start) {
  Connection connection;
  connection.network.is_cut = true;
  connection.start();
  connection.network.run_for(10s);
  connection.network.is_cut = false;
  EXPECT_TRUE(connection.connects(2500ms));
}

TEST(IceAgent, fails_when_nobody_ever_answers) {
  Connection connection;
  connection.network.is_cut = true;
  connection.start();
  connection.network.run_for(29s);
  EXPECT_EQ(connection.a.agent.state(), State::checking);
  connection.network.run_for(2s);
  EXPECT_EQ(connection.a.agent.state(), State::failed);
  EXPECT_EQ(connection.a.agent.deadline(), std::nullopt);
}

TEST(IceAgent, an_offer_may_wait_two_minutes) {
  for (const auto policy : {TransportPolicy::all, TransportPolicy::relay}) {
    Connection connection(session_settings(policy), {stun_server(), turn_server()}, "10.0.0.1", "10.1.0.1");
    connection.network.hide("10.0.0.1", "203.0.113.1");
    connection.network.hide("10.1.0.1", "203.0.113.2");
    connection.start(119s);
    EXPECT_TRUE(connection.connects(600ms));
    EXPECT_EQ(connection.a.path(), policy == TransportPolicy::all ? "srflx-srflx" : "relay-relay relayed");
  }
}

TEST(IceAgent, keeps_a_relay_for_hours_and_gives_it_back) {
  Connection connection(session_settings(TransportPolicy::relay), {turn_server()});
  connection.start();
  ASSERT_TRUE(connection.connects(1s));
  for (int i = 0; i < 24; ++i) {
    connection.network.run_for(7min);
    connection.server.change_nonce();
    EXPECT_TRUE(connection.carries());
  }
  EXPECT_EQ(connection.a.states, undisturbed);

  // Once the channels are bound nothing needs the long form any more.
  connection.server.datagrams_in_indications = 0;
  EXPECT_TRUE(connection.carries(100));
  EXPECT_EQ(connection.server.datagrams_in_indications, 0);
  EXPECT_EQ(connection.server.allocation_count(), 2);

  connection.server.change_nonce();
  connection.a.close();
  connection.b.close();
  EXPECT_TRUE(connection.network.run_until(
      [&] { return connection.a.agent.is_released() && connection.b.agent.is_released(); }, 100ms));
  EXPECT_EQ(connection.server.allocation_count(), 0);
}

TEST(IceAgent, announces_no_address_that_only_a_stream_has) {
  for (const bool is_stream : {false, true}) {
    Server server = turn_server();
    if (is_stream) server.urls_over_stream = server.urls;
    Connection connection(session_settings(), {server}, "10.0.0.1", "10.1.0.1");
    connection.network.hide("10.0.0.1", "203.0.113.1");
    connection.a.gather();
    ASSERT_TRUE(connection.network.run_until([&] { return connection.a.agent.is_gathering_complete(); }, 1s));
    std::string lines;
    for (const Candidate& candidate : connection.a.agent.local_candidates()) lines += to_line(candidate) + "\n";
    EXPECT_NE(lines.find("typ relay"), std::string::npos);
    EXPECT_EQ(lines.find("203.0.113.1") == std::string::npos, is_stream) << lines;
  }
}

TEST(IceAgent, closes_in_time_without_its_server) {
  Connection connection(session_settings(TransportPolicy::relay), {turn_server()});
  connection.start();
  ASSERT_TRUE(connection.connects(1s));
  connection.network.is_cut = true;
  connection.a.close();
  EXPECT_TRUE(connection.network.run_until([&] { return connection.a.agent.is_released(); }, 1100ms));
  EXPECT_EQ(connection.a.agent.state(), State::closed);
  EXPECT_EQ(connection.a.agent.deadline(), std::nullopt);
}

TEST(IceAgent, a_lost_relay_matters_only_when_it_is_used) {
  for (const auto policy : {TransportPolicy::all, TransportPolicy::relay}) {
    Connection connection(session_settings(policy), {turn_server()});
    connection.start();
    ASSERT_TRUE(connection.connects(1s));
    connection.server.forget_everything();
    connection.network.run_for(20min);
    EXPECT_EQ(connection.a.agent.state(), policy == TransportPolicy::all ? State::connected : State::failed);
  }
}

TEST(IceAgent, takes_another_way_when_the_used_one_ends) {
  Connection connection(session_settings(), {turn_server()});
  connection.start();
  ASSERT_TRUE(connection.connects(1s));
  ASSERT_EQ(connection.a.path(), "host-host");
  connection.network.is_blocked = [](const Endpoint& source, const Endpoint& destination) {
    return source.port() == 5000 && destination.port() == 5000;
  };
  connection.network.run_for(10s);
  EXPECT_TRUE(connection.carries());
  EXPECT_TRUE(connection.a.agent.selected_pair()->is_relayed);
  EXPECT_EQ(connection.a.states, undisturbed);
  EXPECT_EQ(connection.b.states, undisturbed);
}

TEST(IceAgent, follows_a_peer_whose_address_changes) {
  for (const bool offerer_is_hidden : {true, false}) {
    SCOPED_TRACE(offerer_is_hidden);
    Connection connection(session_settings(), {stun_server()}, "10.0.0.1", "10.1.0.1");
    connection.network.hide(offerer_is_hidden ? "10.0.0.1" : "10.1.0.1", "203.0.113.1");
    connection.start();
    ASSERT_TRUE(connection.connects(1s));
    connection.network.run_for(1min);
    connection.network.restart_routers();
    connection.network.run_for(10s);
    EXPECT_TRUE(connection.carries());
    EXPECT_EQ(connection.a.states, undisturbed);
    EXPECT_EQ(connection.b.states, undisturbed);
  }
}

TEST(IceAgent, candidates_may_come_one_by_one_and_late) {
  Connection connection(session_settings(TransportPolicy::relay), {turn_server()});
  connection.a.trickle_to(connection.b, 300ms);
  connection.b.trickle_to(connection.a, 300ms);
  connection.b.start(connection.a, Role::controlled);
  connection.a.start(connection.b, Role::controlling);
  connection.a.gather();
  connection.b.gather();
  EXPECT_TRUE(connection.connects(500ms));
}

TEST(IceAgent, waits_for_a_better_pair_as_long_as_it_is_told) {
  Connection connection(session_settings(), {turn_server()});
  connection.network.is_blocked = [](const Endpoint& source, const Endpoint& destination) {
    return source.port() == 5000 && destination.port() == 5000;
  };
  connection.start();
  const Instant begin = connection.network.now();
  ASSERT_TRUE(connection.connects(1s));
  EXPECT_TRUE(connection.a.agent.selected_pair()->is_relayed);
  EXPECT_GE(connection.network.now() - begin, 450ms);
  EXPECT_LE(connection.network.now() - begin, 500ms);
}

TEST(IceAgent, settles_who_controls) {
  for (const Role role : {Role::controlling, Role::controlled}) {
    Connection connection;
    connection.a.gather();
    connection.b.gather();
    connection.a.start(connection.b, role);
    connection.b.start(connection.a, role);
    EXPECT_TRUE(connection.connects(1s));
  }
}

TEST(IceAgent, listens_to_nobody_else) {
  Connection connection;
  connection.start();
  ASSERT_TRUE(connection.connects(1s));
  const Endpoint stranger = endpoint("203.0.113.66", 5000);
  const Endpoint target = endpoint("203.0.113.1", 5000);
  int answers = 0;
  connection.network.attach(stranger, [&](const Endpoint&, BytesView) { ++answers; });
  const std::string user = connection.a.agent.local_credentials().username_fragment + ":x";
  connection.network.send(stranger, target,
                          stun::MessageWriter(stun::Method::binding, stun::Class::request, {})
                              .text(stun::Attribute::username, user)
                              .integrity(as_bytes("guess"))
                              .fingerprint()
                              .take());
  connection.network.send(stranger, target, {20, 1, 2, 3});
  connection.network.run_for(100ms);
  EXPECT_EQ(answers, 0);
  EXPECT_TRUE(connection.a.received.empty());
}

TEST(IceAgent, gathering_ends_when_every_server_has_answered_or_will_not) {
  struct Case {
    const char* name;
    Server server;
    Duration server_sleep;
    bool is_unreachable;
    std::size_t candidates;
    Duration earliest;
    Duration latest;
  };
  const Case cases[] = {
      {"quick", turn_server(), 0s, false, 1, 0s, 100ms},
      {"over a slow stream", turn_server(), 4200ms, false, 1, 4s, 4400ms},
      {"silent", turn_server(), 1h, false, 0, 5s, 10s},
      {"unreachable", turn_server(), 0s, true, 0, 0s, 1ms},
      {"wrong password", turn_server("wrong"), 0s, false, 0, 0s, 200ms},
      {"a name that nobody looks up", {{"turn:relay.example"}, "user", SecretText("secret")}, 0s, false, 0, 5s, 10s},
      {"only over TLS", {{"turns:198.51.100.1", "stuns:198.51.100.1"}, "user", SecretText("x")}, 0s, false, 0, 0s, 1ms},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    VirtualNetwork network;
    VirtualTurnServer server(network, server_address, "user", "secret");
    const Instant begin = network.now();
    server.sleep(c.server_sleep);
    Side side(network, "203.0.113.1", session_settings(TransportPolicy::relay), {c.server});
    if (c.is_unreachable) side.unreachable.insert(server_address);
    side.gather();
    EXPECT_TRUE(network.run_until([&] { return side.agent.is_gathering_complete(); }, c.latest));
    EXPECT_GE(network.now() - begin, c.earliest);
    EXPECT_EQ(side.agent.local_candidates().size(), c.candidates);
  }
}

TEST(IceAgent, lists_one_address_for_each_of_the_computer) {
  using Address = boost::asio::ip::address;
  struct Case {
    const char* socket;
    std::vector<const char*> own;
    std::vector<std::string> listed;
  };
  const Case cases[] = {
      {"0.0.0.0", {"192.168.1.2", "2001:db8::2", "10.0.0.2", "127.0.0.1"}, {"192.168.1.2", "10.0.0.2"}},
      {"0.0.0.0", {}, {"127.0.0.1"}},
      {"127.0.0.1", {"192.168.1.2"}, {"127.0.0.1"}},
      {"::", {"192.168.1.2", "2001:db8::2"}, {"2001:db8::2"}},
  };
  for (const Case& c : cases) {
    std::vector<Address> own;
    for (const char* address : c.own) own.push_back(boost::asio::ip::make_address(address));
    Agent agent({});
    agent.gather(Instant(), endpoint(c.socket, 5000), own);
    std::vector<std::string> listed;
    for (const Candidate& candidate : agent.local_candidates()) {
      listed.push_back(candidate.address.address().to_string());
      EXPECT_EQ(candidate.address.port(), 5000);
    }
    EXPECT_EQ(listed, c.listed);
    EXPECT_TRUE(agent.is_gathering_complete());
  }
}

}  // namespace
}  // namespace zelto::rtc::ice
