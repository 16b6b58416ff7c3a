#include "screen_link/introduction.hpp"

#include <sys/socket.h>

#include "async/blocking.hpp"
#include "async/race.hpp"
#include "base/error.hpp"
#include "peer/transport/description_text.hpp"

namespace zelto::screen_link {

void ProcessSocket::send(BytesView message) const {
  require(::send(socket_, message.data(), message.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(message.size()),
          "The other process is gone");
}

async::Awaitable<Bytes> ProcessSocket::receive() const {
  return async::blocking([socket = socket_] {
    Bytes message(65'536);
    const ssize_t size = recv(socket, message.data(), message.size(), 0);
    require(size > 0, "The other process is gone");
    message.resize(static_cast<std::size_t>(size));
    return message;
  });
}

async::Awaitable<> Introduction::introduce() {
  socket_.send(device_key_.public_key());
  const Bytes peer = co_await socket_.receive();
  const PublicKey peer_key = require(ByteReader(peer).array<32>(), "The other process sent no key");
  const bool is_host = own_role_ == wire::Role::host;
  context_.host_key = is_host ? device_key_.public_key() : peer_key;
  context_.controller_key = is_host ? peer_key : device_key_.public_key();
  context_.session_binding = Sha256().add(context_.controller_key).add(context_.host_key).digest();
}

void Introduction::send(const std::string& description) {
  own_hello_ =
      wire::create_local_hello(context_, own_role_, device_key_, peer::sdp_dtls_fingerprint_sha256(description));
  socket_.send(json::write(wire::Signal(own_hello_->hello)).bytes());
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
  while (true) {
    const auto state = co_await async::take(states);
    if (state == rtc::PeerConnectionState::connected) break;
    require(state != rtc::PeerConnectionState::failed, "The two processes cannot reach each other");
  }
  auto keys = wire::derive_record_channel_keys(std::move(*own_hello_), peer_hello_,
                                               peer::remote_certificate_sha256(*transport.peer_connection));
  const BootInstant now = BootClock::now();
  wire::SessionConsent consent(now, context_, own_role_, false);
  require(consent.decide(true, now) && consent.authenticate(keys.control.peer(), now),
          wire::session_consent_error_text);
  consent_ = std::make_shared<const wire::SessionConsent>(std::move(consent));
  co_return keys;
}

}  // namespace zelto::screen_link
