/*
 * Connects drawing messages with the two ends of a connection. On the host, records are decoded
 * and drawn on the overlays, and a loop follows the viewer's choice of display and its pointer. On
 * the viewer, a queue takes the application's drawings to the control channel, and turns shared by
 * the session's connections decide whose queue the application gets. The marks themselves outlast
 * a connection and go when the session has ended.
 */
#include "features/drawings/drawings.hpp"

#include "features/drawings/screen_marks.hpp"
#include "host/shown_display.hpp"
#include "session/connection/connection_turns.hpp"
#include "session/connection/viewer_choices.hpp"

namespace zelto::features {
namespace {

using session::LiveConnection;
using session::ViewerChoices;

constexpr std::size_t most_waiting_messages = 64;

/// The marks of one viewer. They go with its session, which other viewers may outlast.
class ViewerMarks {
public:
  explicit ViewerMarks(const LiveConnection& connection)
      : core_(connection.core), session_(connection.session), marks_(core_.part<ScreenMarks>()) {
    // Every connection asks for this, and ScreenMarks registers it just once.
    marks_->clear_at_end_of(*connection.core.part<host::HostActions>());
  }
  // The end of a connection removes nothing yet. The marks get the session's flag and go once that
  // is raised, so a new connection of the same session finds them still there.
  ~ViewerMarks() { marks_->forget_at_end(session_->facts.peer_id, session_->ended()); }
  ViewerMarks(const ViewerMarks&) = delete;
  ViewerMarks& operator=(const ViewerMarks&) = delete;

  void draw(const wire::drawing::Message& message) const {
    // A colleague sees the technician's display.
    if (!session_->facts.is_colleague) marks_->select_display(display());
    marks_->draw(session_->facts.peer_id, message);
  }

  void follow_choices() const {
    // An empty pointer choice is passed on, too, and takes this viewer's pointer off the screen.
    if (!session_->facts.is_colleague) marks_->select_display(display());
    marks_->point(session_->facts.peer_id, display(), choices_->pointer.get());
  }

private:
  std::string display() const { return host::shown_display(core_, *session_); }

  const session::EngineCore core_;
  const std::shared_ptr<session::Session> session_;
  const std::shared_ptr<ScreenMarks> marks_;
  const std::shared_ptr<ViewerChoices> choices_ = session_->part<ViewerChoices>();
};

/// The connections that can carry drawings. A part of the session.
class DrawingWays : public session::ConnectionTurns {};

}  // namespace

async::Awaitable<> show_drawings(LiveConnection connection) {
  // Shared by the handler and the loop, so the marks are handed over to the session's end only
  // when both have let go.
  const auto marks = std::make_shared<const ViewerMarks>(connection);
  connection.records->on(wire::drawing_record_prefix, [marks](BytesView record) {
    const auto message = wire::decode_drawing_binary(record.subspan(wire::drawing_record_prefix.size()));
    if (message) marks->draw(*message);
  });
  const auto choices = connection.session->part<ViewerChoices>();
  auto displays = choices->display.changes();
  auto places = choices->pointer.changes();
  while (true) {
    // Applies the present choices before the first wait. It reads both anew each time, so it does
    // not matter which of them woke the loop.
    marks->follow_choices();
    co_await async::race(displays, places);
  }
}

async::Awaitable<> send_drawings(LiveConnection connection) {
  if (!connection.peer_can("draw")) co_return;
  // Each connection has its own queue. The sender kept here leaves the queue open even while the
  // session uses another one.
  auto [sender, messages] = async::make_queue<wire::drawing::Message>(most_waiting_messages);
  const auto ways = connection.session->part<DrawingWays>();
  // Keeps this connection's place in the order for as long as the coroutine runs.
  const auto place = session::ConnectionTurns::enter(ways);
  auto turns = ways->turns();
  while (true) {
    const auto ready = co_await async::race(turns, messages);
    if (const auto* const turn = std::get_if<0>(&ready)) {
      // Also once more, when a newer connection was given up.
      if (*turn == place->number()) {
        co_await connection.update([&](const session::SessionPlace& session) { session.link.drawing = sender; });
      }
      continue;
    }
    const auto record = wire::encode_drawing_record(std::get<1>(ready).value());
    // A message that cannot be encoded is left out and does not end the connection.
    if (!record) continue;
    const async::Sent sent = co_await connection.control->send(*record);
    // Failing to send ends this coroutine with an error, whereas undecodable records on the host
    // are just ignored.
    require(sent != async::Sent::closed, "Drawing transport closed");
    require(sent != async::Sent::full, "Drawing transmission timed out");
  }
}

}  // namespace zelto::features
