/*
 * Plays the host's and the viewer's side of the video against each other in one process and checks
 * what the viewer gets. Some tests join a HostVideo to a ViewerVideo over two connected
 * transports; the others let a HandmadeTrack put packets into a queue, so that the test decides
 * what is lost or held back. Where a session is needed, Session::open() does the handshake first,
 * as the video needs a consent and a control link. The host runs as a spawned coroutine beside the
 * test, and a capture error on its present screen ends it.
 */
#include <thread>

#include "media/encoder_pictures_test.hpp"
#include "peer/transport/description_text.hpp"
#include "peer/transport/transport_pair_test.hpp"
#include "peer/video/host_video.hpp"
#include "peer/video/viewer_video.hpp"
#include "wire/record_keys.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
namespace test_pictures = media::test_pictures;

constexpr VideoSize size{640, 360};

// Another offset gives another picture, so a stale or skipped one shows in the comparison with the
// expected page.
media::BgraFrame page(std::size_t scrolled_by) {
  return *test_pictures::text(size.width, size.height, scrolled_by);
}

// Takes the pointer by value, so the host lives in this coroutine as long as run() goes on, even
// when the test lets go of it.
async::Awaitable<> carry(std::shared_ptr<HostVideo> video) {
  co_await video->run();
}

/// A session between two transports, up to where the video begins.
struct Session {
  TransportPair pair;
  std::shared_ptr<ControlLink> host_control;
  std::shared_ptr<ControlLink> viewer_control;
  std::shared_ptr<VideoTrack> track;
  std::shared_ptr<const wire::SessionConsent> consent;

  // The track joins the host's connection before connect() takes the viewer's offer, so that the
  // negotiation can cover it. After that come the hellos, the keys, the consent and at last the
  // control links, each built from the step before.
  static async::Awaitable<Session> open() {
    TransportPair pair = co_await TransportPair::make();
    const auto track = std::make_shared<VideoTrack>(pair.host.peer_connection, VideoConfig{size.width, size.height});
    co_await pair.connect(pair.viewer.local_offer);

    const SigningKey host = SigningKey::generate(), viewer = SigningKey::generate();
    const wire::HelloContext context{viewer.public_key(), host.public_key(), {1}};
    // Read crosswise: the remote certificate of the viewer's connection is the host's, and the
    // other way round. Each hello carries the print of its own side, while the keys are derived
    // with that of the other.
    const Digest host_print = remote_certificate_sha256(*pair.viewer.transport.peer_connection);
    const Digest viewer_print = remote_certificate_sha256(*pair.host.peer_connection);
    wire::LocalHello from_host = create_local_hello(context, wire::Role::host, host, host_print);
    wire::LocalHello from_viewer = create_local_hello(context, wire::Role::controller, viewer, viewer_print);
    // Copies, since deriving the keys consumes the local hello, and the other side still needs its
    // public part.
    const wire::Hello host_hello = from_host.hello, viewer_hello = from_viewer.hello;
    auto host_keys = derive_record_channel_keys(std::move(from_host), viewer_hello, viewer_print);
    auto viewer_keys = derive_record_channel_keys(std::move(from_viewer), host_hello, host_print);
    const BootInstant now = BootClock::now();
    wire::SessionConsent consent(now, context, wire::Role::host, false);
    // Has to come before host_keys.control is moved into the link below. The consent takes both
    // steps: the host's yes and the proof of who the viewer is.
    EXPECT_TRUE(consent.decide(true, now) && consent.authenticate(host_keys.control.peer(), now));

    co_await until_open(pair.viewer.control_channel);
    // The viewer opened the channel, so the host's end of it arrives here as an incoming one.
    auto channel = co_await pair.host.incoming_channels.receive();
    EXPECT_TRUE(is_control_channel(channel->settings()));
    const auto viewer_control =
        std::make_shared<ControlLink>(pair.viewer.control_channel, std::move(viewer_keys.control));
    const auto host_control = std::make_shared<ControlLink>(std::move(*channel), std::move(host_keys.control));
    co_return Session{std::move(pair), host_control, viewer_control, track,
                      std::make_shared<const wire::SessionConsent>(std::move(consent))};
  }
};

