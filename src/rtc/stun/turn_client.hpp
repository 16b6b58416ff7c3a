#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/clock.hpp"
#include "base/secret.hpp"
#include "rtc/endpoint.hpp"
#include "rtc/stun/message.hpp"
#include "rtc/stun/request.hpp"

namespace zelto::rtc::stun {

struct Outgoing {
  Endpoint destination;
  Bytes bytes;
};

/// One relayed address at one TURN server: asks for it, keeps it with its permissions and channels, and gives it back.
class TurnClient {
public:
  struct Allocated {
    Endpoint relayed;
    Endpoint mapped;  // how the server sees this computer
  };
  /// The address was refused, is lost or was given back.
  struct Ended {
    int error_code = 0;  // 0: the server did not answer, or all is well
  };
  using Event = std::variant<Allocated, Ended>;

  TurnClient(Instant now, const Endpoint& server, std::string username, SecretText credential);

  const Endpoint& server() const { return server_; }
  bool is_allocated() const { return relayed_.has_value() && !has_ended_; }
  bool has_ended() const { return has_ended_; }

  /// Lets the datagrams of this address in.
  void permit(Instant now, const boost::asio::ip::address& peer);

  /// Gives the peer a channel, which costs 4 bytes for each datagram instead of 36.
  void bind_channel(Instant now, const Endpoint& peer);

  /// Gives the address back; `Ended` tells when the server knows, or a second later.
  void release(Instant now);

  /// Ends an attempt that the server will never hear of. An address that was granted outlives a failed datagram.
  void on_send_error();

  /// Makes the datagram for the server that carries `payload` to the peer. Valid until the next call.
  BytesView wrap(const Endpoint& peer, BytesView payload);

  struct FromPeer {
    Endpoint peer;
    BytesView payload;  // lies within the datagram
  };
  /// Nothing when the server's datagram carries none from a peer: then it is for `on_datagram`.
  std::optional<FromPeer> unwrap(BytesView datagram) const;

  void on_datagram(Instant now, BytesView datagram);
  void on_deadline(Instant now);
  std::optional<Instant> deadline() const;
  std::optional<Outgoing> take_datagram();
  std::optional<Event> take_event();

private:
  /// Something the server grants for a while: the relayed address itself, a permission or a channel.
  struct Grant {
    Method method;
    Endpoint peer{};
    std::uint16_t channel = 0;
    Instant renew_at{};
    Instant ends_at{};
    int challenges = 0;  // in a row
    std::optional<Request> request{};
  };

  void ask(Instant now, Grant& grant);
  Bytes encode(const Grant& grant, const TransactionId& id) const;
  void on_refusal(Instant now, Grant& grant, const Message& message);
  void on_grant(Instant now, Grant& grant, const Message& message);
  void on_silence(Instant now, Grant& grant);
  void end(int error_code);

  Endpoint server_;
  std::string username_;
  SecretText credential_;
  std::string realm_;
  Bytes nonce_;
  std::optional<SecretArray<16>> key_;

  std::deque<Grant> grants_;  // the first is the address itself
  std::uint16_t next_channel_;
  std::optional<Endpoint> relayed_;
  bool releasing_ = false;
  bool has_ended_ = false;
  Instant keep_alive_at_;
  Bytes wrapped_;
  std::deque<Bytes> outgoing_;
  std::deque<Event> events_;
};

}  // namespace zelto::rtc::stun
