/*
 * Plays a STUN and TURN server for tests, entirely inside the virtual network and its clock.
 * Datagrams from clients are sorted into channel data, send indications and requests; the first
 * two go out to peers from the relayed address, the last are answered. Datagrams from peers come
 * in at the relayed address and return to the client through a channel or an indication. Both
 * directions share the table of allocations, whose expired entries are dropped on access and not
 * by a timer.
 */
#pragma once

#include <map>
#include <string>

#include "base/crypto.hpp"
#include "rtc/ice/virtual_network_test.hpp"
#include "rtc/stun/message.hpp"

namespace zelto::rtc::ice {

/// A STUN and TURN server on the virtual network, which forgets what is not renewed in time.
class VirtualTurnServer {
public:
  static constexpr std::string_view realm = "virtual";

  // The network keeps a handler that points to this object, so the server must stay in place while
  // datagrams are delivered. The key is derived from the member `username_`, which is declared
  // before it, because the parameter has been moved from by then.
  VirtualTurnServer(VirtualNetwork& network, const Endpoint& address, std::string username, std::string credential)
      : network_(network),
        address_(address),
        username_(std::move(username)),
        key_(stun::long_term_key(username_, realm, credential)) {
    network_.attach(address_, [this](const Endpoint& source, BytesView bytes) { receive(source, bytes); });
  }

  std::size_t allocation_count() {
    drop_expired();
    return allocations_.size();
  }
  /// The next request of every client is answered with "stale nonce".
  void change_nonce() { nonce_ += "x"; }
  // The relayed addresses stay attached to the network, but what arrives there finds no allocation
  // and is dropped. A client that allocates again gets a new port.
  void forget_everything() { allocations_.clear(); }
  /// What comes meanwhile is handled together at the end, as if it came over a stream that was slow to connect.
  void sleep(Duration duration) { asleep_until_ = network_.now() + duration; }

  // Both counters count only the way from client to peer, and do so before the permission is
  // checked.
  int datagrams_in_channels = 0;
  int datagrams_in_indications = 0;

private:
  struct Allocation {
    Endpoint client;
    Endpoint relayed;
    Instant end;
    // Permissions go by address alone, so they cover all ports of a peer, while a channel belongs
    // to one exact endpoint.
    std::map<boost::asio::ip::address, Instant> permissions;
    std::map<std::uint16_t, std::pair<Endpoint, Instant>> channels;
  };

  void receive(const Endpoint& client, BytesView bytes) {
    if (network_.now() < asleep_until_) {
      // The view ends with this call, so the bytes are copied for later. Datagrams put off to the
      // same moment keep their order, and at that moment the server counts as awake.
      const Bytes copy(bytes.begin(), bytes.end());
      return network_.at(asleep_until_, [this, client, copy] { receive(client, copy); });
    }
    // This must come before the lookup, as erasing could invalidate the iterator. It also lets the
    // answers below rely on the table being current.
    drop_expired();
    const auto allocation = allocations_.find(client);
    if (!stun::looks_like_message(bytes)) {
      // Channel data is a number and a length of 16 bits each, then the payload.
      ByteReader reader(bytes);
      const std::uint16_t number = reader.u16().value();
      const std::size_t length = reader.u16().value();
      if (allocation == allocations_.end() || !allocation->second.channels.contains(number)) return;
      ++datagrams_in_channels;
      return relay(allocation->second, allocation->second.channels[number].first, reader.take(length).value());
    }
    const auto message = stun::Message::parse(bytes).value();
    if (message.method() == stun::Method::send) {
      if (allocation == allocations_.end()) return;
      ++datagrams_in_indications;
      return relay(allocation->second, message.address(stun::Attribute::xor_peer_address).value(),
                   message.find(stun::Attribute::data).value());
    }
    if (message.message_class() == stun::Class::request) answer(client, message);
  }

