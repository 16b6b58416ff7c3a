/*
 * Joins callers on many threads to one protocol stack that a task on the runtime's reactor drives.
 * Callers work on the negotiator and the tracks under the mutex of a shared state, and what
 * concerns the stack is posted as a closure through the reactor's inbox. Events come back on the
 * reactor, which stores what callers may ask for under the same mutex and tells the handler only
 * after releasing it. Setting a description starts the stack as soon as the negotiator has an
 * agreement.
 */
#include "rtc/peer_connection.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <boost/asio/io_context.hpp>
#include <mutex>

#include "base/crypto.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "rtc/addresses.hpp"
#include "rtc/outgoing_track.hpp"
#include "rtc/sctp/channel.hpp"
#include "rtc/sdp/negotiator.hpp"
#include "rtc/socket_driver.hpp"

namespace zelto::rtc {
namespace {

std::uint32_t random_ssrc() {
  // Forcing the lowest bit turns 6 into 7 and leaves 7 as it is, so half of the 32-bit range
  // remains.
  return ByteReader(random_array<4>()).u32().value() | 1;  // never 0
}

// Credentials come from the stack itself, so that the description names the ones its peer will
// really meet.
LocalParameters local_parameters(const ProtocolStack& stack, const Certificate& certificate, std::string cname) {
  LocalParameters local;
  // The shift clears the top bit, which keeps the number below 2^63.
  local.session_id = ByteReader(random_array<8>()).u64().value() >> 1;  // readers may know signed numbers only
  local.cname = std::move(cname);
  local.transport.ufrag = stack.credentials().username_fragment;
  local.transport.password = stack.credentials().password;
  local.transport.fingerprints = {certificate.fingerprint()};
  return local;
}

// Throws for a malformed address as well as for a failed bind, so a caller that gets a pointer has
// a bound socket.
std::unique_ptr<TransportUdpSocket> open_socket(TransportRuntime& runtime, const std::string& address) {
  const auto local = parse_endpoint(address);
  if (!local) throw EngineError("the bind address is malformed");
  auto bound = bind_udp_socket(runtime, *local);
  if (const auto* error = std::get_if<SocketError>(&bound)) {
    throw EngineError(fmt::format("cannot bind a socket: {}", error->text));
  }
  return std::move(std::get<0>(bound));
}

}  // namespace

/// What the callers' threads and the reactor meet on.
struct PeerConnection::Shared {
  Shared(Negotiator negotiator, std::shared_ptr<Doorbell> doorbell, std::shared_ptr<ReactorInbox> reactor,
         std::shared_ptr<PeerConnectionHandler> handler)
      : negotiator(std::move(negotiator)),
        doorbell(std::move(doorbell)),
        reactor(std::move(reactor)),
        handler(std::move(handler)) {}

  // The caller holds the mutex: this reads the negotiator and the tracks, and locking again would
  // deadlock.
  void start_if_agreed();

  // These run on the reactor and take the mutex themselves, so they must not be called with it
  // held.
  void on_event(const ProtocolStack& stack, ProtocolStack::Event event);
  void on_candidate(const ice::Candidate& candidate, const std::string& username_fragment);
  void on_gathering_complete();
  void on_state(const ProtocolStack& stack, PeerConnectionState now);

  std::mutex mutex;
  // Behind the lock:
  Negotiator negotiator;
  std::vector<std::shared_ptr<OutgoingTrack>> tracks;
  std::vector<Bytes> peer_chain;
  std::optional<ice::Agent::SelectedPair> selected_pair;

  async::Cell<PeerConnectionState> state{PeerConnectionState::fresh};
  async::Cell<bool> is_gone;  // the socket with everything above it