// Goes through the life of a session in order: first picture, control channel, scrolling, a still
// screen, another display and colleagues at the mirror. Every part builds on the state that the
// one before has left.
async::Awaitable<> show_a_screen() {
  const auto screen = std::make_shared<media::FrameSlot>();
  const auto host = std::make_shared<HostVideo>(screen, size, false);
  const auto running = async::spawn(co_await boost::asio::this_coro::executor, carry(host));
  // Published before there is a session, so the host can encode its first picture while the
  // connection is still being made.
  screen->publish_captured_frame(page(0));
  Session session = co_await Session::open();
  ViewerVideo viewer((co_await session.pair.viewer.transport.remote_tracks.receive()).value());

  host->set_track(session.track, session.consent);
  const ReceivedPicture first = co_await viewer.next_picture();
  EXPECT_GT(test_pictures::psnr(first.frame, page(0)), 15) << "coarse, but before there is a control channel";

  host->set_control(session.host_control);
  viewer.set_control(session.viewer_control, WantedReports::version2);
  std::uint64_t last_time = first.unit.ticks;
  // Waits for each picture before the next page is published. The host sends the newest page and
  // may pass over older ones, so publishing all at once would leave some steps without a picture.
  for (std::size_t step = 1; step < 10; ++step) {
    screen->publish_captured_frame(page(8 * step));
    const ReceivedPicture picture = co_await viewer.next_picture();
    EXPECT_GT(test_pictures::psnr(picture.frame, page(8 * step)), 25) << step;
    EXPECT_GT(picture.unit.ticks, last_time);
    last_time = picture.unit.ticks;
  }

  // Nothing new is published here, so the host has to encode the last frame once more.
  host->on_keyframe_request();
  const ReceivedPicture again = co_await viewer.next_picture();
  EXPECT_TRUE(annexb_has_idr(again.unit.annexb)) << "though the screen stands still";
  EXPECT_EQ(as_text(co_await session.viewer_control->receive()), "zelto-video-idle-v1");
  EXPECT_TRUE(wire::parse_video_report_record(co_await session.host_control->receive()));

  const auto other_display = std::make_shared<media::FrameSlot>();
  host->set_screen(other_display);
  // The host has moved to the other slot by now. If it still looked at this one, the error would
  // end run() and no picture would follow.
  screen->publish_capture_error({media::CaptureError::Kind::stopped});
  // Both fit into the agreed 640 by 360, so the pictures must have exactly the size of the screen.
  // The second is narrower but higher than the first, which needs a change in both directions.
  constexpr VideoSize sizes[] = {{400, 300}, {300, 360}};
  for (const VideoSize turned : sizes) {
    const media::SharedFrame shown = test_pictures::text(turned.width, turned.height, 0);
    other_display->publish_captured_frame(*shown);
    // Pictures of the former size may still be on their way; the loop below passes over them until
    // the new size arrives.
    ReceivedPicture picture = co_await viewer.next_picture();
    while (VideoSize(picture.frame.width, picture.frame.height) != turned) picture = co_await viewer.next_picture();
    EXPECT_GT(test_pictures::psnr(picture.frame, *shown), 25);
  }

  media::SessionMirrors mirrors;
  const auto mirror = mirrors.new_session_mirror();
  host->set_mirror(mirror);
  // The first colleague has left when the second one joins, as the subscription ends with the
  // loop's body. Both must be given a key frame to start from, since no earlier picture is there
  // for them to build on.
  for (int joining = 0; joining < 2; ++joining) {
    auto colleague = mirrors.subscribe_session_mirror();
    const auto news = co_await async::take(*colleague);
    // The news may be something other than a picture; then the pointer is null, and the check
    // fails before it is followed.
    const auto* const picture = std::get_if<media::SharedMirrorFrame>(&news);
    EXPECT_TRUE(picture != nullptr && (*picture)->is_keyframe) << "though the screen stands still";
  }

  // The host looks at this slot now, so this is the error that ends run(), before the transports
  // are closed.
  other_display->publish_capture_error({media::CaptureError::Kind::stopped});
  co_await session.pair.close();
}

