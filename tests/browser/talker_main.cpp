// Meets a browser, or another talker, and finds out whether everything gets through: messages of all sizes, which the
// other side returns, and pictures. Lines of JSON on the standard input and output carry the descriptions and
// candidates, and at last a report.

#include <fmt/format.h>

#include <iostream>
#include <map>

#include "async/runtime.hpp"
#include "base/json.hpp"
#include "browser/lossy_runtime.hpp"
#include "media/decoder_software.hpp"
#include "media/encoder_pictures_test.hpp"
#include "media/encoder_software.hpp"
#include "rtc/peer_connection.hpp"
#include "rtc/rtp/h264_depacketizer.hpp"
#include "rtc/rtp/h264_payloader.hpp"
#include "rtc/rtp/header_extensions.hpp"
#include "rtc/rtp/serial.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;

// Sent one after the other; the report needs every one of them back unchanged.
constexpr std::size_t message_sizes[] = {1, 2, 1000, 1200, 16'384, 65'535, 65'536};
constexpr int wanted_pictures = 30;

void say(const json::Value& message) {
  fmt::print("{}\n", json::write(message).view());
  // Whoever reads the other end of a pipe waits for this line, and without the flush it could stay
  // in the buffer.
  std::fflush(stdout);
}

/// The upper half has one colour, by which the other side knows the picture.
media::SharedFrame picture(std::size_t number) {
  // The lower half moves by two rows with each number, so that successive pictures differ and the
  // encoder has something to do.
  return media::test_pictures::draw(640, 360, [number](std::size_t x, std::size_t y) -> media::test_pictures::Bgr {
    if (y < 180) return {200, 60, 60};
    return media::test_pictures::letter_pixel(x, y + 2 * number);
  });
}

/// The same colour, or the green one that browsers show.
bool is_known(const media::BgraFrame& frame) {
  // The middle of the upper half: in a picture of 640 x 360 that is row 90, column 320, at 4 bytes
  // a pixel. The sum of the three differences may reach 59, since coding changes colours a little.
  const std::uint8_t* const pixel = frame.pixels.data() + frame.height / 4 * frame.stride + frame.width / 2 * 4;
  const auto is_near = [&](int blue, int green, int red) {
    return std::abs(pixel[0] - blue) + std::abs(pixel[1] - green) + std::abs(pixel[2] - red) < 60;
  };
  return is_near(200, 60, 60) || is_near(60, 200, 60);
}

MediaEngine media_engine() {
  MediaEngine engine;
  engine.register_default_codecs();
  for (const auto uri : {header_extension::mid, header_extension::stream_id, header_extension::repaired_stream_id}) {
    engine.register_header_extension(MediaKind::video, uri);
  }
  // The feedback refers to packets by the number that the extension below carries, so the two are
  // registered together.
  engine.register_feedback(MediaKind::video, "transport-cc");
  engine.register_header_extension(MediaKind::video, header_extension::transport_sequence);
  return engine;
}

// main reads this from the first line of the standard input.
struct Wishes {
  bool offers = false;
  double loss = 0;                   // the share of datagrams that the network loses
  std::optional<std::string> relay;  // the one way that may be taken
};
constexpr auto json_record(json::Tag<Wishes>) {
  return json::strict_record(json::field("offers", &Wishes::offers, json::defaulted),
                             json::field("loss", &Wishes::loss, json::defaulted), json::field("relay", &Wishes::relay));
}

// One end of the connection. The connection calls the handler methods, and these start coroutines
// through run. Messages that came back whole and pictures that were recognised are counted in
// messages_ and pictures_; whichever count is completed last brings the report.
class Talker : public PeerConnectionHandler, public std::enable_shared_from_this<Talker> {
public:
  explicit Talker(const async::Runtime& runtime) : executor_(runtime.executor()) {}

  // Must come before hear and close, which use connection_ unchecked. It is not part of the
  // constructor because shared_from_this needs a shared_ptr that already owns the object.
  void start(const Wishes& wishes) {
    PeerConnectionOptions options{
        .media_engine = media_engine(),
        .interceptors = {100ms, 1s, 1s, 100ms, 512, 1024},
        .ice = {.check_interval = 40ms, .peer_reflexive_wait = 100ms, .relayed_wait = 450ms},
        .handler = shared_from_this(),
        .bind_address = "127.0.0.1:0",
    };
    if (wishes.loss > 0) options.runtime = std::make_shared<LossyRuntime>(wishes.loss);
    if (wishes.relay) {
      options.ice_servers = {{{*wishes.relay}, "user", SecretText("secret")}};
      // Only relayed paths are allowed then, so a connection that comes about has gone through the
      // given relay.
      options.ice.policy = ice::TransportPolicy::relay;
    }
    connection_.emplace(std::move(options));
    run(show_pictures(connection_->add_track({.stream_id = "talker", .track_id = "pictures"})));
    run(send_messages(connection_->create_data_channel({.label = "talker"})));
    // The track and the channel are added first so that the offer covers them. The side that does
    // not offer waits for a description in hear.
    if (wishes.offers) describe(connection_->create_offer());
  }

  // Takes a description, a candidate or both from one message. Malformed input throws, and as main
  // catches nothing, that ends the program.
  void hear(const json::Value& message) {
    if (const auto text = message["description"].text()) {
      const auto description = read_description(*text);
      if (!description) throw EngineError("malformed description");
      if (const auto set = connection_->set_remote_description(*description); !set) throw EngineError(set.error());
      // Only the answering side gets here without a local description; the offering side set its
      // own in start, so an answer does not call forth another one.
      if (!connection_->local_description()) describe(connection_->create_answer());
    }
    if (const auto line = message["candidate"].text(); line && !connection_->add_remote_candidate(*line)) {
      throw EngineError("malformed candidate");
    }
  }

  async::Awaitable<> close() {
    co_await connection_->close();
    tasks_.clear();
  }

private:
  void describe(PeerConnection::Result<SessionDescription> created) {
    if (!created) throw EngineError(created.error());
    say(json::object({{"description", write_description(*created)}}));  // before the candidates, which follow now
    if (const auto set = connection_->set_local_description(*created); !set) throw EngineError(set.error());
  }

  void on_candidate(ice::CandidateRecord candidate) override {
    say(json::object({{"candidate", candidate.candidate}, {"mid", candidate.sdp_mid}}));
  }
  void on_connection_state(PeerConnectionState state) override {
    if (state == PeerConnectionState::closed) say(json::object({{"closed", true}}));
  }
  // The other side's channel is echoed here, while the channel made in start is the one whose
  // messages are checked. Between two talkers, messages are thus tested both ways.
  void on_data_channel(DataChannel channel) override { run(return_messages(std::move(channel))); }
  void on_track(RemoteTrack track) override { run(watch(std::move(track))); }

  void run(async::Awaitable<> task) {
    // start calls this on the main thread, and the handler's callbacks call it as well, so tasks_
    // needs the lock.
    const std::lock_guard lock(mutex_);
    tasks_.push_back(async::spawn(executor_, std::move(task)));
  }

  async::Awaitable<> send_messages(DataChannel channel) {
    for (const std::size_t size : message_sizes) {
      Bytes message(size);
      // Neighbouring bytes differ by 7, so a shifted or shortened message shows. For 1000 bytes
      // the row begins 232, 239, 246, as 1000 modulo 256 is 232.
      for (std::size_t i = 0; i < size; ++i) message[i] = static_cast<std::uint8_t>(i * 7 + size);
      co_await channel.send(message);
      // Waits for the echo before the next size is sent. Other events are passed over; if the
      // channel ends, the message stays uncounted.
      while (auto event = co_await channel.next_event()) {
        const auto* returned = std::get_if<ChannelMessage>(&*event);
        if (returned == nullptr) continue;
        // A message that comes back changed is not counted; messages_ then stays short for good
        // and no report is made.
        if (returned->bytes == message) ++messages_;
        break;
      }
    }
    report();
  }

  async::Awaitable<> return_messages(DataChannel channel) {
    while (auto event = co_await channel.next_event()) {
      if (auto* message = std::get_if<ChannelMessage>(&*event)) {
        co_await channel.send(std::move(message->bytes), message->is_text);
      }
    }
  }

  async::Awaitable<> show_pictures(TrackSender sender) {
    // Nothing is encoded before the connection stands, so the first picture is not spent on a
    // connection that cannot carry it.
    auto states = connection_->state().values();
    while (co_await async::take(states) != PeerConnectionState::connected) continue;
    auto encoder = media::open_software_encoder({640, 360, 30, 3'000'000}).value();
    H264Payloader payloader;
    for (std::size_t number = 0;; ++number) {
      // Looked up once per picture without waiting, so a wish is met by the next picture.
      const bool needs_key_frame = sender.key_frame_wanted().try_take().has_value();
      const auto unit =
          encoder
              .encode_software_frame(picture(number), number * 33'333,
                                     needs_key_frame ? media::PictureKind::keyframe : media::PictureKind::usual)
              .value();
      // The encoder may give nothing for a picture; the loop then just goes on to the next.
      if (unit) {
        const std::uint8_t payload_type = sender.codecs().front().payload_type;
        for (RtpPacket& packet : payloader.packetize(unit->annexb, payload_type, 33'333us)) {
          co_await sender.send(std::move(packet));
        }
      }
      // Comes on top of the time for encoding and sending, so the real pace is a little slower
      // than the 33,333 us by which the timestamps advance.
      co_await async::sleep_for(33ms);
    }
  }

  /// Waits half a second for packets that are missing, then asks for a new start.
  async::Awaitable<> watch(RemoteTrack track) {
    auto decoder = media::open_software_decoder({1920, 1080}).value();
    H264Depacketizer unit;
    SerialExtender extender;
    // Packets that cannot be used yet, sorted by their extended number, which keeps rising where
    // the 16-bit sequence starts again.
    std::map<std::int64_t, RtpPacket> waiting;
    std::int64_t next = 0;
    Instant complete_at = SteadyClock::now();
    while (auto arrived = co_await track.packets.receive()) {
      const std::int64_t number = extender.extend(arrived->sequence);
      // 0 stands for "nothing received yet": the first packet to arrive sets the start.
      if (next == 0) next = number;
      // Numbers below next were used or given up already. emplace keeps the first of two equal
      // packets.
      if (number >= next) waiting.emplace(number, std::move(*arrived));
      const Instant now = SteadyClock::now();
      // With next at 10 and 12 and 13 waiting, 500 ms without progress move next to 12. The
      // unfinished unit has a hole and is dropped, and later pictures build on what was lost,
      // hence the key frame. This is checked only when a packet arrives.
      if (!waiting.empty() && waiting.begin()->first != next && now - complete_at > 500ms) {
        next = waiting.begin()->first;
        unit.clear();
        connection_->request_key_frame(track.mid);
      }
      // Takes the unbroken run: if 11 and 12 wait and 10 arrives, all three go through, and the
      // loop stops at the next gap.
      while (!waiting.empty() && waiting.begin()->first == next) {
        const RtpPacket packet = std::move(waiting.extract(waiting.begin()).mapped());
        ++next;
        complete_at = now;
        if (!packet.payload.empty()) unit.push(packet.payload);  // browsers also send padding alone
        // The marker is set on the last packet of a picture, so the unit is complete here.
        if (packet.marker) show(decoder.decode_software_access_unit(unit.take()), track.mid);
      }
    }
  }

  void show(const media::DecodeResult& picture, const std::string& mid) {
    if (!picture || !*picture) return connection_->request_key_frame(mid);  // the first one may have been lost
    // Equality rather than "at least" keeps later pictures from bringing the report again.
    if (is_known(**picture) && ++pictures_ == wanted_pictures) report();
  }

  /// Once both the messages and the pictures have got through.
  void report() {
    if (messages_ < static_cast<int>(std::size(message_sizes)) || pictures_ < wanted_pictures) return;
    say(json::object({{"report", json::object({{"messages", messages_},
                                               {"pictures", pictures_},
                                               {"relayed", connection_->selected_pair()->is_relayed}})}}));
  }

  const async::Executor executor_;
  std::optional<PeerConnection> connection_;
  int messages_ = 0;
  int pictures_ = 0;
  std::mutex mutex_;
  // Declared last and therefore destroyed first, while the connection and the counts that the
  // tasks use still exist.
  std::vector<async::Task<>> tasks_;
};

}  // namespace
}  // namespace zelto::rtc

// The first line of input holds the wishes and each further line one message from the other side.
// The end of the input closes the connection.
int main() {
  using namespace zelto;
  const async::Runtime runtime(
      {.name = "talker", .on_fault = [](std::string_view fault) { fmt::print(stderr, "{}\n", fault); }});
  const auto talker = std::make_shared<rtc::Talker>(runtime);
  std::string line;
  std::getline(std::cin, line);
  talker->start(json::read<rtc::Wishes>(line));
  while (std::getline(std::cin, line)) talker->hear(json::read<json::Value>(line));
  // The wait keeps main, and with it the runtime, alive until the close has finished.
  runtime.spawn(talker->close()).wait();
}
