#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "base/clock.hpp"
#include "rtc/doorbell.hpp"
#include "rtc/dtls/transport.hpp"
#include "rtc/sctp/data_channel.hpp"
#include "rtc/sctp/socket.hpp"

namespace zelto::rtc {

struct SctpConnected {};
/// The peer ended the association, and all channels with it.
struct SctpClosed {};
/// A channel that the peer opened; a program that drops it closes it.
struct ChannelArrived {
  DataChannel channel;
};
using SctpEvent = std::variant<SctpConnected, SctpClosed, ChannelArrived>;

/// The data channels of one connection: an SCTP association over whatever carries packets safely, which is DTLS.
/// Its functions belong to the reactor thread; the channels that it gives out are for every thread.
class SctpAssociation {
public:
  static_assert(SctpSocket::longest_packet <= DtlsTransport::longest_data);

  /// `call` comes from any thread, but not after this object's end, when a channel has something to send or was read
  /// after a pause. It must only pass the word on: the reactor then calls `on_deadline` and takes packets and events.
  explicit SctpAssociation(std::function<void()> call);
  ~SctpAssociation();
  SctpAssociation(const SctpAssociation&) = delete;
  SctpAssociation& operator=(const SctpAssociation&) = delete;

  /// Begins once DTLS is connected. The roles share out the stream numbers.
  void start(Instant now, DtlsRole role, std::uint16_t own_port = 5000, std::uint16_t peer_port = 5000);
  void on_packet(Instant now, BytesView packet);
  void on_deadline(Instant now);
  std::optional<Instant> deadline() const { return deadline_; }

  /// The next packet for the peer. It holds until the next call of another function.
  std::optional<BytesView> take_packet();
  std::optional<SctpEvent> take_event();

  /// Opens a channel, at once or as soon as the association stands. Without a free stream it fails right away.
  DataChannel create_channel(ChannelSettings settings);
  /// The same for a channel that was made on another thread, with this association's bell.
  void open(std::shared_ptr<Channel> channel);
  const std::shared_ptr<Doorbell>& doorbell() const { return doorbell_; }

  /// Ends the association and its channels. The peer sees it as soon as it gets the last packet.
  void close(Instant now);
  /// The same when the path is lost: the channels end as failed.
  void fail(Instant now);

private:
  enum class Phase { idle, connecting, connected, over };

  /// A channel's place in the association. It outlives the channel until both sides have reset the stream.
  struct Stream {
    std::shared_ptr<Channel> channel;     // none once it has ended
    std::optional<std::uint16_t> number;  // given once the association stands
    bool owes_announcement = false;
    bool owes_acknowledgement = false;
    bool may_overtake = false;  // not before the peer knows of the channel
    bool wants_reset = false;
    std::optional<Instant> reset_at;
    bool is_reset_by_peer = false;
    std::uint64_t turn = 0;
  };

  void proceed();
  void read();
  void handle(const SctpSocket::Event& event);
  void handle_connection(std::uint16_t stream_limit);
  void handle_message(const SctpSocket::Incoming& message);
  void handle_announcement(std::uint16_t number, BytesView message);
  void handle_reset(const SctpSocket::Reset& reset);

  std::optional<SctpSocket::Outgoing> next_message();
  std::optional<SctpSocket::Outgoing> next_notice(Stream& stream);
  void reset(Stream& stream);
  void end(Stream& stream, bool failed);

  Stream* find(std::uint16_t number);
  bool assign_number(Stream& stream);
  bool open(Stream& stream);
  void end_lagging();
  void end_silent();
  void forget_closed();
  void expect_timers();
  void end(bool failed);

  std::shared_ptr<Doorbell> doorbell_;
  Phase phase_ = Phase::idle;
  DtlsRole role_ = DtlsRole::active;
  std::optional<SctpSocket> socket_;
  Instant now_;  // of the latest input
  std::optional<Instant> deadline_;
  Instant last_traffic_;
  std::deque<SctpEvent> events_;

  std::vector<Stream> streams_;
  std::uint16_t stream_limit_ = 0;
  std::uint16_t next_number_ = 0;
  std::uint64_t turn_ = 0;
  std::optional<SctpSocket::Outgoing> held_;  // the library's buffer was full

  std::shared_ptr<Channel> lagging_;  // the reader that everything waits for
  Instant lagging_end_;               // but only until then
};

}  // namespace zelto::rtc
