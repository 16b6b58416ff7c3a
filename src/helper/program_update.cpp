#include "helper/program_update.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <system_error>

#include "async/worker.hpp"
#include "base/crypto.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "base/product.hpp"
#include "base/release_version.hpp"
#include "helper/signin_installation.hpp"
#include "platform/file_handles.hpp"
#include "platform/folders.hpp"
#include "platform/programs.hpp"
#include "platform/signin_files.hpp"
#include "platform/system_files.hpp"
#include "upkeep/code_signature.hpp"
#include "upkeep/update_download.hpp"
#include "upkeep/update_information.hpp"

namespace zelto::helper {
namespace {

namespace fs = std::filesystem;
using platform::append_signin_host_log;

constexpr upkeep::UpdateTarget always_on_program{product::platform, "x64-program"};

fs::path staged_update_path() {
  return platform::program_data_folder() / "update-pending";
}

std::optional<Digest> digest_of(const fs::path& program) try {
  constexpr std::size_t piece_size = 1 << 20;
  const platform::SourceFile file(program);
  Sha256 hash;
  Bytes piece(piece_size);
  for (std::uint64_t position = 0; const std::size_t size = file.read(position, piece); position += size) {
    hash.add(BytesView(piece).first(size));
  }
  return hash.digest();
} catch (const platform::FileError&) {
  return std::nullopt;
}

/// One that does not start would leave the computer unreachable, and one of an older version than announced would be
/// installed again and again.
void check_that_it_runs(const fs::path& program, std::string_view version) {
  std::string said;
  try {
    said = platform::run_program({program, "--version"}, std::chrono::seconds(20), 100).output;
  } catch (const platform::ProgramError& error) {
    if (error.code() == std::errc::permission_denied) return;  // nothing may run on this disk
  }
  require(said == fmt::format("Zelto Remote {}\n", version), "The update does not run on this computer");
}

void replace_installed_program(const fs::path& staged) {
  require(platform::replace_program(platform::installed_signin_program_path(), staged),
          "Cannot update the sign-in screen program");
  append_signin_host_log("always-on program replaced");
  std::error_code ignored;
  fs::remove(staged, ignored);
  restart_signin_service();
}

async::Awaitable<> install(upkeep::UpdateManifest manifest, std::function<async::Awaitable<bool>()> may_disturb) {
  constexpr const char* unchecked = "Cannot check the update signature";
  const fs::path staged = staged_update_path();
  // One that could not be installed is tried again and again, and need not come over the line each time.
  const auto is_staged = [=] { return digest_of(staged) == decode_hex_pairs<32>(manifest.sha256); };
  if (!co_await async::on_worker(is_staged, unchecked)) {
    const fs::path folder = platform::program_data_folder() / "updates";
    const fs::path download = co_await upkeep::download_update(manifest, folder);
    const auto stage = [=] {
      upkeep::check_update_signer(download);
      stage_always_on_update(download, manifest.sha256);
      std::error_code ignored;
      fs::remove_all(folder, ignored);
    };
    co_await async::on_worker(stage, unchecked);
  }
  const auto check = [=] {
    upkeep::check_update_signer(staged);
    check_that_it_runs(staged, manifest.version);
  };
  co_await async::on_worker(check, unchecked);
  // A set-up would write the same files at the same time. It may take long, so sessions are asked for afterwards.
  const auto turn = co_await async::on_worker(begin_set_up, "Cannot update the sign-in screen program");
  require(co_await may_disturb(), "A session has begun");
  co_await async::on_worker([=] { replace_installed_program(staged); }, "Cannot update the sign-in screen program");
}

}  // namespace

async::Awaitable<> install_newer_program(std::function<async::Awaitable<bool>()> may_disturb) {
  upkeep::UpdateManifest manifest;
  try {
    manifest = co_await upkeep::fetch_update_information(always_on_program);
  } catch (const EngineError& failure) {
    log_update_check_failure(failure.what());
    co_return;
  }
  if (!is_newer_version(manifest.version)) co_return;
  append_signin_host_log(fmt::format("updating always-on access {} -> {}", product::version, manifest.version));
  try {
    co_await install(std::move(manifest), std::move(may_disturb));
  } catch (const EngineError& failure) {
    append_signin_host_log(fmt::format("update not installed: {}", failure.what()));
  }
}

fs::path stage_always_on_update(const fs::path& download, std::string_view sha256) {
  const fs::path staged = staged_update_path();
  std::error_code failure;
  require(fs::is_regular_file(download, failure), "Cannot read the update");
  fs::remove(staged, failure);
  require(fs::copy_file(download, staged, failure), "Cannot keep the update");
  const auto digest = require(digest_of(staged), "Cannot read the update");
  if (digest != decode_hex_pairs<32>(sha256)) {
    fs::remove(staged, failure);
    throw EngineError("The update changed after it was checked");
  }
  upkeep::check_update_signer(staged);
  return staged;
}

void log_update_check_failure(std::string_view failure) {
  static std::mutex mutex;
  [[clang::no_destroy]] static std::string last;
  const std::lock_guard lock(mutex);
  if (last == failure) return;
  last = failure;
  append_signin_host_log(fmt::format("update check: {}", failure));
}

}  // namespace zelto::helper