TEST(LiveVideo, shows_what_is_on_the_screen) {
  run(show_a_screen());
}

/// Those of a computer that is busy with other things.
struct SlowCodecs : platform::HardwareCodecs {
  // Holds for one opening only, and must be set again before the next.
  Duration delay{};

  platform::Result<std::unique_ptr<platform::EncoderDevice>> open_encoder(const platform::EncoderSettings&) override {
    // Blocks the calling thread instead of suspending a coroutine. The session's thread can go on
    // sending only if the encoder is opened on another one. As no device is found afterwards, the
    // picture has to come from an encoder in software.
    std::this_thread::sleep_for(std::exchange(delay, 0s));
    return tl::unexpected(platform::Failure::not_found());
  }
  platform::Result<std::unique_ptr<platform::DecoderDevice>> open_decoder() override {
    return tl::unexpected(platform::Failure::not_found());
  }
};

// Shows that the viewer keeps hearing from the host, first without any frame and then while an
// encoder takes 7 seconds to open.
async::Awaitable<> encode_for_seconds() {
  // HostVideo keeps just a reference to the codecs, so they must outlast whatever still uses them
  // after this coroutine.
  static SlowCodecs codecs;  // nobody waits for the end of an encoder
  codecs.delay = 7s;
  const auto screen = std::make_shared<media::FrameSlot>();
  const auto host = std::make_shared<HostVideo>(screen, size, false, false, codecs);
  Session session = co_await Session::open();
  ViewerVideo viewer((co_await session.pair.viewer.transport.remote_tracks.receive()).value());
  host->set_track(session.track, session.consent);
  host->set_control(session.host_control);
  const auto running = async::spawn(co_await boost::asio::this_coro::executor, carry(host));
  // Counts messages, not seconds: eight must come, with at most 2 seconds of waiting for each. The
  // first two are due before there is a frame at all.
  for (int seconds = 0; seconds < 8; ++seconds) {
    if (seconds == 2) screen->publish_captured_frame(page(0));
    EXPECT_TRUE(co_await async::within(2s, session.viewer_control->receive())) << "the viewer would give up";
  }
  EXPECT_TRUE(co_await async::within(5s, viewer.next_picture()));
  co_await session.pair.close();
}

TEST(LiveVideo, waits_for_a_busy_computer) {
  run(encode_for_seconds());
}

/// The key frames that reach a viewer in this time.
async::Awaitable<int> key_frames_within(ViewerVideo& viewer, Duration time) {
  int count = 0;
  for (const Instant end = SteadyClock::now() + time; SteadyClock::now() < end;) {
    // Waits no longer than what is left of the time, so a steady flow of units cannot stretch it.
    // The units are counted without being decoded.
    const auto unit = co_await async::within(end - SteadyClock::now(), viewer.next_unit());
    if (unit && annexb_has_idr(unit->annexb)) ++count;
  }
  co_return count;
}

