#include "screen_link/introduction.hpp"

#include <sys/socket.h>

#include "async/blocking.hpp"
#include "async/race.hpp"
#include "base/error.hpp"
#include "peer/transport/description_text.hpp"

namespace zelto::screen_link {
namespace {

void send_message(int socket, BytesView message) {
  require(::send(socket, message.data(), message.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(message.size()),
          "The other process is gone");
}

void send_signal(int socket, const wire::Signal& signal) {
  send_message(socket, json::write(signal).bytes());
}

}  // namespace

async::Awaitable<Bytes> Introduction::next_message() const {
  return async::blocking([socket = socket_] {
    Bytes message(65'536);
    const ssize_t size = recv(socket, message.data(), message.size(), 0);
    require(size > 0, "The other process is gone");
    message.resize(static_cast<std::size_t>(size));
    return message;
  });
}

async::Awaitable<> Introduction::introduce() {
  send_message(socket_, device_key_.public_key());
  const Bytes peer = co_await next_message();
  const PublicKey peer_key = require(ByteReader(peer).array<32>(), "The other process sent no key");
  const bool is_host = own_role_ == wire::Role::host;
  context_.host_key = is_host ? device_key_.public_key() : peer_key;
  context_.controller_key = is_host ? peer_key : device_key_.public_key();
  context_.session_binding = Sha256().add(context_.controller_key).add(context_.host_key).digest();
}

void Introduction::send(const std::string& description) {
  own_hello_ =
      wire::create_local_hello(context_, own_role_, device_key_, peer::sdp_dtls_fingerprint_sha256(description));
  send_signal(socket_, own_hello_->hello);
  if (own_role_ == wire::Role::host) {
    send_signal(socket_, wire::signal::Answer{description});
  } else {
    send_signal(socket_, wire::signal::Offer{description});
  }
}

async::Awaitable<std::string> Introduction::receive() {
  peer_hello_ = std::get<wire::Hello>(json::read<wire::Signal>(co_await next_message()));
  const auto signal = json::read<wire::Signal>(co_await next_message());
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
