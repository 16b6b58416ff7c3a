#include "features/pointer/pointer_shape.hpp"

#include <chrono>

#include "async/blocking.hpp"
#include "async/notifier.hpp"
#include "media/cursor_kind.hpp"
#include "media/input_desktop.hpp"
#include "wire/control_words.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using session::LiveConnection;

/// The server tells of each change. A look now and then finds out where another desktop has come to the front.
async::Awaitable<> tell_viewer(LiveConnection connection) {
  constexpr Duration between_records = 50ms, between_looks = 1s;
  if (!connection.peer_can("cursor")) co_return;
  const auto seat = connection.core.seat;
  const auto changed = std::make_shared<async::Notifier>();
  auto watch = co_await async::blocking([=] {
    media::follow_input_desktop(seat->desktops());
    return seat->displays().watch_pointer([changed] { changed->notify(); });
  });
  const std::shared_ptr<void> watched(
      nullptr, [watch = std::move(watch)](void*) mutable { async::run_blocking([watch = std::move(watch)] {}); });
  std::optional<media::CursorKind> told;
  while (true) {
    const media::CursorKind shape = co_await async::blocking([seat] {
      media::follow_input_desktop(seat->desktops());
      return media::current_cursor_kind(seat->displays());
    });
    if (shape != told) {
      told = shape;
      const std::string record = std::string(wire::cursor_prefix) + std::string(media::cursor_kind_name(shape));
      const async::Sent sent = co_await connection.control->send(as_bytes(record));
      require(sent != async::Sent::closed, "Cursor shape update failed: the connection is closed");
      require(sent != async::Sent::full, "Cursor shape update timed out: the connection is stuck");
    }
    co_await async::sleep_for(between_records);
    co_await async::race(*changed, async::after(between_looks));
  }
}

async::Awaitable<> show_application(LiveConnection connection) {
  async::Cell<std::string> shape;
  connection.records->on(wire::cursor_prefix, [shape](BytesView record) mutable {
    const auto kind = media::parse_cursor_kind(as_text(record).substr(wire::cursor_prefix.size()));
    if (kind) shape.set(std::string(media::cursor_kind_name(*kind)));
  });
  auto changes = shape.changes();
  while (true) {
    const std::string latest = co_await async::take(changes);
    co_await connection.update([&](const session::SessionPlace& session) { session.view.cursor_shape = latest; });
  }
}

}  // namespace

async::Awaitable<> share_pointer_shape(LiveConnection connection) {
  return connection.session->facts.is_host ? tell_viewer(std::move(connection))
                                           : show_application(std::move(connection));
}

}  // namespace zelto::features