// Counts key frames on a still screen, so that those after the first wait can be put down to what
// was done with the mirror.
async::Awaitable<> change_mirrors() {
  const auto screen = std::make_shared<media::FrameSlot>();
  const auto host = std::make_shared<HostVideo>(screen, size, false);
  const auto running = async::spawn(co_await boost::asio::this_coro::executor, carry(host));
  screen->publish_captured_frame(page(0));
  Session session = co_await Session::open();
  ViewerVideo viewer((co_await session.pair.viewer.transport.remote_tracks.receive()).value());
  host->set_track(session.track, session.consent);
  host->set_control(session.host_control);
  viewer.set_control(session.viewer_control, WantedReports::version2);
  // Also takes the key frame of the beginning out of the way, which would otherwise spoil the
  // counts below.
  co_await key_frames_within(viewer, 1500ms);  // until the picture is sharp

  media::SessionMirrors mirrors;
  const auto mirror = mirrors.new_session_mirror();
  host->set_mirror(mirror);
  EXPECT_EQ(co_await key_frames_within(viewer, 300ms), 0) << "nobody watches";
  // Joining is enough to bring the key frame; set_mirror() is not called again for it.
  const auto colleague = mirrors.subscribe_session_mirror();
  EXPECT_EQ(co_await key_frames_within(viewer, 300ms), 1);
  host->set_mirror(mirror);
  EXPECT_EQ(co_await key_frames_within(viewer, 300ms), 0) << "it is the same one";
  // A new mirror without watchers costs nothing. The colleague stays subscribed to the old one, so
  // going back to that below does need a key frame.
  host->set_mirror(std::make_shared<media::SessionMirror>());
  EXPECT_EQ(co_await key_frames_within(viewer, 300ms), 0);
  host->set_mirror(mirror);
  EXPECT_EQ(co_await key_frames_within(viewer, 300ms), 1) << "another connection published there meanwhile";

  screen->publish_capture_error({media::CaptureError::Kind::stopped});
  co_await session.pair.close();
}

TEST(LiveVideo, spends_key_frames_only_on_colleagues_who_watch) {
  run(change_mirrors());
}

/// A host's video track that a test writes by hand.
struct HandmadeTrack {
  // Giving this up closes the queue, which the viewer sees as the end of the track.
  async::QueueSender<rtc::RtpPacket> packets;
  media::SoftwareEncoder encoder = *media::open_software_encoder({size.width, size.height, 60, 4'000'000});
  rtc::H264Payloader payloader;
  // Leaves 536 numbers up to 65'535, after which the count goes on at 0, so a longer run of
  // packets crosses the wrap.
  std::uint16_t next_number = 65'000;
  std::size_t pictures = 0;

