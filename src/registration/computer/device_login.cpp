#include "registration/computer/device_login.hpp"

#include <string>

namespace zelto::registration {
namespace {

constexpr std::uint16_t protocol_version = 2;

async::Awaitable<wire::ServerMessage> next_message(ServiceConnection& connection, Duration limit,
                                                   const char* sentence_when_late) {
  auto ready = co_await async::race(connection, async::after(limit));
  if (ready.index() == 1) throw session_error_from_message(sentence_when_late);
  auto& message = std::get<0>(ready);
  if (!message) throw std::move(message.error());
  co_return std::move(*message);
}

bool names_same_device(wire::DeviceLoginChallenge challenge, const wire::DeviceLoginChallenge& identity) {
  challenge.nonce = identity.nonce;
  return challenge == identity;
}

}  // namespace

async::Awaitable<> log_in_device(ServiceConnection& connection, wire::DeviceTicket ticket, DeviceLoginSigner sign,
                                 DeviceLoginLimits limits) {
  auto token = wire::encode_delegated_authorization(ticket);
  if (!token) throw final_session_error("Cannot encode delegated device authorization");
  co_await send_service_message(connection,
                                wire::client::AuthenticateDevice{std::move(*token), ticket.identity.device});

  const auto question = co_await next_message(connection, limits.challenge, "Device authorization timed out");
  const auto* asked = std::get_if<wire::server::DeviceChallenge>(&question);
  if (asked == nullptr) throw session_error_from_message("Device challenge was not received");
  if (!names_same_device(asked->challenge, ticket.identity)) {
    throw final_session_error("The device authorization challenge does not match this account");
  }
  co_await send_service_message(connection, wire::client::ProveDevice{sign(asked->challenge)});

  const auto verdict = co_await next_message(connection, limits.ready, "Device registration timed out");
  const auto* ready = std::get_if<wire::server::Ready>(&verdict);
  if (ready == nullptr || ready->protocol != protocol_version || ready->host != ticket.identity.connection_id) {
    throw session_error_from_message("The connection service did not verify this device ID");
  }
}

}  // namespace zelto::registration
