#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <variant>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/packet_queue.hpp"
#include "rtc/sctp/early_resets.hpp"
#include "rtc/sctp/flight_limit.hpp"
#include "rtc/sctp/library.hpp"

struct socket;

namespace zelto::rtc {

/// What the payload identifier of a message says of its contents.
enum class MessageKind : std::uint32_t { control = 50, text = 51, binary = 53, empty_text = 56, empty_binary = 57 };

/// One association in the library: messages on numbered streams at one side, packets at the other.
class SctpSocket final : SctpLibrary::User {
public:
  /// No packet is longer.
  static constexpr std::size_t longest_packet = 1160;

  /// `call` comes from any thread when there are packets to take though nobody called a function here.
  SctpSocket(Instant now, std::uint16_t own_port, std::uint16_t peer_port, std::function<void()> call);
  ~SctpSocket();
  SctpSocket(const SctpSocket&) = delete;
  SctpSocket& operator=(const SctpSocket&) = delete;

  void on_packet(Instant now, BytesView packet);
  /// Lets the library's timers run out.
  void on_time(Instant now);
  /// Tells the peer, in the last packet.
  void close(Instant now);
  bool is_open() const { return socket_ != nullptr; }

  /// The next packet for the peer. It holds until the next call of another function.
  std::optional<BytesView> take_packet() { return packets_.take(); }
  bool has_packets() const { return !packets_.empty(); }

  struct Outgoing {
    std::uint16_t stream;
    bool is_unordered;
    MessageKind kind;
    Bytes bytes;
  };
  /// False while all that was sent before has to leave first, or is under way.
  bool has_room() const { return unsent_ == 0 && flight_.has_room(); }
  /// False when the library takes nothing more: try again later.
  bool send(const Outgoing& message);
  /// The stream of the next message that the peer has by now, but for those of the control kind.
  std::optional<std::uint16_t> take_arrived();
  /// Whether the peer has everything.
  bool is_idle() const { return flight_.is_empty(); }

  /// Ends our side of a stream once everything on it has arrived. False when the peer knows no such thing.
  bool reset(std::uint16_t stream);

  /// The peer answered. Both sides may use streams with numbers below this one.
  struct Connected {
    std::uint16_t stream_limit;
  };
  struct Closed {};
  struct Reset {
    bool is_by_peer;
    BytesView numbers;  // in the order of this computer's bytes; none: all streams
    bool concerns(std::uint16_t stream) const;
  };
  struct Incoming {
    std::uint16_t stream;
    MessageKind kind;
    BytesView bytes;
  };
  /// A message was longer than `DataChannel` knows.
  struct Oversized {
    std::uint16_t stream;
  };
  using Event = std::variant<Connected, Closed, Reset, Incoming, Oversized>;
  /// What has arrived. Its bytes hold until the next call.
  std::optional<Event> receive();

private:
  class Turn;

  void open(std::uint16_t own_port, std::uint16_t peer_port);
  void on_output(BytesView packet, bool is_own_turn) override;
  void queue(BytesView packet);
  void input(BytesView packet);
  void choose_patience();
  std::optional<Event> read_notification(BytesView notification);

  const std::function<void()> call_;
  struct socket* socket_ = nullptr;
  void* address_ = nullptr;
  Instant now_;  // of the latest input

  PacketQueue packets_;
  PacketQueue strays_;      // sent while another association had its turn; touched within turns only
  std::size_t unsent_ = 0;  // bytes that the library has not put into packets yet
  struct UnderWay {
    std::uint16_t stream;
    std::uint32_t last_chunk;
  };
  std::optional<std::uint16_t> leaving_;  // the stream of the message that they belong to
  std::deque<UnderWay> under_way_;        // the messages before it
  FlightLimit flight_;
  EarlyResets early_resets_;
  bool is_patient_ = false;

  Bytes buffer_;
  bool is_oversized_ = false;  // the message that is being read
};

}  // namespace zelto::rtc
