#include "peer/session/host_side.hpp"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "async/blocking.hpp"
#include "base/error.hpp"
#include "host/signin_screen.hpp"
#include "media/display_selection.hpp"
#include "media/input_desktop.hpp"
#include "peer/control/control_link.hpp"
#include "peer/session/description_lines.hpp"
#include "peer/session/features.hpp"
#include "peer/session/listening.hpp"
#include "peer/session/mirrored_screen.hpp"
#include "peer/session/own_offer.hpp"
#include "peer/session/own_screen.hpp"
#include "peer/session/permissions.hpp"
#include "peer/session/show_active.hpp"
#include "platform/mac_address.hpp"
#include "wire/control_words.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using session::LiveConnection;

bool can(const OfferLines& viewer, std::string_view word) {
  return std::ranges::find(viewer.capabilities, word) != viewer.capabilities.end();
}

/// The largest pictures that the viewer takes.
VideoSize largest_picture(const OfferLines& viewer) {
  if (can(viewer, "uhd")) return {3840, 2160};
  return can(viewer, "hd") ? VideoSize{1920, 1080} : VideoSize{1280, 720};
}

/// What the answer tells of this computer, and the displays that it names by their number.
struct HostOffer {
  AnswerLines lines;
  std::vector<std::string> displays;
};

async::Awaitable<HostOffer> describe_host(const PeerLink& link, std::string display, const OfferLines& viewer) {
  constexpr std::size_t most_displays = 16;
  const bool control = link.facts().grants.control;
  const bool knows_all = can(viewer, "allmon");
  HostOffer offer;
  // A colleague sees what the technician has chosen.
  if (control && viewer.wants_displays && !link.facts().is_colleague) {
    // The viewer may have chosen all displays meanwhile, and can still choose one of them.
    offer.displays =
        co_await async::blocking([seat = link.start.core.seat, accepted = link.facts().grants.source, knows_all] {
          return media::display_choice_ids(*seat, accepted, knows_all);
        });
  }
  if (offer.displays.size() > most_displays) offer.displays.resize(most_displays);

  AnswerLines& lines = offer.lines;
  lines.displays = static_cast<std::uint16_t>(offer.displays.size());
  const auto shared = std::ranges::find(offer.displays, display);
  if (shared != offer.displays.end()) lines.display = static_cast<std::uint16_t>(shared - offer.displays.begin());
  lines.has_all_displays = !offer.displays.empty() && offer.displays.back() == media::all_displays_id;
  if (viewer.wants_actions) {
    lines.host_actions = co_await async::blocking([control] { return own_host_actions(control); });
  }
  lines.signin_id = co_await async::blocking([]() -> std::optional<std::uint32_t> {
    // The host on the sign-in screen is the one who is meant.
    const auto status = media::sign_in_host_mode() ? std::nullopt : host::read_signin_host_status();
    return status ? std::optional(status->connection_id) : std::nullopt;
  });
  lines.macs = co_await async::blocking([] { return std::vector(platform::local_mac_addresses()); });
  if (!viewer.capabilities.empty()) lines.capabilities = own_capabilities();
  lines.early_picture = viewer.early_picture && wants_early_picture(link);
  co_return offer;
}

/// Takes the viewer's offer and sends the answer, and in front of it the words that prove who gives it.
async::Awaitable<> answer(PeerLink& link, const std::string& offer, const AnswerLines& lines) {
  rtc::PeerConnection& connection = link.connection();
  const auto description = require(rtc::read_description(offer), "Invalid remote offer");
  require(connection.set_remote_description(description).has_value(), "Remote offer was rejected");
  const auto made = connection.create_answer();
  require(made.has_value(), "Cannot create the connection answer");
  const std::string own = co_await wait_for_local_candidates(link.transport, *made);
  co_await link.introduce(own, wire::signal::Answer{with_lines(own, lines)});
}

async::Awaitable<rtc::DataChannel> accept_control_channel(PeerTransport& transport) {
  rtc::DataChannel channel =
      require(co_await transport.incoming_channels.receive(), "Control transport is unavailable");
  require(is_control_channel(channel.settings()),
          "The peer did not provide the expected ordered reliable control channel");
  co_return channel;
}

