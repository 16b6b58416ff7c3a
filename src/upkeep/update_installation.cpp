/*
 * Decides whether an update can be offered and carries it out. `run_update_check` joins the newest
 * release with the state of session and sign-in into one answer and changes nothing itself.
 * `install_update` fetches the manifest afresh, claims the process-wide flag through
 * `Installation`, downloads, and starts the installer on a worker. A failure frees the flag, while
 * a started installer keeps it set.
 */
#include "upkeep/update_installation.hpp"

#include <fmt/format.h>

#include <atomic>
#include <memory>
#include <optional>

#include "account/account_status.hpp"
#include "async/worker.hpp"
#include "base/error.hpp"
#include "base/release_version.hpp"
#include "session/update_gate.hpp"
#include "session/view/status_snapshot.hpp"
#include "upkeep/update_download.hpp"
#include "upkeep/update_folder.hpp"
#include "upkeep/update_information.hpp"
#include "upkeep/update_installer.hpp"

namespace zelto::upkeep {
namespace {

// Shared by all callers in the process and changed only by `Installation`.
std::atomic<bool> is_installing = false;

/// The one installation that this process may have under way. Dropping it lets another begin, unless a script has taken
/// over: that will end the process.
class Installation {
public:
  // `exchange` sets the flag and tells its old value in one step, so of two callers at once just
  // one gets false. When this throws, the destructor does not run, and the flag stays set for its
  // real holder.
  Installation() { require(!is_installing.exchange(true), "An update is already being installed"); }
  ~Installation() {
    if (!has_taken_over_) is_installing = false;
  }
  // The destructor of a copy would clear the flag while the original still counts on it.
  Installation(const Installation&) = delete;
  Installation& operator=(const Installation&) = delete;

  void hand_over(const std::filesystem::path& installer) {
    start_update_installer(installer);
    // Reached only if the start did not throw; otherwise the destructor frees the flag for another
    // try.
    has_taken_over_ = true;
  }

private:
  bool has_taken_over_ = false;
};

/// Whether the person would still be signed in after a new start.
bool survives_restart(const account::SignInStatus& sign_in) {
  // A sign-in that is still under way would be lost. A finished one lasts if the account is
  // remembered, and the remaining phases count as lasting.
  switch (sign_in.phase) {
    case account::Phase::starting:
    case account::Phase::verifying:
    case account::Phase::waiting_browser:
      return false;
    case account::Phase::authenticated:
      return sign_in.account && sign_in.account->remembered;
    default:
      return true;
  }
}

// Turns an `EngineError` into "nothing newer", so a check without a connection ends quietly.
// `install_update` does not use this, since there the person should learn the reason.
async::Awaitable<std::optional<UpdateManifest>> find_newer_release() try {
  UpdateManifest newest = co_await fetch_update_information(this_target);
  if (!is_newer_version(newest.version)) co_return std::nullopt;
  co_return newest;
} catch (const EngineError&) {
  co_return std::nullopt;
}

async::Awaitable<> log(std::string message) {
  // The lambda owns the text, as it may run after the caller's string is gone.
  return async::blocking([message = std::move(message)] { append_update_log(message); });
}

async::Awaitable<> fetch_and_hand_over(UpdateManifest release, std::shared_ptr<Installation> installation) {
  const auto folder = update_work_folder() / release.version;
  // The version can serve as a folder name because the manifest check admits no slash in it.
  const std::filesystem::path installer = co_await download_update(release, folder);
  // Once begun it goes on without the engine, so it notes its success itself.
  auto finish = [installation = std::move(installation), installer, version = release.version]() mutable {
    const auto mine = std::move(installation);  // gone when the failure is told: the person may try again at once
    mine->hand_over(installer);
    append_update_log("installed " + version);
  };
  co_await async::on_worker(std::move(finish), "The update installer failed");
}

}  // namespace

async::Awaitable<json::Value> run_update_check(session::EngineCore core) {
  using Answer = session::UpdateDecision::Answer;
  const auto release = co_await find_newer_release();
  // Ends before session and account are asked, as they matter only for a release that can be
  // offered.
  if (!release) co_return json::Value();

  const session::Phase phase = (co_await session::build_remote_status(core)).phase;
  const session::UpdateDecision decision = co_await async::blocking(
      [is_live = session::session_phase_is_live(phase)] { return session::update_install_gate(is_live); });
  const bool keeps_sign_in = survives_restart(co_await account::read_account_status(core.account));
  const bool is_free = decision.answer == Answer::go;
  // If the gate says to wait 40 seconds, `idle_seconds_left` is 40, `waits_for_session` true and
  // `silent` false. If it says go, the first is null, and `silent` still needs a sign-in that
  // lasts and a session that is not just connecting.
  co_return json::object({
      {"idle_seconds_left", decision.answer == Answer::wait ? json::Value(decision.seconds_left) : json::Value()},
      {"installable", true},
      {"keeps_sign_in", keeps_sign_in},
      {"needs_password", false},
      {"silent", is_free && phase != session::Phase::connecting && keeps_sign_in},
      {"version", release->version},
      {"waits_for_session", !is_free},
  });
}

async::Awaitable<> install_update() {
  const UpdateManifest release = co_await fetch_update_information(this_target);
  require(is_newer_version(release.version), "This is already the newest version");
  // Shared with the worker's step, so the claim lasts while either of them holds it.
  const auto installation = std::make_shared<Installation>();
  co_await log(fmt::format("installing {} from channel {}", release.version, release.channel));
  // Kept for later because a coroutine cannot `co_await` inside a `catch` block, and the log entry
  // needs that.
  std::optional<EngineError> failure;
  try {
    co_await fetch_and_hand_over(release, installation);
  } catch (const EngineError& found) {
    failure = found;
  }
  if (!failure) co_return;
  co_await log(fmt::format("update to {} failed: {}", release.version, failure->what()));
  throw *failure;
}

}  // namespace zelto::upkeep
