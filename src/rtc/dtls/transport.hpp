#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/clock.hpp"
#include "base/crypto.hpp"
#include "rtc/dtls/certificate.hpp"
#include "rtc/dtls/srtp.hpp"
#include "rtc/packet_queue.hpp"

struct ssl_st;

namespace zelto::rtc {

/// Who begins the handshake: the side whose description says "active".
enum class DtlsRole { active, passive };

struct DtlsConnected {};
/// The peer said goodbye.
struct DtlsClosed {};
struct DtlsFailed {
  std::string reason;
};
using DtlsEvent = std::variant<DtlsConnected, DtlsClosed, DtlsFailed>;

/// True for a datagram that belongs to DTLS, on a socket that STUN and media share.
inline bool is_dtls(BytesView datagram) {
  return !datagram.empty() && datagram[0] >= 20 && datagram[0] <= 63;
}

/// One DTLS 1.2 connection over whatever carries datagrams. Both sides show a certificate, and the peer's must have the
/// fingerprint that its description names.
class DtlsTransport {
public:
  /// No datagram is longer.
  static constexpr std::size_t longest_datagram = 1200;
  /// What `send` may take, so that a record fits into one datagram.
  static constexpr std::size_t longest_data = longest_datagram - 37;

  DtlsTransport(const Certificate& own, DtlsRole role, const Digest& peer_fingerprint);
  ~DtlsTransport();
  DtlsTransport(const DtlsTransport&) = delete;
  DtlsTransport& operator=(const DtlsTransport&) = delete;

  /// Sends the first handshake message when this side is the active one.
  void start(Instant now);
  void on_datagram(Instant now, BytesView datagram);
  void on_deadline(Instant now);
  std::optional<Instant> deadline() const { return deadline_; }

  /// Seals one packet for the peer. Only while connected.
  void send(BytesView data);
  /// Says goodbye. Nothing else is sent or received afterwards.
  void close();

  /// The next datagram for the network. It holds until the next call of another function.
  std::optional<BytesView> take_datagram() { return outgoing_.take(); }
  bool has_datagrams() const { return !outgoing_.empty(); }
  /// The next packet that the peer sealed. It holds until the next `on_datagram`.
  std::optional<BytesView> take_data() { return received_.take(); }
  std::optional<DtlsEvent> take_event();

  bool is_connected() const { return state_ == State::connected; }

  /// The certificates that the peer showed (DER), its own one first. Empty before the connection stands.
  std::vector<Bytes> peer_chain() const;
  /// The keys for media. Only once the connection stood; nothing when the peer does not do media.
  std::optional<SrtpKeys> srtp_keys() const;

private:
  enum class State { handshaking, connected, over };

  struct Callbacks;

  void shake_hands();
  void read_records();
  void set_deadline(Instant now);
  void end(DtlsEvent how);
  void fail(int result);

  DtlsRole role_;
  Digest peer_fingerprint_;
  std::shared_ptr<ssl_st> ssl_;
  State state_ = State::handshaking;
  std::optional<Instant> deadline_;
  BytesView incoming_;
  PacketQueue outgoing_;
  PacketQueue received_;
  std::deque<DtlsEvent> events_;
};

}  // namespace zelto::rtc
