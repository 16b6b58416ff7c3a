#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "async/notifier.hpp"
#include "async/queue.hpp"
#include "peer/transport/peer_transport.hpp"
#include "session/registration_command.hpp"
#include "wire/signal.hpp"

namespace zelto::peer {

/// What a peer says of itself before the two computers can talk directly.
struct PeerIntroduction {
  wire::Hello hello;
  std::string description;  // its offer or answer
};

/// The road through the connection service on which two computers find each other. Failures are thrown as
/// `EngineError`. Belongs to the connection's thread.
class PeerSignals {
public:
  PeerSignals(const wire::LinkId& session, wire::Role own_role, session::RegistrationQueue road,
              async::QueueReceiver<wire::Signal> from_peer)
      : session_(session), own_role_(own_role), road_(std::move(road)), from_peer_(std::move(from_peer)) {}

  async::Awaitable<> send(wire::Signal signal);

  /// Waits until the peer has introduced itself.
  async::Awaitable<PeerIntroduction> introduction();

  // Both are tasks that go on beside the session:

  /// Takes what the peer says, so that nothing is lost while somebody is busy.
  async::Awaitable<> listen(std::shared_ptr<rtc::PeerConnection> connection);

  /// Tells the peer at which addresses this computer may be reached, as they are found. To be started when the peer has
  /// been sent the description that they belong to.
  async::Awaitable<> tell_addresses(async::QueueReceiver<rtc::ice::CandidateRecord> found);

private:
  bool is_introduced() const { return hello_ && description_; }
  void take(wire::Signal signal, rtc::PeerConnection& connection);
  void take_hello(const wire::Hello& hello);
  void take_description(std::string description, wire::Role sender);

  const wire::LinkId session_;
  const wire::Role own_role_;
  const session::RegistrationQueue road_;
  async::QueueReceiver<wire::Signal> from_peer_;
  std::optional<wire::Hello> hello_;
  std::optional<std::string> description_;
  async::Notifier introduced_;
};

/// An address as it travels. Trickled candidates are JSON texts of their own.
std::string ice_candidate_to_json(const rtc::ice::CandidateRecord& candidate);
/// Throws an `EngineError`.
rtc::ice::CandidateRecord ice_candidate_from_json(std::string_view text);

}  // namespace zelto::peer