std::shared_ptr<HostFeed> make_feed(const PeerLink& link) {
  const session::EngineCore& core = link.start.core;
  if (link.facts().is_colleague) {
    return std::make_shared<MirroredScreen>(core.mirrors, link.facts().grants.source);
  }
  return std::make_shared<OwnScreen>(core.seat, core.mirrors, *link.start.session, link.start.session_id.text(),
                                     link.transport.relay_only);
}

void listen_for_video(session::ControlRecords& records, const std::shared_ptr<HostFeed>& video) {
  static constexpr Duration between_requests = 500ms;
  records.on(wire::keyframe_request, [video, last = Instant()](BytesView) mutable {
    const Instant now = SteadyClock::now();
    if (now - last < between_requests) return;
    last = now;
    video->on_keyframe_request();
  });
  records.on("zelto-video-report-v", [video, &records](BytesView record) {
    const auto report = wire::parse_video_report_record(record);
    report ? video->on_report(*report) : records.hand_over_as_other(record);
  });
}

/// While the line was silent, all pictures were lost. The viewer may not know, or needs seconds to say so.
async::Awaitable<> show_again_after_silence(std::shared_ptr<rtc::PeerConnection> connection,
                                            async::Cell<bool> is_silent, std::shared_ptr<HostFeed> video) {
  auto states = connection->state().changes();
  while (true) {
    const rtc::PeerConnectionState state = co_await async::take(states);
    if (is_silent.get() && state == rtc::PeerConnectionState::connected) video->on_keyframe_request();
    is_silent.set(state == rtc::PeerConnectionState::disconnected);
  }
}

}  // namespace

async::Awaitable<> run_host_side(std::shared_ptr<PeerLink> link) {
  const std::shared_ptr<HostFeed> feed = make_feed(*link);
  // There are pictures before the viewer's offer is here, unless somebody who looks for a fault wants them later.
  const bool begins_early = std::getenv("ZELTO_NO_EARLYPIC") == nullptr;
  if (begins_early) co_await feed->prepare();
  const PeerIntroduction viewer = co_await link->signals->introduction();
  const OfferLines wishes = read_offer_lines(viewer.description);
  const VideoSize most = largest_picture(wishes);
  const auto start = [&] { feed->start(link->tasks, most, can(wishes, "h264hi")); };
  if (begins_early) start();
  const auto track = std::make_shared<VideoTrack>(
      link->transport.peer_connection,
      VideoConfig{static_cast<std::uint32_t>(most.width), static_cast<std::uint32_t>(most.height)});

  HostOffer offer = co_await describe_host(*link, feed->display(), wishes);
  co_await answer(*link, viewer.description, offer.lines);
  link->stage = PeerLink::Stage::opening;

  wire::SessionRecordKeys keys = co_await link->prove(viewer.hello);
  if (!begins_early) {
    co_await feed->prepare();
    start();
  }
  if (offer.lines.early_picture) feed->set_track(track, link->consent);
  rtc::DataChannel channel = co_await accept_control_channel(link->transport);
  link->stage = PeerLink::Stage::open;

  LiveConnection connection = make_live_connection(*link, std::move(channel), std::move(keys));
  connection.grant = permissions_of(link->facts());
  connection.peer_capabilities = wishes.capabilities;
  connection.host_actions = offer.lines.host_actions;
  connection.displays = std::move(offer.displays);
  connection.first_display = offer.lines.display;
  connection.peer_knows_input_results = wishes.knows_input_results;
  co_await send_permissions(*connection.control, connection.grant, wishes.knows_recording);
  if (!offer.lines.early_picture) feed->set_track(track, link->consent);
  feed->set_control(connection.control);
  co_await apply_permissions(connection);

  link->start.flags.shown.raise();
  if (!link->facts().is_colleague) {
    co_await show_active(connection, connection.grant.control
                                         ? "Sharing selected source · H264 · encrypted keyboard and mouse enabled"
                                         : "Sharing selected source · H264 · authenticated DTLS-SRTP · view only");
  }

  listen_for_video(*connection.records, feed);
  link->tasks.start(show_again_after_silence(link->transport.peer_connection, link->start.flags.silent, feed));
  start_features(connection, link->tasks);
  co_await listen(connection);
}

}  // namespace zelto::peer