  const std::shared_ptr<Doorbell> doorbell;
  const std::shared_ptr<ReactorInbox> reactor;
  // Used without the mutex, because after construction only the reactor reads or resets it.
  std::shared_ptr<PeerConnectionHandler> handler;  // the reactor's
};

namespace {

/// Runs a connection to its end.
async::Awaitable<> serve(std::unique_ptr<SocketDriver> driver, async::Cell<bool> is_gone) {
  // Reports the end from a destructor, so that an exception or the destruction of the suspended
  // coroutine reports it as well as a normal return.
  struct End {
    async::Cell<bool> is_gone;
    ~End() { is_gone.set(true); }
  };
  const End end{std::move(is_gone)};
  // Parameters of a coroutine outlive its locals. Moved into a local declared after `end`, the
  // driver is destroyed first with its socket, and only then does the cell turn true.
  const auto own = std::move(driver);
  co_await own->run();
}

}  // namespace

// The stack comes before the shared state, which takes its doorbell and credentials, and moves
// into the driver afterwards. The task is spawned last, so that a throw in an earlier step leaves
// no task behind.
PeerConnection::PeerConnection(PeerConnectionOptions options)
    : runtime_(options.runtime ? std::move(options.runtime) : default_transport_runtime()) {
  const Certificate certificate = Certificate::generate();
  const std::string cname = to_hex(random_array<8>());
  auto reactor = std::make_shared<ReactorInbox>();
  auto stack = std::make_unique<ProtocolStack>(
      ProtocolStack::Settings{options.ice, std::move(options.ice_servers), options.interceptors, cname}, certificate,
      [reactor] { reactor->ring(); });
  auto socket = open_socket(*runtime_, options.bind_address);
  // Port 0 lets the system choose, so the real port is known only from the bound socket.
  socket_address_ = socket->local_address();
  // The base class ignores every event. With it in place of a missing handler, null later means
  // only that the last event has been told.
  if (!options.handler) options.handler = std::make_shared<PeerConnectionHandler>();
  shared_ = std::make_shared<Shared>(
      Negotiator(std::move(options.media_engine), local_parameters(*stack, certificate, cname)), stack->doorbell(),
      reactor, std::move(options.handler));
  // The callback owns a share of the state, since the task can outlive the connection object when
  // a handler drops it.
  auto driver =
      std::make_unique<SocketDriver>(runtime_, std::move(socket), std::move(stack), std::move(reactor),
                                     [shared = shared_](const ProtocolStack& stack, ProtocolStack::Event event) {
                                       shared->on_event(stack, std::move(event));
                                     });
  task_ = async::spawn(runtime_->executor(), serve(std::move(driver), shared_->is_gone));
}

PeerConnection::~PeerConnection() {
  task_.abort();
  const async::Executor reactor = runtime_->executor();
  const auto* const context = reactor.target<boost::asio::io_context::executor_type>();
  // On the reactor's own thread a wait would block the thread that has to finish the task, so it
  // is skipped there. An executor of another kind gives null here and is waited for.
  if (context == nullptr || !context->running_in_this_thread()) task_.wait();
}

void PeerConnection::add_receiver(MediaKind kind) {
  const std::lock_guard lock(shared_->mutex);
  shared_->negotiator.add({.kind = kind, .direction = Direction::recvonly});
}

TrackSender PeerConnection::add_track(TrackNames names) {
  const auto track = std::make_shared<OutgoingTrack>(random_ssrc(), shared_->doorbell);
  const std::lock_guard lock(shared_->mutex);
  // The SSRC is the key by which `start_if_agreed` later finds the track of a section, so the
  // negotiator and `tracks` get it under one lock.
  shared_->negotiator.add({.kind = names.kind,
                           .direction = Direction::sendrecv,
                           .sent = SentTrack{track->ssrc, std::move(names.stream_id), std::move(names.track_id)}});
  shared_->tracks.push_back(track);
  return TrackSender(track);
}

DataChannel PeerConnection::create_data_channel(ChannelSettings settings) {
  {
    const std::lock_guard lock(shared_->mutex);
    shared_->negotiator.add_data_channels();
  }
  const auto channel = std::make_shared<Channel>(std::move(settings), shared_->doorbell);
  // If the inbox refuses the closure, no stack will open this channel, so it is ended here.
  if (!shared_->reactor->send([channel](ProtocolStack& stack, Instant) { stack.open(channel); })) channel->end(true);
  return DataChannel(channel);
}

PeerConnection::Result<SessionDescription> PeerConnection::create_offer() {
  const std::lock_guard lock(shared_->mutex);
  return shared_->negotiator.create_offer();
}

PeerConnection::Result<SessionDescription> PeerConnection::create_answer() {
  const std::lock_guard lock(shared_->mutex);
  return shared_->negotiator.create_answer();
}

PeerConnection::Result<> PeerConnection::set_local_description(const SessionDescription& description) {
  const std::lock_guard lock(shared_->mutex);
  if (auto set = shared_->negotiator.set_local(description); !set) return set;
  shared_->start_if_agreed();  // first, so that the peer's checks find this side prepared
  // Captures the shared state and not `this`, because the connection may be gone when the reactor
  // runs this.
  shared_->reactor->send([shared = shared_, socket = socket_address_](ProtocolStack& stack, Instant now) {
    if (shared->handler) shared->handler->on_gathering_state(GatheringState::gathering);
    const bool has_all_addresses = socket.address().is_unspecified();
    stack.gather(now, socket, has_all_addresses ? host_addresses() : std::vector<ice::Agent::Address>());
  });
  return {};
}

PeerConnection::Result<> PeerConnection::set_remote_description(const SessionDescription& description) {
  const std::lock_guard lock(shared_->mutex);
  if (auto set = shared_->negotiator.set_remote(description); !set) return set;
  shared_->start_if_agreed();
  return {};
}

// Does nothing without an agreement, so both setters can call it whichever comes second.
void PeerConnection::Shared::start_if_agreed() {
  const auto& agreement = negotiator.agreement();
  if (!agreement) return;
  for (const RtpSection& section : agreement->media) {
    for (const auto& track : tracks) {
      if (track->ssrc != section.send_ssrc) continue;
      // The track's lock is taken inside the shared one; code that needs both must keep this
      // order.
      const std::lock_guard lock(track->mutex);
      track->codecs = section.send_codecs;
    }
  }
  // Everything is copied, as the closure runs later without the mutex. The copied vector still
  // points to the same tracks.
  reactor->send([role = negotiator.role(), agreement = *agreement, tracks = tracks](ProtocolStack& stack, Instant now) {
    stack.start(now, role, agreement, tracks);
  });
}

std::optional<SessionDescription> PeerConnection::local_description() const {
  const std::lock_guard lock(shared_->mutex);
  return shared_->negotiator.local();
}

bool PeerConnection::add_remote_candidate(std::string_view line) {
  if (ice::parse_candidate(line).usability == ice::Usability::malformed) return false;
  // The text is copied because the caller's view may end before the reactor reads it.
  shared_->reactor->send(
      [line = std::string(line)](ProtocolStack& stack, Instant now) { stack.add_remote_candidate(now, line); });
  return true;
}

const async::Cell<PeerConnectionState>& PeerConnection::state() const {
  return shared_->state;
}

std::vector<Bytes> PeerConnection::peer_certificate_chain() const {
  const std::lock_guard lock(shared_->mutex);
  return shared_->peer_chain;
}

std::optional<ice::Agent::SelectedPair> PeerConnection::selected_pair() const {
  const std::lock_guard lock(shared_->mutex);
  return shared_->selected_pair;
}

void PeerConnection::request_key_frame(std::string_view mid) {
  shared_->reactor->send([mid = std::string(mid)](ProtocolStack& stack, Instant) { stack.request_key_frame(mid); });
}

// Takes the values of the cell before asking the stack to close, then passes over false until the
// end of `serve` sets true. The stack's goodbye goes on even if this coroutine is dropped.
async::Awaitable<> PeerConnection::close() {
  auto gone = shared_->is_gone.values();
  shared_->reactor->send([](ProtocolStack& stack, Instant now) { stack.close(now); });
  while (!co_await async::take(gone)) continue;
}

// The event is taken by value so that a track or channel can move on to the handler. Without a
// handler it is dropped with the event, which closes a channel.
void PeerConnection::Shared::on_event(const ProtocolStack& stack, ProtocolStack::Event event) {
  if (const auto* found = std::get_if<ice::Agent::CandidateFound>(&event)) {
    on_candidate(found->candidate, stack.credentials().username_fragment);
  } else if (std::holds_alternative<ice::Agent::GatheringComplete>(event)) {
    on_gathering_complete();
  } else if (std::holds_alternative<ice::Agent::PairSelected>(event)) {
    const std::lock_guard lock(mutex);
    selected_pair = stack.agent().selected_pair();
  } else if (const auto* changed = std::get_if<PeerConnectionState>(&event)) {
    on_state(stack, *changed);
  } else if (auto* track = std::get_if<RemoteTrack>(&event)) {
    if (handler) handler->on_track(std::move(*track));
  } else if (auto* arrived = std::get_if<ChannelArrived>(&event)) {
    if (handler) handler->on_data_channel(std::move(arrived->channel));
  }
}

void PeerConnection::Shared::on_candidate(const ice::Candidate& candidate, const std::string& username_fragment) {
  ice::CandidateRecord record;
  {
    const std::lock_guard lock(mutex);
    // Gathering is posted only after a local description was set, so there is one here.
    SessionDescription& local = *negotiator.local();
    // The first section in use stands for the transport: if section 0 is refused and section 1 is
    // not, the record gets index 1 and the mid of that section.
    const auto first = std::ranges::find(local.sections, false, &MediaSection::refused);
    record = ice::to_record(candidate, first->mid, static_cast<std::uint16_t>(first - local.sections.begin()),
                            username_fragment);
    local.add_candidate(record.candidate);
  }
  // Told after the candidate is stored and the lock released, so the handler may call
  // `local_description` and finds it there.
  if (handler) handler->on_candidate(std::move(record));
}

void PeerConnection::Shared::on_gathering_complete() {
  {
    // Marked before the handler hears of it, so a description read after `complete` has all
    // candidates.
    const std::lock_guard lock(mutex);
    negotiator.local()->complete_candidates();
  }
  if (handler) handler->on_gathering_state(GatheringState::complete);
}

void PeerConnection::Shared::on_state(const ProtocolStack& stack, PeerConnectionState now) {
  if (now == PeerConnectionState::connected) {
    // Stored before the state changes, so that whoever sees `connected` can read the chain.
    const std::lock_guard lock(mutex);
    peer_chain = stack.peer_chain();
  }
  state.set(now);
  if (handler) handler->on_connection_state(now);
  // Later events find null and are skipped.
  if (now == PeerConnectionState::failed || now == PeerConnectionState::closed) handler.reset();
}

}  // namespace zelto::rtc