  /// Loses a packet if it is told to.
  void send_picture(bool is_keyframe, bool is_damaged = false) {
    // Picture n shows the text scrolled by 100 * n and has the time n * 20'000. A test can thus
    // tell by the contents which one came out: the fourth is scrolled by 400.
    const auto frame = test_pictures::text(size.width, size.height, 100 * ++pictures);
    const auto unit = *encoder.encode_software_frame(
        frame, pictures * 20'000, is_keyframe ? media::PictureKind::keyframe : media::PictureKind::usual);
    std::vector<rtc::RtpPacket> cut = payloader.packetize(unit->annexb, 102, 20ms);
    // Numbered before one is taken out, so that the loss leaves a gap. Numbered afterwards, the
    // packets would look complete. Taking out the second needs a picture of at least two packets.
    for (rtc::RtpPacket& packet : cut) packet.sequence = next_number++;
    if (is_damaged) cut.erase(cut.begin() + 1);
    for (rtc::RtpPacket& packet : cut) packets.try_send(std::move(packet));
  }
};

// Passes over reports and other records, answers the first request for a key frame, and is then
// done.
async::Awaitable<> answer_keyframe_request(std::shared_ptr<ControlLink> control, std::shared_ptr<HandmadeTrack> track) {
  while (as_text(co_await control->receive()) != "zelto-video-keyframe-v1") continue;
  track->send_picture(true);
}

// Picture 1 is a key frame, 2 lacks a packet, 3 is whole but builds on 2, and 4 is the key frame
// sent in answer to the request. The viewer must hand out 1 and then 4.
async::Awaitable<> lose_a_packet() {
  Session session = co_await Session::open();
  auto [sender, receiver] = async::make_queue<rtc::RtpPacket>(1000);
  const auto track = std::make_shared<HandmadeTrack>(std::move(sender));
  ViewerVideo viewer(rtc::RemoteTrack{.packets = std::move(receiver)});
  viewer.set_control(session.viewer_control, WantedReports::version2);
  track->send_picture(true);
  co_await viewer.next_picture();

  // Listens before the damage is done, and sends from the same track, so its picture carries on
  // the numbers and the count.
  auto answer =
      async::spawn(co_await boost::asio::this_coro::executor, answer_keyframe_request(session.host_control, track));
  track->send_picture(false, true);
  track->send_picture(false);
  const ReceivedPicture next = co_await viewer.next_picture();
  EXPECT_GT(test_pictures::psnr(next.frame, *test_pictures::text(size.width, size.height, 400)), 25);
  co_await answer.join();

  // Replaces the sender by an empty one. The other coroutine has been joined, so nobody sends
  // through it any more.
  track->packets = {};
  try {
    co_await viewer.next_picture();
    ADD_FAILURE() << "the track has ended";
  } catch (const EngineError& error) {
    EXPECT_STREQ(error.what(), "Remote video transport closed");
  }
  co_await session.pair.close();
}

TEST(LiveVideo, goes_on_with_a_key_frame_after_a_loss) {
  run(lose_a_packet());
}

// Has no end of its own, so the count is shared and does not depend on the test's variables
// staying alive.
async::Awaitable<> count_keyframe_requests(std::shared_ptr<ControlLink> control, std::shared_ptr<int> count) {
  while (true) {
    if (as_text(co_await control->receive()) == "zelto-video-keyframe-v1") ++*count;
  }
}

async::Awaitable<> ask_for_key_frames() {
  Session session = co_await Session::open();
  auto [sender, receiver] = async::make_queue<rtc::RtpPacket>(1000);
  HandmadeTrack track(std::move(sender));
  ViewerVideo viewer(rtc::RemoteTrack{.packets = std::move(receiver)});
  viewer.set_control(session.viewer_control, WantedReports::none);
  const auto requests = std::make_shared<int>(0);
  const auto counting =
      async::spawn(co_await boost::asio::this_coro::executor, count_keyframe_requests(session.host_control, requests));
  // Takes units while it waits, for at most 10 seconds, and drops them. It returns the true
  // number, so one request too many fails as well. The coroutine uses the captures of the lambda,
  // which therefore has to stay a named variable until the waiting is over.
  const auto requests_until = [&](int expected) -> async::Awaitable<int> {
    const Instant end = SteadyClock::now() + 10s;
    while (*requests < expected && SteadyClock::now() < end) co_await async::within(20ms, viewer.next_unit());
    co_return *requests;
  };
  track.send_picture(true);
  co_await viewer.next_unit();

  viewer.request_key_frame();
  EXPECT_EQ(co_await requests_until(1), 1);
  track.send_picture(true);
  co_await viewer.next_unit();
  // Leaves time for a repeated request to show up. Taking the key frame from next_unit() must
  // count as the answer, as this test has not decoded anything so far.
  co_await async::within(1100ms, viewer.next_unit());
  EXPECT_EQ(*requests, 1) << "it was answered, though nobody decodes here";

  track.send_picture(true);
  // Taken before the request and decoded after it. If decoding it passed for the answer, the
  // second request could be dropped and the count would stay at 1.
  VideoUnit unit = co_await viewer.next_unit();
  viewer.request_key_frame();
  EXPECT_TRUE(co_await viewer.decode(std::move(unit)));
  EXPECT_EQ(co_await requests_until(2), 2) << "a picture from before the request is no answer";
  co_await session.pair.close();
}

TEST(LiveVideo, asks_for_a_key_frame_until_one_comes) {
  run(ask_for_key_frames());
}

async::Awaitable<> count_reports(std::shared_ptr<ControlLink> control, std::shared_ptr<int> count) {
  while (true) {
    if (wire::parse_video_report_record(co_await control->receive())) ++*count;
  }
}

// Keeps somebody waiting at the viewer while packets come in; the shared pointer keeps the viewer
// alive meanwhile.
async::Awaitable<> watch(std::shared_ptr<ViewerVideo> viewer) {
  co_await viewer->next_picture();
}

async::Awaitable<> wait_for_a_large_picture() {
  Session session = co_await Session::open();
  auto [sender, receiver] = async::make_queue<rtc::RtpPacket>(1000);
  const auto viewer = std::make_shared<ViewerVideo>(rtc::RemoteTrack{.packets = std::move(receiver)});
  viewer->set_control(session.viewer_control, WantedReports::version2);
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  const auto reports = std::make_shared<int>(0);
  const auto counting = async::spawn(executor, count_reports(session.host_control, reports));
  const auto watching = async::spawn(executor, watch(viewer));
  rtc::RtpPacket packet;
  packet.payload = {0x7c, 0x85, 1, 2, 3};  // the beginning of a key frame
  // Sends 50 parts, 20ms apart, which takes about a second. None is marked as the last one, so the
  // picture stays unfinished throughout. Five reports in that time mean one every 200ms or so.
  for (int i = 0; i < 50; ++i, ++packet.sequence) {
    sender.try_send(rtc::RtpPacket(packet));
    packet.payload[1] = 0x05;  // and so on
    co_await async::sleep_for(20ms);
  }
  EXPECT_GE(*reports, 5) << "the host must know how fast it gets through";
  co_await session.pair.close();
}

TEST(LiveVideo, tells_what_arrives_before_there_is_a_picture) {
  run(wait_for_a_large_picture());
}

// Cuts waits short after 200us, again and again, and checks that no packet, unit or decoded
// picture is lost by it.
async::Awaitable<> give_up_waiting() {
  auto [sender, receiver] = async::make_queue<rtc::RtpPacket>(10'000);
  HandmadeTrack track(std::move(sender));
  ViewerVideo viewer(rtc::RemoteTrack{.packets = std::move(receiver)});
  constexpr std::size_t count = 30;
  // Sends 60 pictures in advance, with key frames at 0 and 59 only. The queue has to hold all
  // their packets, since try_send() does not wait for room.
  for (std::size_t i = 0; i < 2 * count; ++i) track.send_picture(i == 0 || i == 2 * count - 1);
  // Decodes the same units without interruption, as the measure. Pictures between key frames build
  // on each other, so one that the viewer left out would show as different pixels from there on.
  media::H264Decoder decoder = *media::open_h264_decoder({size.width, size.height});
  const auto expect_good = [&](const ReceivedPicture& picture) {
    const auto expected = decoder.decode_h264_access_unit(picture.unit.annexb, 0);
    EXPECT_TRUE(picture.frame.pixels == (*expected)->pixels) << picture.unit.ticks;
  };
  // Takes pictures 0 to 29. A wait that ran out gives nothing, and the next try must go on where
  // it stopped.
  for (std::size_t i = 0; i < count; ++i) {
    std::optional<ReceivedPicture> picture;
    while (!picture) picture = co_await async::within(200us, viewer.next_picture());
    expect_good(*picture);
  }
  // Starts to decode 30 to 58 and may give each up halfway. That leaves 59, a key frame, which the
  // second decoder can take although it has not seen those 29.
  for (std::size_t i = 1; i < count; ++i) {
    co_await async::within(200us, viewer.decode(co_await viewer.next_unit()));
  }
  expect_good((co_await viewer.decode(co_await viewer.next_unit())).value());
}

TEST(LiveVideo, loses_nothing_when_somebody_waits_no_longer) {
  run(give_up_waiting());
}

}  // namespace
}  // namespace zelto::peer
