#include "host/input/remote_input.hpp"

#include <algorithm>
#include <atomic>

#include "async/blocking.hpp"
#include "async/race.hpp"
#include "base/overloaded.hpp"
#include "host/input/input_injector.hpp"
#include "host/shown_display.hpp"
#include "session/connection/connection_turns.hpp"
#include "session/connection/viewer_choices.hpp"
#include "wire/control_words.hpp"

namespace zelto::host {
namespace {

using namespace std::chrono_literals;
using session::LiveConnection;

/// No viewer sends more before the first is answered.
constexpr std::size_t most_waiting_packets = 64;

/// The displays that the viewer can point at, by their index.
std::vector<std::string> reach_of(const LiveConnection& connection) {
  if (connection.displays.empty()) return {shown_display(connection.core, *connection.session)};
  // Whoever points at the chosen one means what is seen in its place.
  const auto chosen = connection.session->part<session::ViewerChoices>()->display.get();
  std::vector<std::string> reach = connection.displays;
  std::ranges::replace(reach, chosen.id, chosen.shown);
  return reach;
}

/// The hands of a viewer. With the last connection that shares them they let go of everything, also in the middle of a
/// text.
class Hands {
public:
  static async::Awaitable<std::shared_ptr<Hands>> open(const LiveConnection& connection) {
    const auto stopping = std::make_shared<std::atomic<bool>>(false);
    auto injector = co_await async::blocking(
        [=, seat = connection.core.seat, session = connection.session, reach = reach_of(connection)] {
          return build_os_input_injector(seat, reach, {stopping, [session] { return session->may_continue(); }});
        });
    const auto hands = std::make_shared<Hands>(stopping, std::move(injector), connection.core.unfinished);
    const auto id = co_await hands->injector_.open_input_session(*connection.consent);
    if (!id) throw EngineError(input_session_error_text(id.error()));
    hands->id_ = *id;
    co_return hands;
  }

  Hands(std::shared_ptr<std::atomic<bool>> stopping, std::unique_ptr<OsInputInjector> injector,
        const async::Unfinished& unfinished)
      : stopping_(std::move(stopping)), injector_(std::move(injector), unfinished) {}
  ~Hands() { *stopping_ = true; }
  Hands(const Hands&) = delete;
  Hands& operator=(const Hands&) = delete;

  async::Awaitable<InputSessionResult> inject(const LiveConnection& connection, wire::Input packet) {
    return injector_.inject_input_for_session(id_, *connection.consent, connection.peer, reach_of(connection),
                                              std::move(packet));
  }

  async::Awaitable<> release_repeated_keys() { return injector_.release_repeated_keys(id_); }

private:
  const std::shared_ptr<std::atomic<bool>> stopping_;
  HostInputInjector injector_;
  Uuid id_;
};

/// The hands that the connections of a session share: a key stays down while another connection takes over. The newest
/// one tells whether the viewer is heard. A part of the session.
struct SharedHands : session::ConnectionTurns {
  async::Locked<std::weak_ptr<Hands>> hands;
};

async::Awaitable<std::shared_ptr<Hands>> share_hands(const LiveConnection& connection) {
  const auto shared = connection.session->part<SharedHands>();
  const auto access = co_await shared->hands.lock();
  std::shared_ptr<Hands> hands = access->lock();
  if (!hands) hands = co_await Hands::open(connection);
  *access = hands;
  co_return hands;
}

/// Whether the computer took it. What the viewer must not even try ends the connection.
bool is_posted(const InputSessionResult& result, bool viewer_knows_results) {
  if (result) return true;
  const auto* const refusal = std::get_if<OsInputError>(&result.error());
  const bool is_harmless =
      refusal != nullptr && (refusal->kind == OsInputError::Kind::failed ||
                             (refusal->kind == OsInputError::Kind::unsupported && viewer_knows_results));
  if (!is_harmless) throw EngineError(input_session_error_text(result.error()));
  return !viewer_knows_results;
}

}  // namespace

async::Awaitable<> take_remote_input(LiveConnection connection) {
  if (!connection.grant.control) co_return;  // then any input ends the connection
  auto [sender, packets] = async::make_queue<SecretBytes>(most_waiting_packets);
  connection.records->on_others([sender = std::move(sender)](BytesView record) {
    const async::Sent sent = sender.try_send(SecretBytes(record.begin(), record.end()));
    require(sent != async::Sent::full, "The viewer sent input without waiting for answers");
  });
  const std::shared_ptr<Hands> hands = co_await share_hands(connection);
  const auto shared = connection.session->part<SharedHands>();
  const auto place = session::ConnectionTurns::enter(shared);
  auto turns = shared->turns();
  const bool reports = connection.peer_can("vrate");
  while (true) {
    // Who reports on the picture does so every second. When nothing comes, the viewer may have let go, and one press of
    // Delete would become a hundred.
    const Instant silent_from = connection.records->last_received() + 1500ms;
    const bool is_heard = SteadyClock::now() < silent_from;
    if (reports && !is_heard && shared->turn() == place->number()) co_await hands->release_repeated_keys();
    auto ready = co_await async::race(packets, async::when(reports && is_heard, async::at(silent_from)), turns);
    if (ready.index() != 0) continue;
    const auto& record = std::get<0>(ready);
    if (!record) break;
    auto packet = require(wire::decode_input_packet(*record), wire::input_packet_error_text);
    const bool posted =
        is_posted(co_await hands->inject(connection, std::move(packet)), connection.peer_knows_input_results);
    const async::Sent sent =
        co_await connection.control->send(as_bytes(posted ? wire::input_posted : wire::input_unsupported));
    require(sent != async::Sent::closed, "Input acknowledgment failed");
    require(sent != async::Sent::full, "Input acknowledgment timed out");
  }
}

}  // namespace zelto::host
