/*
 * Collects the addresses under which this side may be reached: its own, those that STUN servers
 * see, and those that TURN relays lend. It touches neither network nor resolver: requests and
 * findings queue up for take_datagram and take_event, and the caller feeds back names, datagrams,
 * send errors and deadlines. start asks for host names, on_name turns each resolved target into a
 * query or a relay, and their answers become candidates. Once no name is open and each query and
 * relay has had a first outcome, Complete is reported a single time. start must come first, as the
 * socket's address family decides which server addresses are used.
 */
#include "rtc/ice/gatherer.hpp"

#include <fmt/format.h>

#include "base/crypto.hpp"

namespace zelto::rtc::ice {
namespace {

using namespace std::chrono_literals;

// Names still unresolved after this are given up, so that a slow resolver cannot hold back
// Complete.
constexpr Duration name_patience = 8s;
/// Some routers forget an idle path through them after half a minute, and an offer may wait much longer for its answer.
constexpr Duration query_pause = 15s;
constexpr std::size_t most_host_candidates = 32;

// Earlier places rank higher: place 0 gives 65535, place 3 gives 65532, and from 65535 on it stays
// at 0 instead of wrapping round.
std::uint16_t preference_of(std::size_t place) {
  return static_cast<std::uint16_t>(65535 - std::min<std::size_t>(place, 65535));
}

}  // namespace

Gatherer::Gatherer(TransportPolicy policy, std::vector<Server> servers)
    : policy_(policy), servers_(std::move(servers)) {
  for (std::size_t i = 0; i < servers_.size(); ++i) {
    // The parsed list must match servers_[i].urls entry by entry, because `j` indexes both below.
    const std::vector<ServerUrl> urls = parse_urls(servers_[i]);
    for (std::size_t j = 0; j < urls.size(); ++j) {
      // Servers behind a stream are reached through a socket that makes them look like UDP.
      if (urls[j].transport != Transport::udp || urls[j].scheme == Scheme::stuns || urls[j].scheme == Scheme::turns) {
        continue;
      }
      if (policy == TransportPolicy::relay && !urls[j].is_relay()) continue;
      unresolved_.push_back({urls[j], i, servers_[i].urls[j]});
    }
  }
}

void Gatherer::start(Instant now, const Endpoint& socket, const std::vector<Address>& addresses) {
  has_started_ = true;
  socket_ = socket;
  names_end_ = now + name_patience;
  // Own addresses come before the servers: their events then precede Complete, and add_reflexive
  // needs a first candidate as its base.
  if (policy_ == TransportPolicy::all) add_host_candidates(addresses);

  // The names are copied out because on_name erases from unresolved_, which must not happen while
  // it is being walked. A host named by several URLs is asked for only once.
  std::vector<std::string> hosts;
  for (const Target& target : unresolved_) {
    if (std::ranges::find(hosts, target.url.host) == hosts.end()) hosts.push_back(target.url.host);
  }
  for (std::string& host : hosts) {
    boost::system::error_code no_address;
    const Address address = boost::asio::ip::make_address(host, no_address);
    if (no_address) {
      events_.emplace_back(NameWanted{std::move(host)});
    } else {
      // A literal address needs no lookup and takes the same way as a resolved name.
      on_name(now, host, {address});
    }
  }
  // With no server to ask, this is the call that reports Complete.
  check_completeness();
}

// A socket bound to one address offers just that. One bound to all offers the given addresses of
// its family, and loopback only if nothing else is left, so at least one candidate results.
void Gatherer::add_host_candidates(const std::vector<Address>& addresses) {
  std::vector<Address> own;
  if (!socket_.address().is_unspecified()) {
    own.push_back(socket_.address());
  } else {
    for (const Address& address : addresses) {
      if (address.is_v4() == socket_.address().is_v4() && !address.is_loopback()) own.push_back(address);
    }
    if (own.empty()) {
      own.push_back(socket_.address().is_v4() ? Address(boost::asio::ip::address_v4::loopback())
                                              : Address(boost::asio::ip::address_v6::loopback()));
    }
  }
  own.resize(std::min(own.size(), most_host_candidates));
  // The place in the list sets the preference, so callers should pass the best address first.
  for (std::size_t i = 0; i < own.size(); ++i) {
    add({.type = CandidateType::host,
         .address = Endpoint(own[i], socket_.port()),
         .priority = priority_of(CandidateType::host, preference_of(i))},
        own[i], "");
  }
}

// An empty endpoint means that the server's answer held no address.
void Gatherer::add_reflexive(const Endpoint& mapped, const std::string& url) {
  if (policy_ == TransportPolicy::relay || mapped == Endpoint()) return;
  const Endpoint base = candidates_.front().address;
  // The preference falls with the number of candidates found so far: after a single host it is
  // 65534.
  add({.type = CandidateType::server_reflexive,
       .address = mapped,
       .priority = priority_of(CandidateType::server_reflexive, preference_of(candidates_.size())),
       .related = base,
       .url = url},
      base.address(), url);
}

void Gatherer::add(Candidate candidate, const Address& base, std::string_view server) {
  const auto is_same = [&](const Candidate& known) { return known.address == candidate.address; };
  // Without address translation the server sees the host address itself, and that duplicate ends
  // here. Repeated queries that confirm a known mapping end here too.
  if (std::ranges::any_of(candidates_, is_same)) return;
  // Equal foundations say that two candidates stand and fall together.
  const std::string origin = fmt::format("{} {} {}", static_cast<int>(candidate.type), base.to_string(), server);
  // Cut to 32 bits the hash has at most 10 digits, well within the 32 characters that
  // parse_candidate accepts.
  candidate.foundation = std::to_string(static_cast<std::uint32_t>(std::hash<std::string>()(origin)));
  candidates_.push_back(candidate);
  events_.emplace_back(Found{std::move(candidate)});
}

// An empty list stands for a failed lookup: the targets leave unresolved_ all the same, so
// completeness can move on. A name that is no longer waited for matches nothing.
void Gatherer::on_name(Instant now, std::string_view host, const std::vector<Address>& addresses) {
  std::vector<Target> resolved;
  std::erase_if(unresolved_, [&](Target& target) {
    if (target.url.host != host) return false;
    resolved.push_back(std::move(target));
    return true;
  });
  for (const Target& target : resolved) contact(now, target, addresses);
  check_completeness();
}

void Gatherer::contact(Instant now, const Target& target, const std::vector<Address>& addresses) {
  const auto address = std::ranges::find_if(
      addresses, [&](const Address& candidate) { return candidate.is_v4() == socket_.address().is_v4(); });
  // A server without an address of the socket's family is dropped without an event.
  if (address == addresses.end()) return;
  const Endpoint server(*address, target.url.port);
  if (target.url.is_relay()) {
    // A second allocation from the same socket would be refused.
    if (relay_at(server)) return;
    const Server& access = servers_[target.server];
    const auto& streams = access.urls_over_stream;
    relays_.push_back({.client = stun::TurnClient(now, server, access.username, access.credential),
                       .url = target.text,
                       .is_over_stream = std::ranges::find(streams, target.text) != streams.end()});
  } else {
    // The same socket would only learn the same mapping from the same server again.
    if (has_queried(server)) return;
    ask(now, queries_.emplace_back(Query{.server = server, .url = target.text}));
  }
}

// Each round gets a fresh id, so a late answer to an earlier round is not taken for the current
// one.
void Gatherer::ask(Instant now, Query& query) {
  const auto id = random_array<12>();
  stun::MessageWriter writer(stun::Method::binding, stun::Class::request, id);
  query.request.emplace(now, id, writer.fingerprint().take(), stun::Patience{});
  outgoing_.push_back({query.server, query.request->message()});
}

void Gatherer::on_datagram(Instant now, const Endpoint& source, BytesView bytes) {
  const auto message = stun::Message::parse(bytes);
  if (!message) return;
  if (message->method() == stun::Method::binding) {
    for (Query& query : queries_) {
      // Source, open request and id must all fit, or the datagram is not an answer to this query.
      if (query.server != source || !query.request || query.request->id() != message->id()) continue;
      if (message->message_class() == stun::Class::success) {
        const auto plain = message->address(stun::Attribute::mapped_address);
        const auto mapped = message->address(stun::Attribute::xor_mapped_address);
        // The XOR form is preferred and the plain one is the fallback. If neither is there,
        // add_reflexive drops the empty endpoint.
        add_reflexive(mapped.value_or(plain.value_or(Endpoint())), query.url);
      }
      // An error response ends the round as well; it settles the query without a candidate. When a
      // later round shows a new mapping, that is reported as another candidate, even after
      // Complete.
      query.request.reset();
      query.again_at = now + query_pause;
      query.is_settled = true;
    }
  } else if (const auto relay = relay_at(source)) {
    relays_[*relay].client.on_datagram(now, bytes);
    collect_from_relays();
  }
  check_completeness();
}

void Gatherer::on_send_error(Instant now, const Endpoint& destination) {
  for (Query& query : queries_) {
    // Only a query without a first outcome is cut short, because Complete waits for it. A repeat
    // that fails to leave runs on through its own timeouts.
    if (query.server != destination || query.is_settled) continue;
    query.request.reset();
    query.again_at = now + query_pause;
    query.is_settled = true;
  }
  if (const auto relay = relay_at(destination)) {
    relays_[*relay].client.on_send_error();
    collect_from_relays();
  }
  check_completeness();
}

// Turns the relays' events into candidates and reports. It runs after each call that may have
// moved a relay on. The index `i` names the relay in RelayOpened and RelayLost, so entries of
// relays_ are never removed.
void Gatherer::collect_from_relays() {
  for (std::size_t i = 0; i < relays_.size(); ++i) {
    Relay& relay = relays_[i];
    while (const auto event = relay.client.take_event()) {
      // Success and loss both count as a first outcome; a relay that refuses must not hold up
      // Complete.
      relay.is_settled = true;
      if (const auto* allocated = std::get_if<stun::TurnClient::Allocated>(&*event)) {
        // Over a stream the server sees a port of TCP, where no datagram arrives.
        if (!relay.is_over_stream) add_reflexive(allocated->mapped, relay.url);
        // Whoever asks for relays only may want to hide the address behind them.
        const bool is_hidden = policy_ == TransportPolicy::relay || relay.is_over_stream;
        // The unspecified address with port 0, in the socket's family, fills the related field
        // without telling anything.
        const Endpoint hidden(socket_.protocol(), 0);
        const Candidate candidate{.type = CandidateType::relayed,
                                  .address = allocated->relayed,
                                  .priority = priority_of(CandidateType::relayed, preference_of(i)),
                                  .related = is_hidden ? hidden : allocated->mapped,
                                  .url = relay.url};
        // The candidate is reported before the relay is, and RelayOpened follows even if add drops
        // the address as known.
        add(candidate, candidate.address.address(), relay.url);
        events_.emplace_back(RelayOpened{i, candidate});
      } else {
        events_.emplace_back(RelayLost{i});
      }
    }
  }
}

void Gatherer::check_completeness() {
  // Settled flags are not taken back when a query is repeated, and is_complete_ keeps the event
  // from being sent twice.
  if (is_complete_ || !has_started_ || !unresolved_.empty() || !std::ranges::all_of(queries_, &Query::is_settled) ||
      !std::ranges::all_of(relays_, &Relay::is_settled)) {
    return;
  }
  is_complete_ = true;
  events_.emplace_back(Complete{});
}

// The relays stay in the list, so datagrams and deadlines still reach their clients. The caller
// keeps serving them until is_released says that all have ended.
void Gatherer::release(Instant now) {
  queries_.clear();
  unresolved_.clear();
  for (Relay& relay : relays_) relay.client.release(now);
  collect_from_relays();
}

bool Gatherer::is_released() const {
  return std::ranges::all_of(relays_, [](const Relay& relay) { return relay.client.has_ended(); });
}

std::optional<std::size_t> Gatherer::relay_at(const Endpoint& server) const {
  for (std::size_t i = 0; i < relays_.size(); ++i) {
    if (relays_[i].client.server() == server) return i;
  }
  return std::nullopt;
}

void Gatherer::on_deadline(Instant now) {
  // Dropping the open names lets check_completeness at the end of this call succeed if nothing
  // else is pending.
  if (names_end_ && now >= *names_end_) {
    names_end_.reset();
    unresolved_.clear();
  }
  for (Query& query : queries_) {
    if (!query.request) {
      // Between rounds a query has no request; it is asked again query_pause after the last
      // outcome, as long as repeats_queries_ is set.
      if (repeats_queries_ && now >= query.again_at) ask(now, query);
      continue;
    }
    const auto step = query.request->step(now);
    if (step == stun::Request::Step::repeat) outgoing_.push_back({query.server, query.request->message()});
    if (step != stun::Request::Step::give_up) continue;
    query.request.reset();
    query.again_at = now + query_pause;
    // Giving up settles the query without a candidate.
    query.is_settled = true;
  }
  for (Relay& relay : relays_) relay.client.on_deadline(now);
  collect_from_relays();
  check_completeness();
}

// The earliest time at which on_deadline has work to do. The limit for names counts only while
// some are open, and the next round of a query only if rounds are repeated, so the caller is not
// woken for nothing.
std::optional<Instant> Gatherer::deadline() const {
  std::optional<Instant> earliest;
  const auto consider = [&](std::optional<Instant> when) {
    if (when && (!earliest || *when < *earliest)) earliest = when;
  };
  if (!unresolved_.empty()) consider(names_end_);
  for (const Query& query : queries_) {
    if (query.request) {
      consider(query.request->deadline());
    } else if (repeats_queries_) {
      consider(query.again_at);
    }
  }
  for (const Relay& relay : relays_) consider(relay.client.deadline());
  return earliest;
}

// The gatherer's own queries go first, then the relays in order. Callers repeat it until it
// returns nothing.
std::optional<stun::Outgoing> Gatherer::take_datagram() {
  if (!outgoing_.empty()) {
    stun::Outgoing next = std::move(outgoing_.front());
    outgoing_.pop_front();
    return next;
  }
  for (Relay& relay : relays_) {
    if (auto next = relay.client.take_datagram()) return next;
  }
  return std::nullopt;
}

std::optional<Gatherer::Event> Gatherer::take_event() {
  if (events_.empty()) return std::nullopt;
  Event next = std::move(events_.front());
  events_.pop_front();
  return next;
}

}  // namespace zelto::rtc::ice
