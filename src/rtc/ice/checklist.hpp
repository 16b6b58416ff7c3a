#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "rtc/ice/candidate.hpp"
#include "rtc/ice/settings.hpp"
#include "rtc/stun/message.hpp"

namespace zelto::rtc::ice {

struct Credentials {
  std::string username_fragment;
  std::string password;
};

enum class Role { controlling, controlled };

enum class State { fresh, checking, connected, disconnected, failed, closed };

/// Where datagrams leave from: the socket itself, or relay number `path - 1`.
using Path = std::size_t;
constexpr Path direct = 0;

/// Tries the pairs of own paths and remote addresses against each other, settles on the best that works, and watches
/// over it.
class Checklist {
public:
  struct Pair {
    Path path;
    CandidateType local_type;
    std::uint32_t local_priority;
    Endpoint remote;
    CandidateType remote_type;
    std::uint32_t remote_priority;
    Endpoint mapped{};          // how the other side sees this one
    bool is_open = true;        // false once its relay is lost
    bool is_heard = false;      // somebody there knows our password
    bool is_nominated = false;  // by the controlling side
    int requests = 0;           // in this round
    std::optional<Instant> next_request{};
    std::optional<Instant> last_request{};
    std::optional<Instant> last_answer{};
    Instant works_since{};
  };

  struct ToPeer {
    Path path;
    Endpoint peer;
    Bytes message;
  };

  explicit Checklist(const Settings& settings);

  const Credentials& local_credentials() const { return local_; }
  State state() const { return state_; }
  /// The pair that carries the application's datagrams.
  const Pair* selected() const { return selected_ ? &pairs_[*selected_] : nullptr; }
  const std::vector<Candidate>& remote_candidates() const { return remotes_; }

  /// `local` is the best address that the path gives this side.
  void open_path(Instant now, Path path, const Candidate& local);
  void close_path(Instant now, Path path);
  /// False for an address that is known already, and beyond what one description may hold.
  bool add_remote(Instant now, const Candidate& candidate);
  void start(Instant now, Credentials remote, Role role);
  void close();

  void on_message(Instant now, Path path, const Endpoint& source, BytesView bytes);
  /// Whether datagrams of the application are welcome from there.
  bool accepts(Path path, const Endpoint& source) const;
  /// An application's datagram proved authentic.
  void note_life(Instant now) { last_life_ = std::max(last_life_, now); }

  void on_deadline(Instant now) { update(now); }
  std::optional<Instant> deadline() const { return deadline_; }
  std::optional<ToPeer> take_message();

private:
  struct LocalPath {
    Path path;
    Candidate local;
  };
  struct Sent {
    stun::TransactionId id;
    std::size_t pair;
    Instant at;
    Role role;
    bool nominates;
  };

  Pair* find_pair(Path path, const Endpoint& remote);
  Pair* add_pair(Instant now, const LocalPath& path, const Candidate& remote);
  std::uint64_t priority_of_pair(const Pair& pair) const;

  void on_request(Instant now, Path path, const Endpoint& source, const stun::Message& request);
  void on_response(Instant now, Path path, const Endpoint& source, const stun::Message& response);
  /// False when it is the other side that must change its role.
  bool settle_roles(const stun::Message& request);
  Pair* learn_pair(Instant now, Path path, const Endpoint& source, const stun::Message& request);

  void update(Instant now);
  void choose(Instant now);
  void judge(Instant now);
  void search(Instant now);
  void send_request(Instant now, std::size_t index);
  void schedule(Instant now);

  Duration trust() const;
  bool works(const Pair& pair, Instant now) const;
  bool is_settled(Instant now) const { return selected_ && works(pairs_[*selected_], now); }
  /// From when on a pair may be selected if it is the best that works.
  Instant eligible_at(const Pair& pair, Instant now) const;
  Duration wait_of(CandidateType type) const;

  const Settings settings_;
  const Credentials local_;
  const std::uint64_t tie_breaker_;
  std::optional<Credentials> remote_;
  Role role_ = Role::controlling;  // who speaks before the other side's credentials are known has made the offer
  State state_ = State::fresh;

  std::vector<LocalPath> paths_;
  std::vector<Candidate> remotes_;
  std::vector<Pair> pairs_;
  std::optional<std::size_t> selected_;
  bool is_searching_ = true;
  Instant started_{};
  Instant last_life_{};
  std::deque<Sent> sent_;
  std::optional<Instant> deadline_;
  std::deque<ToPeer> outgoing_;
};

}  // namespace zelto::rtc::ice
