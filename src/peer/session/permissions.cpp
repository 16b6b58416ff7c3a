#include "peer/session/permissions.hpp"

#include <chrono>
#include <mutex>

#include "async/race.hpp"
#include "async/within.hpp"
#include "base/error.hpp"
#include "wire/record_error.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

/// Whether files may cross, as the first connection of the session learned it.
class AcceptedFiles {
public:
  bool accepts(bool files) {
    const std::lock_guard lock(mutex_);
    if (!files_) files_ = files;
    return *files_ == files;
  }

private:
  std::mutex mutex_;
  std::optional<bool> files_;
};

async::Awaitable<SecretBytes> receive_first(session::ControlLink& control) {
  try {
    co_return co_await control.receive();
  } catch (const wire::RecordOpenError&) {
    throw EngineError("Invalid authenticated session permissions");
  }
}

}  // namespace

wire::HostPermissionGrant permissions_of(const session::SessionFacts& facts) {
  const session::Decision& grants = facts.grants;
  return {.control = grants.control,
          .clipboard = grants.clipboard,
          .files = grants.files && !facts.is_colleague,
          .recording = grants.recording && !facts.is_colleague};
}

async::Awaitable<> send_permissions(session::ControlLink& control, const wire::HostPermissionGrant& grant,
                                    bool viewer_knows_recording) {
  const async::Sent sent = co_await control.send(wire::build_host_permission_record(grant, viewer_knows_recording), 3s);
  require(sent != async::Sent::closed, "Cannot send authenticated session permissions");
  require(sent != async::Sent::full, "Session permission transmission timed out");
}

async::Awaitable<wire::HostPermissionGrant> receive_permissions(session::ControlLink& control) {
  const auto record =
      require(co_await async::within(5s, receive_first(control)), "The host did not provide session permissions");
  co_return require(wire::parse_host_permission_grant(record), wire::host_permission_grant_error_text);
}

async::Awaitable<> apply_permissions(const session::LiveConnection& connection) {
  const session::SessionFacts& facts = connection.session->facts;
  const wire::HostPermissionGrant grant = connection.grant;
  require(connection.may_continue(), "The session stopped before permissions were applied");
  require(!facts.is_colleague || (!grant.files && !grant.recording),
          "A colleague's view cannot transfer files or record");

  constexpr std::string_view changed = "The host file grant changed; a fresh local Accept is required";
  if (!facts.is_colleague && !connection.session->part<AcceptedFiles>()->accepts(grant.files)) {
    connection.session->end();
    throw EngineError(std::string(changed));
  }
  // Colleagues of a host have no entry of their own.
  if (facts.is_host && facts.is_colleague) co_return;
  const bool is_known = co_await connection.update([&](const session::SessionPlace& session) {
    session.view.control = grant.control;
    session.view.clipboard = grant.clipboard;
    session.view.files = grant.files;
    session.view.recording_permitted = grant.recording;
    session.view.control_known = true;
  });
  require(is_known, "The accepted file scope stopped");
}

}  // namespace zelto::peer
