#pragma once

#include <algorithm>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "rtc/ice/candidate.hpp"
#include "rtc/ice/server.hpp"
#include "rtc/ice/settings.hpp"
#include "rtc/stun/request.hpp"
#include "rtc/stun/turn_client.hpp"

namespace zelto::rtc::ice {

/// Collects the addresses under which this computer can be reached: its own, those that servers see, and relayed ones.
/// Keeps them alive afterwards.
class Gatherer {
public:
  using Address = boost::asio::ip::address;

  struct NameWanted {
    std::string host;
  };
  struct Found {
    Candidate candidate;
  };
  struct Complete {};
  struct RelayOpened {
    std::size_t relay;
    Candidate candidate;
  };
  struct RelayLost {
    std::size_t relay;
  };
  using Event = std::variant<NameWanted, Found, Complete, RelayOpened, RelayLost>;

  /// Throws an `EngineError` for servers that make no sense.
  Gatherer(TransportPolicy policy, std::vector<Server> servers);

  /// `socket` is the local address of the socket that serves for everything; `addresses` are the computer's own, for a
  /// socket that is bound to all of them.
  void start(Instant now, const Endpoint& socket, const std::vector<Address>& addresses);
  bool has_started() const { return has_started_; }
  bool is_complete() const { return is_complete_; }
  const std::vector<Candidate>& candidates() const { return candidates_; }

  void on_name(Instant now, std::string_view host, const std::vector<Address>& addresses);

  /// What a server sent, unless it came through a relay from a peer.
  void on_datagram(Instant now, const Endpoint& source, BytesView bytes);
  void on_send_error(Instant now, const Endpoint& destination);

  /// Once a path is found, nobody needs to know any more how the servers see this computer.
  void stop_queries() { repeats_queries_ = false; }
  /// Gives the relayed addresses back.
  void release(Instant now);
  bool is_released() const;

  std::size_t relay_count() const { return relays_.size(); }
  stun::TurnClient& relay(std::size_t index) { return relays_[index].client; }
  std::optional<std::size_t> relay_at(const Endpoint& server) const;
  bool has_queried(const Endpoint& server) const {
    return std::ranges::find(queries_, server, &Query::server) != queries_.end();
  }

  void on_deadline(Instant now);
  std::optional<Instant> deadline() const;
  std::optional<stun::Outgoing> take_datagram();
  std::optional<Event> take_event();

private:
  /// A URL whose host is still to be looked up.
  struct Target {
    ServerUrl url;
    std::size_t server;
    std::string text;
  };
  struct Query {
    Endpoint server;
    std::string url;
    std::optional<stun::Request> request;
    Instant again_at{};
    bool is_settled = false;  // the server answered once, or gave no answer
  };
  struct Relay {
    stun::TurnClient client;
    std::string url;
    bool is_over_stream = false;
    bool is_settled = false;
  };

  void contact(Instant now, const Target& target, const std::vector<Address>& addresses);
  void ask(Instant now, Query& query);
  void add_host_candidates(const std::vector<Address>& addresses);
  void add_reflexive(const Endpoint& mapped, const std::string& url);
  void add(Candidate candidate, const Address& base, std::string_view server);
  void collect_from_relays();
  void check_completeness();

  TransportPolicy policy_;
  std::vector<Server> servers_;
  std::vector<Target> unresolved_;
  std::optional<Instant> names_end_;
  Endpoint socket_;
  std::vector<Candidate> candidates_;
  std::vector<Query> queries_;
  std::deque<Relay> relays_;
  bool has_started_ = false;
  bool repeats_queries_ = true;
  bool is_complete_ = false;
  std::deque<stun::Outgoing> outgoing_;
  std::deque<Event> events_;
};

}  // namespace zelto::rtc::ice
