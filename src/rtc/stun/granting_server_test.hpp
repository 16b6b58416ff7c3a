/*
 * Plays the server's side for a TurnClient within a test. It drains the client's outgoing
 * datagrams, challenges requests without integrity and grants the signed ones, feeding each answer
 * straight back so that the same loop meets the request that follows a challenge.
 */
#pragma once

#include "rtc/stun/turn_client.hpp"

namespace zelto::rtc::stun {

/// Answers everything that a client asks for, so that tests can begin with a relay in use.
inline void grant_everything(Instant now, TurnClient& client) {
  // The client must have been built with the user name "user" and the credential "secret";
  // otherwise its own key differs and it ignores the grants signed here.
  const auto key = long_term_key("user", "realm", "secret");
  while (const auto datagram = client.take_datagram()) {
    const auto request = Message::parse(datagram->bytes).value();
    if (request.message_class() != Class::request) continue;
    if (!request.has(Attribute::message_integrity)) {
      client.on_datagram(now, MessageWriter(request.method(), Class::error, request.id())
                                  .error(401, "Unauthorized")
                                  .text(Attribute::realm, "realm")
                                  .text(Attribute::nonce, "nonce")
                                  .take());
      continue;
    }
    const Endpoint relayed(boost::asio::ip::make_address("192.0.2.9"), 50'000);
    client.on_datagram(now, MessageWriter(request.method(), Class::success, request.id())
                                .address(Attribute::xor_relayed_address, relayed)
                                .address(Attribute::xor_mapped_address, relayed)
                                .number(Attribute::lifetime, 600)
                                .integrity(key)
                                .take());
  }
}

}  // namespace zelto::rtc::stun
