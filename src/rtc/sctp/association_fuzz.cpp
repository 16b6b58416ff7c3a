// An association in use, and a peer that sends whatever the input says.
#include "rtc/sctp/channel.hpp"
#include "rtc/sctp/hostile_peer_test.hpp"

using namespace zelto;
using namespace zelto::rtc;

namespace {

// Plays one input as a list of steps on one association. Each step takes its kind and its
// arguments from the same bytes, so one byte more or less shifts the meaning of what follows.
class Session {
public:
  explicit Session(BytesView input) : input_(input) {}

  void run() {
    while (!input_.at_end()) {
      step(next());
      // Takes the events after each step; channels that the peer opened join our own, so later
      // steps use them as well.
      while (auto event = test_.association.take_event()) {
        if (auto* arrived = std::get_if<ChannelArrived>(&*event)) channels_.push_back(std::move(arrived->channel));
      }
    }
    // A deaf peer hears again before the last five seconds, so that what is still under way can go
    // on.
    test_.is_deaf = false;
    test_.pass(std::chrono::seconds(5), std::chrono::milliseconds(250));
  }

private:
  // Gives 0 past the end, so a step begun with the last byte still completes.
  std::uint8_t next() { return input_.u8().value_or(0); }
  DataChannel* any_channel() { return channels_.empty() ? nullptr : &channels_[next() % channels_.size()]; }

  void step(std::uint8_t kind) {
    switch (kind % 12) {
      case 0:
        if (channels_.size() < 300) channels_.push_back(test_.association.create_channel({.ordered = next() % 2 == 0}));
        break;
      case 1:
        channels_.push_back(test_.association.create_channel({.negotiated = next()}));
        break;
      case 2:
        if (!channels_.empty()) channels_.erase(channels_.begin() + next() % std::ssize(channels_));
        break;
      case 3:
        if (const DataChannel* channel = any_channel()) {
          const std::size_t size = next() * 256U;
          if (auto room = channel->room(size).try_take()) std::move(*room).send(Bytes(size));
        }
        break;
      case 4:
        if (DataChannel* channel = any_channel()) {
          // A finished channel may go on telling its end, so the count, at most 255, bounds the
          // loop.
          for (int count = next(); count > 0 && channel->try_take(); --count) continue;
        }
        break;
      case 5:
        test_.exchange();
        break;
      case 6:
        test_.pass(std::chrono::milliseconds(next() * 10), std::chrono::milliseconds(100));
        break;
      case 7:
        test_.is_deaf = !test_.is_deaf;
        break;
      case 8:
        if (test_.peer.is_open()) test_.send(next(), next() * 1024U, kinds[next() % std::size(kinds)]);
        break;
      case 9:
        if (test_.peer.is_open()) test_.peer.reset(next());
        break;
      case 10: {
        const std::uint16_t stream = next();
        // Up to 31 raw bytes as a control message; when take() gives nothing, nothing is sent.
        const BytesView message = input_.take(next() % 32).value_or(BytesView());
        if (test_.peer.is_open() && !message.empty()) {
          test_.peer.send({stream, false, MessageKind::control, Bytes(message.begin(), message.end())});
        }
        break;
      }
      default:
        change_packet();
    }
  }

  /// The peer's next packet with some bytes of the input's choice.
  void change_packet() {
    const auto packet = test_.peer.take_packet();
    if (!packet) return;
    Bytes changed(packet->begin(), packet->end());
    // Between one and four changes. The value is read before the position; in a packet of 28 bytes
    // a position byte of 45 gives 8 + 45 % 20 = 13.
    for (int changes = next() % 4; changes >= 0; --changes) {
      constexpr std::size_t tag = 8;  // nobody answers when it is wrong
      changed[tag + next() % (changed.size() - tag)] = next();
    }
    test_.association.on_packet(test_.clock.now(), changed);
  }

  static constexpr MessageKind kinds[] = {MessageKind::control,    MessageKind::text,         MessageKind::binary,
                                          MessageKind::empty_text, MessageKind::empty_binary, MessageKind{7}};

  ByteReader input_;
  HostilePeer test_;
  std::vector<DataChannel> channels_;
};

}  // namespace

// A new session for each input, so that no input depends on the one before.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  Session({data, size}).run();
  return 0;
}
