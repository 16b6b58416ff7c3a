#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "rtc/ice/candidate.hpp"
#include "rtc/ice/checklist.hpp"
#include "rtc/ice/gatherer.hpp"
#include "rtc/ice/server.hpp"
#include "rtc/ice/settings.hpp"

namespace zelto::rtc::ice {

/// Finds a way between two computers and carries datagrams over it: gathers this side's addresses, tries them against
/// the other side's, and keeps the best pair alive.
///
/// One socket serves for everything. Feed what has arrived there before calling `on_deadline`, so that a busy thread is
/// not taken for a silent peer.
class Agent {
public:
  using Address = boost::asio::ip::address;

  /// Look the host up and answer with `on_name`; an agent that hears nothing goes on without it.
  using NameWanted = Gatherer::NameWanted;
  /// An address of this side, to be told to the other.
  using CandidateFound = Gatherer::Found;
  using GatheringComplete = Gatherer::Complete;
  struct StateChanged {
    State state;
  };
  /// Another pair carries the datagrams from now on.
  struct PairSelected {};
  using Event = std::variant<NameWanted, CandidateFound, GatheringComplete, StateChanged, PairSelected>;

  struct Datagram {
    Endpoint destination;
    BytesView bytes;
  };

  struct SelectedPair {
    Candidate local;
    Candidate remote;
    bool is_relayed;  // at either end
  };

  /// Throws an `EngineError` for servers that make no sense.
  explicit Agent(const Settings& settings, std::vector<Server> servers = {});

  const Credentials& local_credentials() const { return checklist_.local_credentials(); }

  /// `socket` is the local address of the bound socket, `own_addresses` are the computer's, from `host_addresses`.
  void gather(Instant now, const Endpoint& socket, const std::vector<Address>& own_addresses);
  void on_name(Instant now, std::string_view host, const std::vector<Address>& addresses);
  const std::vector<Candidate>& local_candidates() const { return gatherer_.candidates(); }
  bool is_gathering_complete() const { return gatherer_.is_complete(); }

  /// With the other side's description. Whoever made the offer controls. Candidates may come before or after.
  void start(Instant now, Credentials remote, Role role);
  /// False for malformed text. Everything well-formed is accepted, and ignored when it is of no use.
  bool add_remote_candidate(Instant now, std::string_view line);

  State state() const { return state_; }
  std::optional<SelectedPair> selected_pair() const;

  /// Takes what arrived and gives back what is meant for the application; that lies within `bytes`.
  std::optional<BytesView> on_datagram(Instant now, const Endpoint& source, BytesView bytes);
  /// The application's last datagram proved authentic, which counts as a sign of life.
  void confirm(Instant now) { checklist_.note_life(now); }
  /// Makes the datagram that carries `payload` over the selected pair; nothing when there is none. Valid until the next
  /// call.
  std::optional<Datagram> wrap(BytesView payload);

  void on_send_error(Instant now, const Endpoint& destination);
  void on_deadline(Instant now);
  std::optional<Instant> deadline() const { return deadline_; }
  std::optional<stun::Outgoing> take_datagram();
  std::optional<Event> take_event();

  /// Ends everything and gives relayed addresses back. Send what `take_datagram` gives before the socket goes; whoever
  /// has time goes on until `is_released`, at most about a second.
  void close(Instant now);
  bool is_released() const { return gatherer_.is_released(); }

private:
  bool has_ended() const { return state_ == State::failed || state_ == State::closed; }
  std::optional<BytesView> from_peer(Instant now, Path path, const Endpoint& source, BytesView bytes);
  void settle(Instant now);
  void on_gathered(Instant now, Gatherer::Event event);
  void permit(Instant now, std::size_t relay, const Candidate& remote);

  const Settings settings_;
  Gatherer gatherer_;
  Checklist checklist_;
  State state_ = State::fresh;
  std::optional<std::pair<Path, Endpoint>> selected_;
  std::optional<Instant> deadline_;
  std::deque<stun::Outgoing> outgoing_;
  std::deque<Event> events_;
};

}  // namespace zelto::rtc::ice
