#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "async/stop_flag.hpp"
#include "registration/sessions/side_switch.hpp"
#include "session/peer_launcher.hpp"
#include "wire/device_ticket.hpp"

namespace zelto::registration {

using wire::LinkId;

/// Signals of the other side that may wait for a connection or in it.
constexpr std::size_t most_pending_signals = 32;

/// One connection of a session, as the registration reaches it.
struct PeerLink {
  LinkId session_id;  // by which the service knows the connection
  BootInstant since;  // the consent of both sides lasts for 15 minutes from here
  session::ConnectionFlags flags;
  async::QueueSender<wire::Signal> signals;  // there once the connection is launched
  std::uint64_t lease_expires_at = 0;        // until when its relays serve, in seconds since 1970; 0 without any
};

enum class Consent { asking, accepted };

/// What the registration knows of one session, from the request to the end. The session ends with it.
struct PeerSessionRecord {
  Uuid peer_id;  // lasts, while each new connection changes `link.session_id`
  std::uint32_t peer_connection_id = 0;
  bool is_host = false;
  bool is_colleague = false;                // one side only watches beside the technician
  bool switched_sides = false;              // the other side must be the one that was known before
  bool switched = false;                    // what the application is told of that
  Admission admission = Admission::person;  // perhaps before the sides changed

  std::optional<session::JoinRequest> join_request;  // with which a colleague came
  Uuid joined;                                       // the session that the colleague was let into

  Consent consent = Consent::asking;
  std::optional<BootInstant> consent_at;
  session::Decision grants;  // with the display to share

  PublicKey verified_peer{};
  std::optional<wire::DeviceTicket> peer_ticket;
  std::optional<Digest> binding;  // from the acceptance to the launch of the connection

  BootInstant started_at;
  BootInstant linked_at;  // when a new connection was last begun or given up
  std::optional<BootInstant> renewal_attempted_at;
  std::uint8_t renewal_attempts = 0;
  std::optional<BootInstant> renewal_closed_at;  // by the other side, which may have meant the session

  PeerLink link;
  std::optional<PeerLink> previous_link;      // carries the session until the new connection has taken over
  std::vector<wire::Signal> pending_signals;  // for a connection that is not launched yet
  bool stop_requested = false;                // by this side
  async::StopOwner stop;                      // ends the session
  std::shared_ptr<session::Session> session;  // once it is accepted

  const LinkId& session_id() const { return link.session_id; }
  bool is_called(const Uuid& id) const { return link.session_id == id || peer_id == id; }
  bool is_launched() const { return static_cast<bool>(link.signals); }
  bool is_stopped() const { return stop.flag().is_raised(); }

  /// Whether a connection carries the session: its own or, while that is being set up, the one before.
  bool is_carried() const { return is_launched() || (previous_link && !previous_link->flags.done.is_raised()); }

  /// Whether the acceptance that this record waits for is still covered by the consent of the person, or awaited here.
  bool renewed_within_30s(BootInstant now) const;

  /// Whether the person or the service have let the time for their answer pass.
  bool waits_too_long(BootInstant now) const;

  /// True for the first one who asks.
  bool request_peer_stop();

  /// By whose end the service tells the viewer that it was sent away. Until it sees the screen, and when its network is
  /// gone, it takes that for a failure.
  std::optional<LinkId> farewell() const {
    const session::ConnectionFlags& carrying = previous_link ? previous_link->flags : link.flags;
    return carrying.shown.is_raised() && !carrying.silent.get() ? std::optional(session_id()) : std::nullopt;
  }

  void forget_renewal_attempt() {
    renewal_attempted_at.reset();
    renewal_attempts = 0;
  }

  /// Takes over what the other side has proved about itself, and for how long.
  void set_peer_ticket(wire::DeviceTicket ticket);
};

/// The colleagues as the application sees them.
std::vector<session::SessionSummary> summarize_session_states(const std::vector<PeerSessionRecord>& records);

}  // namespace zelto::registration
