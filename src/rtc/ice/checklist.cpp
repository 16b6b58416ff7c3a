/*
 * Sends STUN binding requests over pairs of a local path and a remote address, and selects the
 * pair that carries the application's datagrams. It has no socket and no clock: callers pass in
 * `now` and what arrives, then drain take_message and ask for the next deadline. Nearly all input
 * ends in update, which chooses a pair, judges the state, starts a search if needed, sends what is
 * due and plans the next deadline. Until start brings the other side's credentials update does
 * nothing, though requests are answered already. Pairs are never erased, because selected_ and
 * sent_ refer to them by index.
 */
#include "rtc/ice/checklist.hpp"

#include <algorithm>

#include "base/crypto.hpp"
#include "base/encoding.hpp"

namespace zelto::rtc::ice {
namespace {

using namespace std::chrono_literals;

// What a hostile description or peer can make this side send is bounded.
constexpr std::size_t most_remotes = 128;
constexpr std::size_t most_pairs = 512;

// A request older than this is dropped from sent_ at the next update, and an answer to it then
// finds no entry and has no effect.
constexpr Duration late_answer_limit = 5s;
/// Two sides that cannot hear each other's answers must not keep provoking requests without a pause.
constexpr Duration shortest_pause = 20ms;

constexpr int unknown_attribute = 420;
constexpr int role_conflict = 487;

std::uint64_t random_number() {
  return *ByteReader(random_array<8>()).u64();
}

// Six bytes become 8 characters and eighteen become 24. Both lengths are multiples of three, so no
// padding is lost.
Credentials make_credentials() {
  // Base64 without padding uses exactly the characters that are allowed here.
  return {to_base64(random_array<6>(), Base64::standard_unpadded),
          to_base64(random_array<18>(), Base64::standard_unpadded)};
}

}  // namespace

Checklist::Checklist(const Settings& settings)
    : settings_(settings), local_(make_credentials()), tie_breaker_(random_number()) {}

// Pairs the new path with the remote addresses known so far, while add_remote does the same from
// the other end, so paths and candidates may arrive in either order.
void Checklist::open_path(Instant now, Path path, const Candidate& local) {
  paths_.push_back({path, local});
  for (const Candidate& remote : remotes_) add_pair(now, paths_.back(), remote);
  update(now);
}

// The pairs stay in place so that indexes keep their meaning. A closed pair no longer works, so if
// it was the selected one, the update starts a search at once.
void Checklist::close_path(Instant now, Path path) {
  std::erase_if(paths_, [&](const LocalPath& known) { return known.path == path; });
  for (Pair& pair : pairs_) {
    if (pair.path == path) pair.is_open = false;
  }
  update(now);
}

// The address alone decides whether a candidate is known: the same address with another type or
// priority is refused.
bool Checklist::add_remote(Instant now, const Candidate& candidate) {
  const auto is_same = [&](const Candidate& known) { return known.address == candidate.address; };
  if (remotes_.size() >= most_remotes || std::ranges::any_of(remotes_, is_same)) return false;
  remotes_.push_back(candidate);
  for (const LocalPath& path : paths_) add_pair(now, path, candidate);
  update(now);
  return true;
}

// Only the first call counts. Pairs made earlier have been due since they were created, so their
// first requests go out in this update. The waits of eligible_at and the silence before a first
// selection are measured from `started_`.
void Checklist::start(Instant now, Credentials remote, Role role) {
  if (remote_) return;
  remote_ = std::move(remote);
  role_ = role;
  started_ = now;
  update(now);
}

// Final: on_message and update return early from here on, and answers still waiting in the queue
// are dropped.
void Checklist::close() {
  state_ = State::closed;
  deadline_.reset();
  outgoing_.clear();
}

// The pointer leads into pairs_, so it holds only until the next pair is added.
Checklist::Pair* Checklist::find_pair(Path path, const Endpoint& remote) {
  const auto found =
      std::ranges::find_if(pairs_, [&](const Pair& pair) { return pair.path == path && pair.remote == remote; });
  return found == pairs_.end() ? nullptr : &*found;
}

Checklist::Pair* Checklist::add_pair(Instant now, const LocalPath& path, const Candidate& remote) {
  // A socket of one address family cannot reach the other, so such a pair is never made.
  if (path.local.address.address().is_v4() != remote.address.address().is_v4()) return nullptr;
  if (Pair* known = find_pair(path.path, remote.address)) {
    // Its check was faster than its announcement.
    known->remote_type = remote.type;
    // The pair was learned from a request as peer reflexive. The announced type and priority
    // replace the guess, which changes its rank and its wait.
    known->remote_priority = remote.priority;
    return known;
  }
  if (pairs_.size() >= most_pairs) return nullptr;
  return &pairs_.emplace_back(Pair{.path = path.path,
                                   .local_type = path.local.type,
                                   .local_priority = path.local.priority,
                                   .remote = remote.address,
                                   .remote_type = remote.type,
                                   .remote_priority = remote.priority,
                                   .next_request = now});
}

// Both sides must compute the same number, so the priorities are ordered by role, not by local and
// remote. With 5 on the controlling side and 3 on the controlled side, each gets 3 * 2^32 + 2 * 5
// + 1. The smaller priority dominates, so one poor end pulls the whole pair down.
std::uint64_t Checklist::priority_of_pair(const Pair& pair) const {
  std::uint64_t controlling = pair.local_priority;
  std::uint64_t controlled = pair.remote_priority;
  if (role_ == Role::controlled) std::swap(controlling, controlled);
  return (std::min(controlling, controlled) << 32) + 2 * std::max(controlling, controlled) +
         (controlling > controlled ? 1 : 0);
}

void Checklist::on_message(Instant now, Path path, const Endpoint& source, BytesView bytes) {
  if (state_ == State::closed || state_ == State::failed) return;
  const auto message = stun::Message::parse(bytes);
  if (!message || message->method() != stun::Method::binding) return;
  switch (message->message_class()) {
    case stun::Class::request:
      on_request(now, path, source, *message);
      break;
    case stun::Class::success:
    case stun::Class::error:
      on_response(now, path, source, *message);
      break;
    case stun::Class::indication:
      return;
  }
  update(now);
}

// Nothing is answered or changed before the username and the integrity check have shown that the
// sender knows the local credentials. A request may come before start: it is answered and its pair
// is remembered, but this side's own request waits for the remote credentials.
void Checklist::on_request(Instant now, Path path, const Endpoint& source, const stun::Message& request) {
  const auto username = request.text(stun::Attribute::username);
  if (!username || username->substr(0, username->find(':')) != local_.username_fragment ||
      !request.is_authentic(as_bytes(local_.password))) {
    return;
  }
  const auto reply = [&](stun::MessageWriter& writer) {
    outgoing_.push_back({path, source, writer.integrity(as_bytes(local_.password)).fingerprint().take()});
  };
  const auto unknown = request.unknown_attributes();
  // settle_roles may change role_, so it runs only when the request has no unknown attributes.
  if (!unknown.empty() || !settle_roles(request)) {
    stun::MessageWriter error(stun::Method::binding, stun::Class::error, request.id());
    if (unknown.empty()) {
      error.error(role_conflict, "Role Conflict");
    } else {
      Bytes list;
      for (const std::uint16_t attribute : unknown) ByteWriter(list).u16(attribute);
      error.error(unknown_attribute, "Unknown Attribute").bytes(stun::Attribute::unknown_attributes, list);
    }
    return reply(error);
  }
  stun::MessageWriter success(stun::Method::binding, stun::Class::success, request.id());
  reply(success.address(stun::Attribute::xor_mapped_address, source));

  // This counts as life even when no pair can be made for the source.
  note_life(now);
  Pair* const pair = learn_pair(now, path, source, request);
  if (pair == nullptr) return;
  pair->is_heard = true;
  // The nomination is remembered even if the pair does not work here yet; choose takes it up once
  // an answer has come.
  if (role_ == Role::controlled && request.has(stun::Attribute::use_candidate)) pair->is_nominated = true;
  if (works(*pair, now)) return;
  // What comes in shows that the way is open, so this side's own request may get through now.
  if (pair->requests >= settings_.most_requests) pair->requests = 0;
  // If the last request left 5 ms ago, the next one goes out in 15 ms. An earlier time that is
  // already planned stays.
  const Instant soon = pair->last_request ? std::max(now, *pair->last_request + shortest_pause) : now;
  pair->next_request = std::min(pair->next_request.value_or(soon), soon);
}

// There is a conflict only if the request claims the role that this side holds; the larger tie
// breaker then gets to control. Controlling with 9 against 4, this side keeps its role and returns
// false, so the other gets the error. With 4 against 9 it becomes controlled itself and returns
// true, and the request is answered as usual.
bool Checklist::settle_roles(const stun::Message& request) {
  const auto attribute =
      role_ == Role::controlling ? stun::Attribute::ice_controlling : stun::Attribute::ice_controlled;
  const auto other = request.long_number(attribute);
  if (!other) return true;
  if ((tie_breaker_ >= *other) == (role_ == Role::controlling)) return false;
  role_ = role_ == Role::controlling ? Role::controlled : Role::controlling;
  return true;
}

// Finds the pair of a request, or makes one for a source that nobody announced. The new address is
// not put into remotes_, so other paths are not paired with it. Null if the path is not open or
// add_pair refuses.
Checklist::Pair* Checklist::learn_pair(Instant now, Path path, const Endpoint& source, const stun::Message& request) {
  if (Pair* known = find_pair(path, source)) return known;
  const auto local = std::ranges::find(paths_, path, &LocalPath::path);
  if (local == paths_.end()) return nullptr;
  return add_pair(now, *local,
                  {.type = CandidateType::peer_reflexive,
                   .address = source,
                   .priority = request.number(stun::Attribute::priority).value_or(0)});
}

void Checklist::on_response(Instant now, Path path, const Endpoint& source, const stun::Message& response) {
  const auto sent = std::ranges::find(sent_, response.id(), &Sent::id);
  if (sent == sent_.end() || !remote_ || !response.is_authentic(as_bytes(remote_->password))) return;
  Pair& pair = pairs_[sent->pair];
  // The answer must come back the way the request went. Otherwise the entry stays in sent_, and
  // the proper answer can still arrive.
  if (pair.path != path || pair.remote != source) return;
  // Copied first, since erasing the entry invalidates the iterator.
  const bool nominates = sent->nominates;
  const Role role = sent->role;
  sent_.erase(sent);

  note_life(now);
  pair.is_heard = true;
  if (response.message_class() == stun::Class::error) {
    // Several requests may be under way when the roles clash. The first such error switches the
    // role; errors to the other requests sent under the old role no longer match role_ and do not
    // switch it back.
    if (response.error_code() == role_conflict && role == role_) {
      role_ = role == Role::controlling ? Role::controlled : Role::controlling;
      pair.next_request = now;
    }
    return;
  }
  // Must come before last_answer is set, because works reads it: works_since marks the start of an
  // unbroken stretch, not the latest answer.
  if (!works(pair, now)) pair.works_since = now;
  pair.last_answer = now;
  pair.mapped = response.address(stun::Attribute::xor_mapped_address).value_or(Endpoint());
  // The other side must hear of its nomination, so an answer to an earlier request does not end those requests.
  const bool is_awaiting_nomination = role_ == Role::controlling && selected() == &pair && !nominates;
  if (is_awaiting_nomination) return;
  // A full count ends the quick round, so the next request is a keep-alive.
  pair.requests = settings_.most_requests;
  pair.next_request = now + settings_.keep_alive_interval;
}

// A pair counts once an authentic message has come over it, even if it is not selected, since the
// other side may switch first. The selected pair is tested first as a shortcut; it does not change
// the result.
bool Checklist::accepts(Path path, const Endpoint& source) const {
  const auto is_source = [&](const Pair& pair) { return pair.is_heard && pair.path == path && pair.remote == source; };
  return (selected_ && is_source(pairs_[*selected_])) || std::ranges::any_of(pairs_, is_source);
}

void Checklist::update(Instant now) {
  if (!remote_ || state_ == State::closed || state_ == State::failed) return;
  while (!sent_.empty() && now - sent_.front().at > late_answer_limit) sent_.pop_front();
  // The order matters: judge, search and send_request read the selection that choose makes, and
  // search may make all pairs due at once, so it precedes the sending.
  choose(now);
  judge(now);
  if (state_ == State::failed) {
    deadline_.reset();
    return;
  }
  search(now);
  for (std::size_t i = 0; i < pairs_.size(); ++i) {
    if (pairs_[i].next_request && now >= *pairs_[i].next_request) send_request(now, i);
  }
  schedule(now);
}

/// How long an answer vouches for a pair: one missed keep-alive is no reason to look for another way.
Duration Checklist::trust() const {
  // With a keep-alive every 2 s and disconnection after 6 s, an answer counts for 4 s. The maximum
  // keeps this from falling below one interval when disconnected_after is short.
  return std::max(settings_.keep_alive_interval, (settings_.keep_alive_interval + settings_.disconnected_after) / 2);
}

bool Checklist::works(const Pair& pair, Instant now) const {
  return pair.is_open && pair.last_answer && now - *pair.last_answer < trust();
}

Duration Checklist::wait_of(CandidateType type) const {
  switch (type) {
    case CandidateType::host:
      return settings_.host_wait;
    case CandidateType::server_reflexive:
      return settings_.server_reflexive_wait;
    case CandidateType::peer_reflexive:
      return settings_.peer_reflexive_wait;
    case CandidateType::relayed:
      return settings_.relayed_wait;
  }
  return {};
}

// Gives better kinds of pair time to answer first. A controlling side waits for the slower of the
// two types, so host with relay waits as long as relay. A controlled side has no such wait, as it
// follows nominations.
Instant Checklist::eligible_at(const Pair& pair, Instant now) const {
  Instant when{};
  if (role_ == Role::controlling) when = started_ + std::max(wait_of(pair.local_type), wait_of(pair.remote_type));
  // After a cut all ways come back at about the same time: the one that was used before gets the chance to be first.
  if (selected_ && pairs_[*selected_].is_open && !works(pairs_[*selected_], now)) {
    // With a keep-alive of 2 s, another pair must have worked for 1 s before it replaces the old
    // one.
    when = std::max(when, pair.works_since + settings_.keep_alive_interval / 2);
  }
  return when;
}

// While the selected pair works, a controlling side keeps it even if a better one turns up. A
// controlled side considers nominated pairs only, and leaves a working pair just for one of higher
// priority.
void Checklist::choose(Instant now) {
  const bool is_settled_before = is_settled(now);
  if (is_settled_before && role_ == Role::controlling) return;
  std::optional<std::size_t> best;
  for (std::size_t i = 0; i < pairs_.size(); ++i) {
    if (!works(pairs_[i], now) || (role_ == Role::controlled && !pairs_[i].is_nominated)) continue;
    if (!best || priority_of_pair(pairs_[i]) > priority_of_pair(pairs_[*best])) best = i;
  }
  // If the best pair must still wait, no lesser one is taken in its place; schedule sets a
  // deadline for the moment the wait ends.
  if (!best || best == selected_ || now < eligible_at(pairs_[*best], now)) return;
  if (is_settled_before && priority_of_pair(pairs_[*best]) <= priority_of_pair(pairs_[*selected_])) return;
  selected_ = best;
  if (role_ == Role::controlling) {
    // Starts a new quick round at once, whose requests carry the nomination.
    pairs_[*best].requests = 0;
    pairs_[*best].next_request = now;
  }
}

// With limits of 5 s and 25 s, silence of 5 s means disconnected and of 30 s failed. Disconnected
// turns back into connected when life is noted; failed is final, since update no longer runs past
// its first line.
void Checklist::judge(Instant now) {
  const Duration silence = now - (selected_ ? last_life_ : started_);
  if (silence >= settings_.disconnected_after + settings_.failed_after) {
    state_ = State::failed;
  } else if (!selected_) {
    state_ = State::checking;
  } else {
    state_ = silence >= settings_.disconnected_after ? State::disconnected : State::connected;
  }
}

/// While no pair is known to work, all of them are tried.
void Checklist::search(Instant now) {
  // Only the step from settled to searching resets the pairs. Doing so at each update would make
  // all of them due again and again. The flag starts out true, so new pairs keep their own times
  // at first.
  const bool was_searching = std::exchange(is_searching_, !is_settled(now));
  if (!is_searching_ || was_searching) return;
  for (Pair& pair : pairs_) {
    pair.requests = 0;
    pair.next_request = now;
  }
}

void Checklist::send_request(Instant now, std::size_t index) {
  Pair& pair = pairs_[index];
  // Cleared first, so that a pair which returns on the next check stays quiet until something
  // plans a request for it again.
  pair.next_request.reset();
  const bool is_selected = selected_ == index;
  if (!pair.is_open || (!is_selected && !is_searching_ && pair.requests >= settings_.most_requests)) return;

  const bool nominates = is_selected && role_ == Role::controlling;
  const auto id = random_array<12>();
  // What this address is worth to a side that has not heard of it yet.
  const std::uint32_t priority =
      pair.path == direct ? priority_of(CandidateType::peer_reflexive, 65535) : pair.local_priority;
  stun::MessageWriter writer(stun::Method::binding, stun::Class::request, id);
  // The receiver's fragment comes first: on_request compares the part before the colon with its
  // own.
  writer.text(stun::Attribute::username, remote_->username_fragment + ":" + local_.username_fragment);
  writer.number(stun::Attribute::priority, priority);
  writer.long_number(role_ == Role::controlling ? stun::Attribute::ice_controlling : stun::Attribute::ice_controlled,
                     tie_breaker_);
  if (nominates) writer.flag(stun::Attribute::use_candidate);
  outgoing_.push_back({pair.path, pair.remote, writer.integrity(as_bytes(remote_->password)).fingerprint().take()});
  // Role and nomination are kept as they were at sending, because both may have changed by the
  // time the answer comes.
  sent_.push_back({id, index, now, role_, nominates});

  ++pair.requests;
  pair.last_request = now;
  // With most_requests at 7, seven requests leave check_interval apart, and only then does the
  // pace slow down.
  if (pair.requests < settings_.most_requests) {
    pair.next_request = now + settings_.check_interval;
  } else {
    // A lost keep-alive is repeated soon, so that single losses never add up to a disconnection.
    pair.next_request = now + (is_selected ? settings_.keep_alive_interval / 4 : settings_.keep_alive_interval);
  }
}

// Only times after `now` count. Requests that were due have just been sent, and a wait that has
// passed would otherwise wake the caller without end.
void Checklist::schedule(Instant now) {
  deadline_.reset();
  const auto consider = [&](std::optional<Instant> when) {
    if (when && *when > now && (!deadline_ || *when < *deadline_)) deadline_ = when;
  };
  for (const Pair& pair : pairs_) {
    consider(pair.next_request);
    if (works(pair, now)) consider(eligible_at(pair, now));
  }
  // From exactly this moment works is false for the selected pair, so update must run then to
  // begin the search.
  if (is_settled(now)) consider(*pairs_[*selected_].last_answer + trust());
  const Instant silent_since = selected_ ? last_life_ : started_;
  consider(silent_since + settings_.disconnected_after);
  consider(silent_since + settings_.disconnected_after + settings_.failed_after);
}

// Hands out messages in the order they were queued; callers repeat it until it returns nothing.
std::optional<Checklist::ToPeer> Checklist::take_message() {
  if (outgoing_.empty()) return std::nullopt;
  ToPeer next = std::move(outgoing_.front());
  outgoing_.pop_front();
  return next;
}

}  // namespace zelto::rtc::ice
