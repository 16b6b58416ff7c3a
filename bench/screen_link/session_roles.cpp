/*
 * Runs the two sides of a whole session, each in its own process with its own engine. agree swaps
 * raw keys over the introduction socket, and connect then uses the same socket for signals, so no
 * signal may be sent before both keys are across. take_signals feeds the engine from the socket,
 * while serve sends out what the engine wants to tell and throws when the peer has ended. Both
 * roles learn of the end through the task that connect returns.
 */
#include <fmt/format.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>

#include "async/blocking.hpp"
#include "async/task.hpp"
#include "base/error.hpp"
#include "peer/session/played_engine_test.hpp"
#include "screen_link/introduction.hpp"
#include "screen_link/picture_record.hpp"
#include "screen_link/relay.hpp"
#include "screen_link/roles.hpp"
#include "screen_link/time_mark.hpp"
#include "screen_link/witness.hpp"
#include "session/requests/next_video.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;
namespace command = session::command;

constexpr ProcessSocket other_process(introduction_socket);

async::Awaitable<> take_signals(async::QueueSender<wire::Signal> engine) {
  while (true) engine.try_send(json::read<wire::Signal>(co_await other_process.receive()));
}

/// Serves the engine as its registration would. Throws why the connection ended.
async::Awaitable<> serve(async::QueueReceiver<session::RegistrationCommand> engine) {
  // Signals leave as JSON, and other commands are passed over. If the queue closes without a
  // PeerEnded, this returns without an error.
  while (auto next = co_await engine.receive()) {
    if (const auto* const signal = std::get_if<command::PeerSignal>(&*next)) {
      other_process.send(json::write(signal->payload).bytes());
    } else if (const auto* const end = std::get_if<command::PeerEnded>(&*next)) {
      const std::string& sentence = end->ending.sentence;
      throw EngineError(sentence.empty() ? "The session was ended" : sentence);
    }
  }
}

/// An engine that has agreed to a session with the other process.
async::Awaitable<peer::PlayedEngine> agree(bool is_host, const std::string& display) {
  // The process number keeps the folders of the two processes apart.
  const auto folder = std::filesystem::temp_directory_path() / fmt::format("zelto-screen-link-{}", getpid());
  auto engine = peer::PlayedEngine::at(folder, display);
  std::filesystem::remove(folder);
  // Each side sends before it waits, so neither holds the other up. The answer must have at least
  // the 32 bytes of a key.
  other_process.send(engine.key());
  const PublicKey peer_key =
      require(ByteReader(co_await other_process.receive()).array<32>(), "The other process sent no key");
  co_await engine.agree({.peer_id = Uuid{{1}}, .peer_key = peer_key, .is_host = is_host});
  co_return engine;
}

async::Task<> connect(const async::Executor& executor, const peer::PlayedEngine& engine, const std::string& relay,
                      std::optional<session::PreparedConnection> prepared = std::nullopt) {
  auto commands = async::make_queue<session::RegistrationCommand>(32);
  auto signals = async::make_queue<wire::Signal>(32);
  auto start = engine.start(wire::LinkId(engine.session->facts.peer_id), std::move(commands.sender),
                            std::move(signals.receiver));
  start.ice_servers = relay_servers(relay);
  // With a relay's URL the direct way is ruled out, so that a measurement cannot slip past the
  // relay.
  start.force_relay = !relay.empty();
  start.prepared = std::move(prepared);
  // Both coroutines are spawned before the launch, so the queues already have someone at their
  // other ends when the engine begins to talk.
  async::spawn(executor, take_signals(std::move(signals.sender))).detach("signals");
  auto serving = async::spawn(executor, serve(std::move(commands.receiver)));
  engine.core.peers->launch_colleague_connection(std::move(start));
  return serving;
}

}  // namespace

async::Awaitable<> share_in_session(std::string display, std::string relay) {
  const peer::PlayedEngine engine = co_await agree(true, display);
  // The join lasts as long as the session does, and value throws the reason that serve gave. The
  // engine stays alive in this coroutine meanwhile.
  auto end = co_await connect(co_await boost::asio::this_coro::executor, engine, relay).join();
  std::move(end).value();
}

async::Awaitable<> view_in_session(std::string relay, std::string samples, bool is_prepared) {
  const peer::PlayedEngine engine = co_await agree(false, "");
  std::optional<session::PreparedConnection> prepared;
  if (is_prepared) {
    prepared = engine.core.peers->launch_peer_connection(engine.core, engine.session->permit(),
                                                         {.servers = relay_servers(relay)}, !relay.empty());
    // Gives the prepared transport time to get ready before the witness's clock starts, so its
    // making is not part of the measured start.
    co_await async::sleep_for(2s);
  }
  Witness::begins();
  auto serving = connect(co_await boost::asio::this_coro::executor, engine, relay, std::move(prepared));
  Witness witness(samples);
  ByteBlock last;
  Instant last_seen{};
  while (true) {
    ByteBlock record = co_await session::take_next_video(engine.core, engine.session->facts.peer_id, false);
    // Looked at in each round, because the end of the session is thrown by serve and would
    // otherwise go unnoticed here.
    if (auto end = serving.try_take()) std::move(*end).value();
    if (!record.empty()) {
      // Only the upper rows, as high as the time mark, are converted for each picture. The whole
      // record is kept for a possible sample.
      Witness::sees(frame_of({record.data(), record.size()}, time_mark_area.height));
      last = std::move(record);
      last_seen = SteadyClock::now();
    }
    // A pause means 200 ms without a new picture. last_seen starts at the clock's zero, so the
    // first rounds may count as one too, but last is still empty then.
    const bool is_pause = SteadyClock::now() - last_seen >= 200ms;
    if (!last.empty() && witness.wants_sample(is_pause)) witness.keeps(frame_of({last.data(), last.size()}));
    // Dropping the picture keeps a long pause from offering it as a sample again and again.
    if (is_pause) last = {};
  }
}

}  // namespace zelto::screen_link
