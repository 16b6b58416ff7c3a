#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "session/connection/control_records.hpp"
#include "session/connection/data_channels.hpp"
#include "session/connection/sealed_channel.hpp"
#include "session/session.hpp"
#include "session/video/received_video.hpp"
#include "session/view/running_session.hpp"
#include "wire/host_permission_grant.hpp"
#include "wire/record_keys.hpp"
#include "wire/session_consent.hpp"

namespace zelto::session {

/// One connection of a session, from the moment when both computers have proved who they are and the viewer knows what
/// it is allowed. Each feature is a task that gets a copy of it: the task runs on the connection's thread and is
/// aborted when the connection ends. What has to outlast the connection hangs on `session`.
struct LiveConnection {
  EngineCore core;
  std::uint64_t generation = 0;  // of the registration
  std::shared_ptr<Session> session;

  wire::HostPermissionGrant grant;             // what the person at the host allows
  std::vector<std::string> peer_capabilities;  // what the other program can do
  std::vector<std::string> host_actions;       // what the host offers to do for the viewer
  std::vector<std::string> displays;           // on the host: what the viewer can choose from, by index
  std::uint16_t display_count = 0;             // on the viewer: how many those are
  std::uint16_t first_display = 0;             // the index with which both sides begin
  bool peer_knows_input_results = false;       // on the host

  std::shared_ptr<const wire::SessionConsent> consent;
  wire::AuthenticatedPeer peer;
  std::shared_ptr<ControlLink> control;     // to send records
  std::shared_ptr<ControlRecords> records;  // to receive them
  std::shared_ptr<DataChannels> channels;   // for channels of a feature's own, with `keys`
  std::shared_ptr<wire::SessionRecordKeys> keys;
  std::shared_ptr<ReceivedVideo> video;  // on the viewer

  /// The permit of everything that is done for the session, also on other threads: those keep the session and ask it.
  bool may_continue() const { return session->may_continue(); }

  bool peer_can(std::string_view capability) const {
    return std::ranges::find(peer_capabilities, capability) != peer_capabilities.end();
  }

  /// Changes what the application sees of the session, or how it reaches it.
  async::Awaitable<bool> update(std::function<void(const SessionPlace&)> change) const {
    return update_running_session(core, generation, session->facts.peer_id, std::move(change));
  }
};

}  // namespace zelto::session
