#include "peer/session/peer_signals.hpp"

#include <fmt/format.h>

#include <utility>

#include "base/error.hpp"
#include "base/json.hpp"
#include "base/overloaded.hpp"
#include "peer/session/background_log.hpp"

namespace zelto::rtc::ice {

constexpr auto json_record(json::Tag<CandidateRecord>) {
  using T = CandidateRecord;
  return json::record(json::field("candidate", &T::candidate), json::field("sdpMid", &T::sdp_mid),
                      json::field("sdpMLineIndex", &T::sdp_m_line_index),
                      json::field("usernameFragment", &T::username_fragment),
                      json::field("url", &T::url, json::omitted_when_none));
}

}  // namespace zelto::rtc::ice

namespace zelto::peer {

std::string ice_candidate_to_json(const rtc::ice::CandidateRecord& candidate) {
  return std::string(json::write(candidate).view());
}

rtc::ice::CandidateRecord ice_candidate_from_json(std::string_view text) {
  try {
    return json::read<rtc::ice::CandidateRecord>(as_bytes(text));
  } catch (const json::Error&) {
    throw EngineError("Invalid ICE candidate");
  }
}

async::Awaitable<> PeerSignals::send(wire::Signal signal) {
  // An answer grows with what the peer offers. For a longer message the service would end the line on which everybody
  // reaches this computer.
  constexpr std::size_t longest_message = 65'536, largest_envelope = 256;
  require(json::write(signal).size() <= longest_message - largest_envelope, "The connection description is too long");
  session::RegistrationCommand command = session::command::PeerSignal{session_, std::move(signal)};
  const async::Sent sent = co_await road_.send_within(std::chrono::seconds(3), command);
  require(sent != async::Sent::full, "Signaling queue stalled");
  require(sent != async::Sent::closed, "Connection service closed");
}

async::Awaitable<PeerIntroduction> PeerSignals::introduction() {
  while (!is_introduced()) co_await async::take(introduced_);
  co_return PeerIntroduction{*hello_, *description_};
}

async::Awaitable<> PeerSignals::listen(std::shared_ptr<rtc::PeerConnection> connection) {
  while (auto signal = co_await from_peer_.receive()) take(std::move(*signal), *connection);
  require(is_introduced(), "Peer signaling closed");
  if (connection->state().get() == rtc::PeerConnectionState::connected) co_return;
  log_beside("peer",
             fmt::format("session={} signaling closed after SDP/identity exchange — continuing direct handshake",
                         session_.text()));
}

void PeerSignals::take(wire::Signal signal, rtc::PeerConnection& connection) {
  std::visit(
      Overloaded{
          [&](const wire::Hello& hello) { take_hello(hello); },
          [&](wire::signal::Offer& offer) { take_description(std::move(offer.description), wire::Role::controller); },
          [&](wire::signal::Answer& answer) { take_description(std::move(answer.description), wire::Role::host); },
          [&](const wire::signal::IceCandidate& address) {
            const auto record = ice_candidate_from_json(address.candidate);
            require(connection.add_remote_candidate(record.candidate), "Remote ICE candidate was rejected");
          }},
      signal);
}

void PeerSignals::take_hello(const wire::Hello& hello) {
  require(!is_introduced(), "Unexpected renegotiation");
  require(!hello_ && hello.role != own_role_, "Unexpected peer identity message");
  hello_ = hello;
  introduced_.notify();
}

void PeerSignals::take_description(std::string description, wire::Role sender) {
  require(!is_introduced(), "Unexpected renegotiation");
  require(!description_ && sender != own_role_, "Unexpected peer negotiation transition");
  description_ = std::move(description);
  introduced_.notify();
}

async::Awaitable<> PeerSignals::tell_addresses(async::QueueReceiver<rtc::ice::CandidateRecord> found) {
  while (const auto address = co_await found.receive()) {
    const bool is_still_needed = !is_introduced();
    try {
      co_await send(wire::signal::IceCandidate{ice_candidate_to_json(*address)});
    } catch (const EngineError&) {
      // Once both know each other they can do without the service.
      if (is_still_needed && !is_introduced()) throw;
    }
  }
}

}  // namespace zelto::peer
