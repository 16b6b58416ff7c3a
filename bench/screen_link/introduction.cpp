/*
 * Acquaints two processes over one message socket and then proves the peer on the connection they
 * build. Both sides first swap fresh public keys, then a signed hello followed by an offer or
 * answer. `introduce` creates the proof that `send` signs with, and `receive` stores the hello
 * that `authenticate` checks with the same proof, so the calls must come in that order.
 */
#include "screen_link/introduction.hpp"

#include <sys/socket.h>

#include "async/blocking.hpp"
#include "async/race.hpp"
#include "base/error.hpp"

namespace zelto::screen_link {

// With MSG_NOSIGNAL a closed peer makes the call fail and throw here, instead of killing this
// process with SIGPIPE.
void ProcessSocket::send(BytesView message) const {
  require(::send(socket_, message.data(), message.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(message.size()),
          "The other process is gone");
}

async::Awaitable<Bytes> ProcessSocket::receive() const {
  // The lambda copies the descriptor, so the blocking read does not depend on this object. A
  // result of 0, a peer that closed its end, throws just as an error does.
  return async::blocking([socket = socket_] {
    Bytes message(65'536);
    const ssize_t size = recv(socket, message.data(), message.size(), 0);
    require(size > 0, "The other process is gone");
    message.resize(static_cast<std::size_t>(size));
    return message;
  });
}

async::Awaitable<> Introduction::introduce() {
  const auto identity = std::make_shared<account::IdentityCell>(SigningKey::generate());
  const PublicKey own_key = account::current_device_identity(*identity).public_key();
  socket_.send(own_key);
  const Bytes peer = co_await socket_.receive();
  const PublicKey peer_key = require(ByteReader(peer).array<32>(), "The other process sent no key");
  const bool is_host = own_role_ == wire::Role::host;
  // Both sides hash the viewer's key first and the host's second, whichever of them is their own,
  // so they arrive at the same digest.
  const Digest binding = Sha256().add(is_host ? peer_key : own_key).add(is_host ? own_key : peer_key).digest();
  proof_.emplace(identity, own_role_, peer_key, binding, false);
}

void Introduction::send(const std::string& description) {
  socket_.send(json::write(wire::Signal(proof_->sign_hello(description))).bytes());
  if (own_role_ == wire::Role::host) {
    socket_.send(json::write(wire::Signal(wire::signal::Answer{description})).bytes());
  } else {
    socket_.send(json::write(wire::Signal(wire::signal::Offer{description})).bytes());
  }
}

async::Awaitable<std::string> Introduction::receive() {
  peer_hello_ = std::get<wire::Hello>(json::read<wire::Signal>(co_await socket_.receive()));
  const auto signal = json::read<wire::Signal>(co_await socket_.receive());
  const auto* const offer = std::get_if<wire::signal::Offer>(&signal);
  co_return offer != nullptr ? offer->description : std::get<wire::signal::Answer>(signal).description;
}

async::Awaitable<wire::SessionRecordKeys> Introduction::authenticate(const peer::PeerTransport& transport) {
  auto states = transport.peer_connection->state().values();
  // States in between are passed over; only `connected` ends the wait well, and `failed` throws.
  // The proof is checked after that because it is checked against the connection itself.
  while (true) {
    const auto state = co_await async::take(states);
    if (state == rtc::PeerConnectionState::connected) break;
    require(state != rtc::PeerConnectionState::failed, "The two processes cannot reach each other");
  }
  peer::ProvenPeer proven = proof_->check(peer_hello_, *transport.peer_connection);
  consent_ = std::move(proven.consent);
  co_return std::move(proven.keys);
}

}  // namespace zelto::screen_link
