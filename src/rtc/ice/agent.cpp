/*
 * Joins the gathering of local candidates with the checks of candidate pairs, and gives the caller
 * one set of datagrams, events and deadline for both. It does no input or output itself: the
 * caller brings in datagrams, resolved names and the time. Calls that change either half end in
 * `settle`, which carries news between the halves, fills the outgoing queues and works out the
 * next deadline. Media passes through `on_datagram` inwards and `wrap` outwards, both guided by
 * the checklist. Relay number i of the gatherer is path i + 1 here.
 */
#include "rtc/ice/agent.hpp"

#include <algorithm>

namespace zelto::rtc::ice {

Agent::Agent(const Settings& settings, std::vector<Server> servers)
    : settings_(settings), gatherer_(settings.policy, std::move(servers)), checklist_(settings) {}

void Agent::gather(Instant now, const Endpoint& socket, const std::vector<Address>& own_addresses) {
  // Gathering happens once; a later call changes nothing.
  if (state_ == State::closed || gatherer_.has_started()) return;
  gatherer_.start(now, socket, own_addresses);
  // The front candidate is read right away, so `start` must have left at least one. Under the
  // relay policy no direct path is opened.
  if (settings_.policy == TransportPolicy::all) checklist_.open_path(now, direct, gatherer_.candidates().front());
  settle(now);
}

void Agent::on_name(Instant now, std::string_view host, const std::vector<Address>& addresses) {
  if (state_ == State::closed) return;
  gatherer_.on_name(now, host, addresses);
  settle(now);
}

void Agent::start(Instant now, Credentials remote, Role role) {
  checklist_.start(now, std::move(remote), role);
  settle(now);
}

bool Agent::add_remote_candidate(Instant now, std::string_view line) {
  const RemoteCandidate parsed = parse_candidate(line);
  if (parsed.usability == Usability::usable && state_ != State::closed) {
    if (checklist_.add_remote(now, parsed.candidate)) {
      // Relays that open later catch up in `on_gathered`, so candidates and relays may come in
      // either order.
      for (std::size_t i = 0; i < gatherer_.relay_count(); ++i) permit(now, i, parsed.candidate);
    }
    settle(now);
  }
  // False only for a line that cannot be parsed. One that is well formed but not usable is passed
  // over and still gives true.
  return parsed.usability != Usability::malformed;
}

void Agent::permit(Instant now, std::size_t relay, const Candidate& remote) {
  gatherer_.relay(relay).permit(now, remote.address.address());
}

std::optional<Agent::SelectedPair> Agent::selected_pair() const {
  const Checklist::Pair* pair = checklist_.selected();
  if (pair == nullptr) return std::nullopt;
  // Built from the pair alone at first, since an address learned from checks may be in neither
  // list. When a list knows the address, its full candidate takes the place.
  SelectedPair selected{
      .local = {.type = CandidateType::peer_reflexive, .address = pair->mapped, .priority = pair->local_priority},
      .remote = {.type = pair->remote_type, .address = pair->remote, .priority = pair->remote_priority},
      .is_relayed = pair->path != direct || pair->remote_type == CandidateType::relayed};
  const auto local = std::ranges::find(gatherer_.candidates(), pair->mapped, &Candidate::address);
  if (local != gatherer_.candidates().end()) selected.local = *local;
  const auto remote = std::ranges::find(checklist_.remote_candidates(), pair->remote, &Candidate::address);
  if (remote != checklist_.remote_candidates().end()) selected.remote = *remote;
  return selected;
}

std::optional<BytesView> Agent::on_datagram(Instant now, const Endpoint& source, BytesView bytes) {
  const Checklist::Pair* selected = checklist_.selected();
  // Bytes from the selected direct peer skip the questions about servers, which come first for
  // other sources.
  if (selected != nullptr && selected->path == direct && selected->remote == source) {
    return from_peer(now, direct, source, bytes);
  }
  const auto relay = gatherer_.relay_at(source);
  if (relay && gatherer_.relay(*relay).is_allocated()) {
    // What cannot be unwrapped, such as the relay's answer to a request, falls through to the
    // gatherer.
    if (const auto relayed = gatherer_.relay(*relay).unwrap(bytes)) {
      return from_peer(now, *relay + 1, relayed->peer, relayed->payload);
    }
  }
  // `relay` is an optional index and tests true when present, even for relay 0.
  const bool is_from_server = relay || gatherer_.has_queried(source);
  if (!is_from_server) return from_peer(now, direct, source, bytes);
  gatherer_.on_datagram(now, source, bytes);
  settle(now);
  return std::nullopt;
}

std::optional<BytesView> Agent::from_peer(Instant now, Path path, const Endpoint& source, BytesView bytes) {
  // Under the relay policy nothing that came directly is used, not even a check.
  if (has_ended() || (path == direct && settings_.policy == TransportPolicy::relay)) return std::nullopt;
  if (!stun::looks_like_message(bytes)) {
    // Other bytes than STUN go to the caller only from a source that the checklist accepts. The
    // result is a view of the datagram, not a copy.
    return checklist_.accepts(path, source) ? std::optional(bytes) : std::nullopt;
  }
  checklist_.on_message(now, path, source, bytes);
  settle(now);
  return std::nullopt;
}

std::optional<Agent::Datagram> Agent::wrap(BytesView payload) {
  const Checklist::Pair* pair = checklist_.selected();
  if (pair == nullptr || has_ended()) return std::nullopt;
  if (pair->path == direct) return Datagram{pair->remote, payload};
  stun::TurnClient& relay = gatherer_.relay(pair->path - 1);
  // Through a relay the datagram goes to the server's address, and the peer's is told within the
  // wrapping.
  return Datagram{relay.server(), relay.wrap(pair->remote, payload)};
}

void Agent::on_send_error(Instant now, const Endpoint& destination) {
  gatherer_.on_send_error(now, destination);
  settle(now);
}

void Agent::on_deadline(Instant now) {
  gatherer_.on_deadline(now);
  checklist_.on_deadline(now);
  settle(now);
}

void Agent::close(Instant now) {
  if (state_ == State::closed) return;
  checklist_.close();
  // Cleared before `release`, so that what the gatherer still has to tell the servers is queued by
  // `settle` and not lost.
  outgoing_.clear();
  gatherer_.release(now);
  settle(now);
}

/// Passes on what the two halves have for each other and for the outside.
void Agent::settle(Instant now) {
  while (auto event = gatherer_.take_event()) on_gathered(now, std::move(*event));

  // Asked only after the gatherer's events, since a lost relay closes its path and may change the
  // selection.
  const Checklist::Pair* selected = checklist_.selected();
  if (selected != nullptr) {
    // This and the binding below are repeated on each call while a pair is selected, so both must
    // bear repetition.
    gatherer_.stop_queries();
    if (selected->path != direct) gatherer_.relay(selected->path - 1).bind_channel(now, selected->remote);
    // The same peer reached by another path counts as a new selection, and an unchanged pair gives
    // no event.
    if (const std::pair way(selected->path, selected->remote); selected_ != way) {
      selected_ = way;
      events_.emplace_back(PairSelected{});
    }
  }
  // Servers hear of permissions before they get the datagrams that need them.
  while (auto datagram = gatherer_.take_datagram()) outgoing_.push_back(std::move(*datagram));
  while (auto message = checklist_.take_message()) {
    if (message->path == direct) {
      outgoing_.push_back({message->peer, std::move(message->message)});
    } else {
      stun::TurnClient& relay = gatherer_.relay(message->path - 1);
      const BytesView wrapped = relay.wrap(message->peer, message->message);
      // The queue needs bytes of its own, as `wrapped` is only a view.
      outgoing_.push_back({relay.server(), Bytes(wrapped.begin(), wrapped.end())});
    }
  }
  // Only the state at the end of the call is reported, so states passed through in between give no
  // event.
  if (checklist_.state() != state_) {
    state_ = checklist_.state();
    events_.emplace_back(StateChanged{state_});
  }
  deadline_ = gatherer_.deadline();
  // The earlier of the two counts: with 50 ms for the gatherer and 20 ms for the checks it is 20
  // ms. If only one is set, that one is taken.
  if (const auto check = checklist_.deadline(); check && (!deadline_ || *check < *deadline_)) deadline_ = check;
}

void Agent::on_gathered(Instant now, Gatherer::Event event) {
  if (const auto* opened = std::get_if<Gatherer::RelayOpened>(&event)) {
    // Permissions are asked for before the path opens, because opening it may bring checks that
    // need them.
    for (const Candidate& remote : checklist_.remote_candidates()) permit(now, opened->relay, remote);
    checklist_.open_path(now, opened->relay + 1, opened->candidate);
  } else if (const auto* lost = std::get_if<Gatherer::RelayLost>(&event)) {
    checklist_.close_path(now, lost->relay + 1);
  } else if (auto* name = std::get_if<Gatherer::NameWanted>(&event)) {
    events_.emplace_back(std::move(*name));
  } else if (auto* found = std::get_if<Gatherer::Found>(&event)) {
    events_.emplace_back(std::move(*found));
  } else if (auto* complete = std::get_if<Gatherer::Complete>(&event)) {
    events_.emplace_back(*complete);
  }
}

std::optional<stun::Outgoing> Agent::take_datagram() {
  if (outgoing_.empty()) return std::nullopt;
  stun::Outgoing next = std::move(outgoing_.front());
  outgoing_.pop_front();
  return next;
}

std::optional<Agent::Event> Agent::take_event() {
  if (events_.empty()) return std::nullopt;
  Event next = std::move(events_.front());
  events_.pop_front();
  return next;
}

}  // namespace zelto::rtc::ice
