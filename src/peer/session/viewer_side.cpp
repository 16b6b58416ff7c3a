#include "peer/session/viewer_side.hpp"

#include <algorithm>

#include "base/error.hpp"
#include "peer/control/control_link.hpp"
#include "peer/session/description_lines.hpp"
#include "peer/session/features.hpp"
#include "peer/session/listening.hpp"
#include "peer/session/own_offer.hpp"
#include "peer/session/permissions.hpp"
#include "peer/session/viewer_screen.hpp"
#include "peer/session/viewer_watch.hpp"
#include "peer/transport/switches.hpp"

namespace zelto::peer {
namespace {

using session::LiveConnection;

/// Shows the application what the host offers.
async::Awaitable<> publish_offer(const LiveConnection& connection, const AnswerLines& host) {
  co_await connection.update([&](const session::SessionPlace& session) {
    session.view.peer_features = host.capabilities;
    session.view.displays = connection.display_count;
    session.view.display = host.display;
    session.view.display_all = host.has_all_displays;
    session.view.host_actions = connection.host_actions;
    session.view.host_macs = host.macs;
    session.view.signin_id = host.signin_id;
  });
}

WantedReports wanted_reports(const LiveConnection& connection) {
  if (!connection.peer_can("vrate")) return WantedReports::none;
  const bool knows_version2 = connection.peer_can("vrate2") && !is_switched_on("ZELTO_NO_VRATE2");
  return knows_version2 ? WantedReports::version2 : WantedReports::version1;
}

}  // namespace

async::Awaitable<> run_viewer_side(std::shared_ptr<PeerLink> link, std::optional<ViewerOffer> offer) {
  if (!offer) offer = co_await make_viewer_offer(link->transport);
  const OfferLines wishes{.capabilities = own_capabilities(), .early_picture = wants_early_picture(*link)};
  co_await link->introduce(offer->description, wire::signal::Offer{with_lines(offer->description, wishes)});
  const PeerIntroduction host = co_await link->signals->introduction();
  const AnswerLines answer = read_answer_lines(host.description);
  const auto description = require(rtc::read_description(host.description), "Invalid remote answer");
  require(link->connection().set_remote_description(description).has_value(), "Remote answer was rejected");
  link->stage = PeerLink::Stage::opening;

  wire::SessionRecordKeys keys = co_await link->prove(host.hello);
  const auto screen = std::make_shared<ViewerScreen>(link->start);
  link->tasks.start(screen, &ViewerScreen::show, std::move(link->transport.remote_tracks));
  link->tasks.start(screen, &ViewerScreen::serve_requests);
  co_await until_open(offer->control_channel);
  link->stage = PeerLink::Stage::open;

  LiveConnection connection = make_live_connection(*link, std::move(offer->control_channel), std::move(keys));
  connection.grant = co_await receive_permissions(*connection.control);
  connection.peer_capabilities = answer.capabilities;
  connection.host_actions = answer.host_actions;
  if (!connection.grant.control)
    std::erase_if(connection.host_actions, [](const auto& name) { return name != "quality"; });
  connection.display_count = connection.grant.control ? answer.displays : 0;
  connection.first_display = answer.display;
  connection.video = screen->video();
  screen->set_control(connection.control, wanted_reports(connection));
  co_await apply_permissions(connection);
  co_await publish_offer(connection, answer);

  start_features(connection, link->tasks);
  link->tasks.start(publish_flow(link, screen, connection));
  link->tasks.start(watch_over_host(link, screen, connection));
  co_await listen(connection);
}

}  // namespace zelto::peer