  void answer(const Endpoint& client, const stun::Message& request) {
    stun::MessageWriter success(request.method(), stun::Class::success, request.id());
    // Binding needs no credentials and no allocation. The client learns its address as seen from
    // here, behind any router that rewrote it.
    if (request.method() == stun::Method::binding) {
      return reply(client, success.address(stun::Attribute::xor_mapped_address, client));
    }
    const auto refuse = [&](int code, std::string_view reason) {
      stun::MessageWriter error(request.method(), stun::Class::error, request.id());
      // Realm and nonce go with each refusal, so a client whose first request was unsigned can
      // sign the next one, and one with a stale nonce learns the current one.
      error.error(code, reason).text(stun::Attribute::realm, realm).text(stun::Attribute::nonce, nonce_);
      reply(client, error);
    };
    if (!request.is_authentic(key_)) return refuse(401, "Unauthorized");
    if (request.text(stun::Attribute::nonce) != nonce_) return refuse(438, "Stale Nonce");

    const Instant now = network_.now();
    auto allocation = allocations_.find(client);
    if (request.method() == stun::Method::allocate) {
      // A repeated request gets the same relayed address as before. New allocations count up:
      // 50000, then 50001.
      if (allocation == allocations_.end()) {
        const Endpoint relayed(address_.address(), next_port_++);
        allocation = allocations_.emplace(client, Allocation{client, relayed, now + std::chrono::minutes(10)}).first;
        // The handler holds the client's endpoint and not the allocation, which may be gone when a
        // peer writes.
        network_.attach(relayed,
                        [this, client](const Endpoint& peer, BytesView bytes) { from_peer(client, peer, bytes); });
      }
      success.address(stun::Attribute::xor_relayed_address, allocation->second.relayed)
          .address(stun::Attribute::xor_mapped_address, client)
          .number(stun::Attribute::lifetime, 600);
      return reply(client, success.integrity(key_));
    }
    if (allocation == allocations_.end()) return refuse(437, "Allocation Mismatch");
    // A refresh names no peer, so the value is only demanded in the cases that need one.
    const auto peer = request.address(stun::Attribute::xor_peer_address);
    switch (request.method()) {
      case stun::Method::refresh:
        allocation->second.end = now + std::chrono::minutes(10);
        // A lifetime of zero gives the allocation back. The iterator is invalid afterwards, so the
        // new end has to be set before.
        if (request.number(stun::Attribute::lifetime) == 0) allocations_.erase(allocation);
        success.number(stun::Attribute::lifetime, 600);
        break;
      case stun::Method::channel_bind: {
        // The channel number fills the upper half of the 32-bit value: 0x40000000 gives 0x4000.
        const auto number = static_cast<std::uint16_t>(request.number(stun::Attribute::channel_number).value() >> 16);
        allocation->second.channels[number] = {peer.value(), now + std::chrono::minutes(10)};
      }
        // Binding a channel also grants the permission, but for five minutes against the channel's
        // ten. Unless it is renewed, the channel outlives it and its datagrams are dropped.
        [[fallthrough]];
      case stun::Method::create_permission:
        allocation->second.permissions[peer.value().address()] = now + std::chrono::minutes(5);
        break;
      default:
        return refuse(400, "Bad Request");
    }
    reply(client, success.integrity(key_));
  }

  void relay(const Allocation& allocation, const Endpoint& peer, BytesView payload) {
    if (allocation.permissions.contains(peer.address())) {
      network_.send(allocation.relayed, peer, Bytes(payload.begin(), payload.end()));
    }
  }

  void from_peer(const Endpoint& client, const Endpoint& peer, BytesView payload) {
    drop_expired();
    const auto allocation = allocations_.find(client);
    if (allocation == allocations_.end() || !allocation->second.permissions.contains(peer.address())) return;
    for (const auto& [number, channel] : allocation->second.channels) {
      // A peer with a permission that writes from another port than the bound one does not match,
      // and its data goes as an indication.
      if (channel.first != peer) continue;
      Bytes bytes;
      ByteWriter(bytes).u16(number).u16(static_cast<std::uint16_t>(payload.size())).bytes(payload);
      return network_.send(address_, client, std::move(bytes));
    }
    reply(client, stun::MessageWriter(stun::Method::data, stun::Class::indication, random_array<12>())
                      .address(stun::Attribute::xor_peer_address, peer)
                      .bytes(stun::Attribute::data, payload));
  }

  void reply(const Endpoint& client, stun::MessageWriter& message) { network_.send(address_, client, message.take()); }

  void drop_expired() {
    const Instant now = network_.now();
    // An entry is gone at the very moment of its end, not just after it.
    std::erase_if(allocations_, [&](const auto& entry) { return now >= entry.second.end; });
    for (auto& [client, allocation] : allocations_) {
      std::erase_if(allocation.permissions, [&](const auto& entry) { return now >= entry.second; });
      std::erase_if(allocation.channels, [&](const auto& entry) { return now >= entry.second.second; });
    }
  }

  VirtualNetwork& network_;
  Endpoint address_;
  std::string username_;
  SecretArray<16> key_;
  std::string nonce_ = "nonce";
  // Starts at the clock's epoch, long before the network's first moment, so the server begins
  // awake.
  Instant asleep_until_{};
  std::map<Endpoint, Allocation> allocations_;
  std::uint16_t next_port_ = 50'000;
};

}  // namespace zelto::rtc::ice
