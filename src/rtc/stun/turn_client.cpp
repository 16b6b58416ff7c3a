/*
 * Obtains a relay address from a TURN server and keeps it, together with permissions and channels
 * for peers, without touching a socket or a clock. The caller passes in the time and the received
 * datagrams, and collects what take_datagram, take_event and deadline have for it. Everything
 * rests on one list of grants whose first entry is the allocation: ask sends a grant's request,
 * on_datagram leads the answer to on_grant or on_refusal, and on_deadline repeats, renews and
 * expires. Once ended, the client ignores further answers and deadlines.
 */
#include "rtc/stun/turn_client.hpp"

#include <ranges>

#include "base/crypto.hpp"

namespace zelto::rtc::stun {
namespace {

using namespace std::chrono_literals;

// Channel numbers begin with the bits 01 and STUN messages with 00, which is how unwrap tells them
// apart.
constexpr std::uint16_t first_channel = 0x4000;
constexpr std::uint16_t last_channel = 0x4fff;

constexpr Duration permission_lifetime = 5min;
constexpr Duration channel_lifetime = 10min;
/// Routers forget a path through them that stays idle; some after half a minute.
constexpr Duration keep_alive_pause = 15s;
constexpr Duration retry_pause = 10s;
constexpr int most_challenges = 3;
constexpr std::size_t longest_challenge = 763;  // bytes of a realm or nonce

constexpr std::uint32_t udp = 17u << 24;

// Lead time for a renewal: 2 minutes for a 10-minute channel, which is thus renewed after 8, but
// only 30 seconds for a 60-second lifetime.
Duration before_end(Duration lifetime) {
  return std::min<Duration>(lifetime / 2, 2min);
}

}  // namespace

TurnClient::TurnClient(Instant now, const Endpoint& server, std::string username, SecretText credential)
    : server_(server),
      username_(std::move(username)),
      credential_(std::move(credential)),
      next_channel_(first_channel),
      keep_alive_at_(now + keep_alive_pause) {
  // The allocation must stay first in the list, since release, on_grant and on_deadline know it by
  // that place. This first request carries no credentials, as realm and nonce come with the
  // server's challenge.
  ask(now, grants_.emplace_back(Grant{.method = Method::allocate}));
}

void TurnClient::permit(Instant now, const boost::asio::ip::address& peer) {
  if (!is_allocated() || releasing_ || peer.is_v4() != relayed_->address().is_v4()) return;
  for (const Grant& grant : grants_) {
    // A refused permission also stays in the list, so asking again for the same peer sends
    // nothing.
    if (grant.method == Method::create_permission && grant.peer.address() == peer) return;
  }
  ask(now, grants_.emplace_back(Grant{.method = Method::create_permission, .peer = Endpoint(peer, 0)}));
}

void TurnClient::bind_channel(Instant now, const Endpoint& peer) {
  if (!is_allocated() || releasing_ || next_channel_ > last_channel) return;
  for (const Grant& grant : grants_) {
    if (grant.method == Method::channel_bind && grant.peer == peer) return;
  }
  // Numbers are handed out once and not reused, which allows 4096 channels over the life of a
  // client.
  ask(now, grants_.emplace_back(Grant{.method = Method::channel_bind, .peer = peer, .channel = next_channel_++}));
}

void TurnClient::release(Instant now) {
  if (has_ended_ || releasing_) return;
  releasing_ = true;
  // Permissions and channels go along with their pending requests, so late answers to those match
  // nothing.
  grants_.resize(1, grants_.front());
  // Without a challenge from the server there was no complete request yet, so there is nothing to give back.
  if (!key_) return end(0);
  grants_.front().method = Method::refresh;
  // With releasing_ set, encode adds a lifetime of zero, which turns this refresh into the
  // release.
  ask(now, grants_.front());
}

void TurnClient::on_send_error() {
  if (!relayed_ || releasing_) end(0);
}

// The returned view points into wrapped_ and holds until the next call.
BytesView TurnClient::wrap(const Endpoint& peer, BytesView payload) {
  wrapped_.clear();
  // Channels are bound last, so the search for each datagram is short from the back.
  for (const Grant& grant : std::views::reverse(grants_)) {
    // An empty ends_at marks a channel that is not yet confirmed or has lapsed.
    if (grant.method != Method::channel_bind || grant.peer != peer || grant.ends_at == Instant{}) continue;
    // Four bytes go in front of the payload: 100 bytes leave as 104, where an indication to an
    // IPv4 peer takes 136.
    ByteWriter(wrapped_).u16(grant.channel).u16(static_cast<std::uint16_t>(payload.size())).bytes(payload);
    return wrapped_;
  }
  wrapped_ = MessageWriter(Method::send, Class::indication, random_array<12>())
                 .address(Attribute::xor_peer_address, peer)
                 .bytes(Attribute::data, payload)
                 .take();
  return wrapped_;
}

std::optional<TurnClient::FromPeer> TurnClient::unwrap(BytesView datagram) const {
  if (looks_like_message(datagram)) {
    const auto message = Message::parse(datagram);
    if (!message || message->method() != Method::data || message->message_class() != Class::indication) {
      return std::nullopt;
    }
    const auto peer = message->address(Attribute::xor_peer_address);
    const auto payload = message->find(Attribute::data);
    if (!peer || !payload) return std::nullopt;
    return FromPeer{*peer, *payload};
  }
  ByteReader reader(datagram);
  const auto channel = reader.u16();
  const auto length = reader.u16();
  if (!channel || !length) return std::nullopt;
  const auto payload = reader.take(*length);
  if (!payload) return std::nullopt;
  // The expiry is not looked at, so data on a channel whose confirmation is still under way is
  // delivered too.
  for (const Grant& grant : std::views::reverse(grants_)) {
    if (grant.method == Method::channel_bind && grant.channel == *channel) return FromPeer{grant.peer, *payload};
  }
  return std::nullopt;
}

void TurnClient::on_datagram(Instant now, BytesView datagram) {
  const auto message = Message::parse(datagram);
  if (!message || has_ended_) return;
  const auto grant = std::find_if(grants_.begin(), grants_.end(), [&](const Grant& candidate) {
    return candidate.request && candidate.request->id() == message->id();
  });
  if (grant == grants_.end() || message->method() != grant->method) return;
  if (message->message_class() == Class::error) {
    on_refusal(now, *grant, *message);
  } else if (message->message_class() == Class::success && key_ && message->is_authentic(*key_)) {
    on_grant(now, *grant, *message);
  }
}

void TurnClient::on_refusal(Instant now, Grant& grant, const Message& message) {
  const int code = message.error_code().value_or(0);
  const auto realm = message.text(Attribute::realm);
  const auto nonce = message.find(Attribute::nonce);
  const bool is_challenge = code == 401 || code == 438;
  // The count stops an endless exchange with a server that challenges every attempt; a grant sets
  // it back to zero.
  if (is_challenge && nonce && nonce->size() <= longest_challenge && grant.challenges < most_challenges) {
    // A challenge without a realm leaves the previous one in use.
    if (realm && realm->size() <= longest_challenge) realm_ = *realm;
    nonce_.assign(nonce->begin(), nonce->end());
    key_.emplace(long_term_key(username_, realm_, credential_));
    ++grant.challenges;
    return ask(now, grant);
  }
  constexpr int no_such_allocation = 437;
  if (code == no_such_allocation || grant.method == Method::allocate || releasing_) return end(releasing_ ? 0 : code);
  grant.request.reset();
  // A peer that the server does not serve stays refused; the address itself is worth another try until it runs out.
  grant.renew_at = grant.method == Method::refresh ? now + retry_pause : Instant::max();
}

void TurnClient::on_grant(Instant now, Grant& grant, const Message& message) {
  if (releasing_) return end(0);
  grant.request.reset();
  grant.challenges = 0;
  Duration lifetime = grant.method == Method::create_permission ? permission_lifetime : channel_lifetime;
  // Only the allocation's lifetime comes from the server, kept between one minute and one day and
  // taken as 600 seconds when absent.
  if (&grant == &grants_.front()) {
    lifetime = std::chrono::seconds(std::clamp(message.number(Attribute::lifetime).value_or(600), 60u, 86'400u));
    if (grant.method == Method::allocate) {
      relayed_ = message.address(Attribute::xor_relayed_address);
      if (!relayed_) return end(0);
      // From here on the same entry is renewed by refresh requests, so the allocation is announced
      // just once.
      grant.method = Method::refresh;
      events_.emplace_back(Allocated{*relayed_, message.address(Attribute::xor_mapped_address).value_or(Endpoint())});
    }
  }
  grant.ends_at = now + lifetime;
  grant.renew_at = grant.ends_at - before_end(lifetime);
}

void TurnClient::on_silence(Instant now, Grant& grant) {
  grant.request.reset();
  // A refresh that got no answer is tried again while the allocation lasts; on_deadline ends the
  // client when it runs out.
  if (releasing_ || grant.method == Method::allocate) return end(0);
  grant.renew_at = now + retry_pause;
}

void TurnClient::end(int error_code) {
  // The first reason stands, and a single Ended is reported.
  if (has_ended_) return;
  has_ended_ = true;
  events_.emplace_back(Ended{error_code});
}

void TurnClient::ask(Instant now, Grant& grant) {
  const auto id = random_array<12>();
  // While releasing, punctual deadlines send the request at 0, 250 and 750 ms and give up at 1 s.
  const Patience patience = releasing_ ? Patience{.give_up_after = 1s} : Patience{};
  grant.request.emplace(now, id, encode(grant, id), patience);
  outgoing_.push_back(grant.request->message());
}

Bytes TurnClient::encode(const Grant& grant, const TransactionId& id) const {
  MessageWriter writer(grant.method, Class::request, id);
  if (grant.method == Method::allocate) writer.number(Attribute::requested_transport, udp);
  if (releasing_) writer.number(Attribute::lifetime, 0);
  if (grant.channel != 0) writer.number(Attribute::channel_number, std::uint32_t{grant.channel} << 16);
  if (grant.peer != Endpoint()) writer.address(Attribute::xor_peer_address, grant.peer);
  if (key_) {
    writer.text(Attribute::username, username_).text(Attribute::realm, realm_).bytes(Attribute::nonce, nonce_);
    // Integrity covers only what precedes it, so all attributes but the fingerprint are written
    // before this.
    writer.integrity(*key_);
  }
  return writer.fingerprint().take();
}

void TurnClient::on_deadline(Instant now) {
  if (has_ended_) return;
  for (Grant& grant : grants_) {
    // A lapsed channel carries nothing; until it is renewed its peer gets indications.
    if (grant.ends_at != Instant{} && now >= grant.ends_at) {
      if (&grant == &grants_.front()) return end(0);
      // Clearing it also keeps deadline() from returning a moment that is already past.
      grant.ends_at = Instant{};
    }
    if (!grant.request) {
      if (now >= grant.renew_at) ask(now, grant);
      continue;
    }
    switch (grant.request->step(now)) {
      case Request::Step::wait:
        break;
      case Request::Step::repeat:
        outgoing_.push_back(grant.request->message());
        break;
      case Request::Step::give_up:
        on_silence(now, grant);
        if (has_ended_) return;
        break;
    }
  }
  if (now >= keep_alive_at_) {
    keep_alive_at_ = now + keep_alive_pause;
    outgoing_.push_back(MessageWriter(Method::binding, Class::indication, random_array<12>()).take());
  }
}

std::optional<Instant> TurnClient::deadline() const {
  if (has_ended_) return std::nullopt;
  Instant earliest = keep_alive_at_;
  for (const Grant& grant : grants_) {
    // Each time that on_deadline acts on must be weighed here, or the caller sleeps past it.
    earliest = std::min(earliest, grant.request ? grant.request->deadline() : grant.renew_at);
    if (grant.ends_at != Instant{}) earliest = std::min(earliest, grant.ends_at);
  }
  return earliest;
}

std::optional<Outgoing> TurnClient::take_datagram() {
  if (outgoing_.empty()) return std::nullopt;
  Outgoing next{server_, std::move(outgoing_.front())};
  outgoing_.pop_front();
  return next;
}

std::optional<TurnClient::Event> TurnClient::take_event() {
  if (events_.empty()) return std::nullopt;
  const Event next = events_.front();
  events_.pop_front();
  return next;
}

}  // namespace zelto::rtc::stun
