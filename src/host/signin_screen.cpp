/*
 * Answers questions about sign-in screen access from files on disk and asks the helper service for
 * Ctrl+Alt+Del. The queries treat a file that can't be read as absent, so they answer no or
 * nothing instead of failing. Reading the machine's public key and sending Ctrl+Alt+Del throw an
 * error instead, since their callers can't go on without a result.
 */
#include "host/signin_screen.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <system_error>
#include <thread>

#include "base/encoding.hpp"
#include "base/error.hpp"
#include "base/text.hpp"
#include "media/input_desktop.hpp"
#include "platform/files.hpp"
#include "platform/helper_program.hpp"
#include "platform/helper_service.hpp"
#include "platform/signin_files.hpp"

namespace zelto::host {
namespace {

/// Nothing also when it can't be read.
std::optional<SecretBytes> content_of(const std::filesystem::path& file, std::size_t limit) try {
  return platform::read_file(file, limit);
} catch (const platform::FileError&) {
  return std::nullopt;
}

bool is_file(const std::filesystem::path& file) {
  // Takes the error in place of an exception, so an unreadable path counts as no file.
  std::error_code unreadable;
  return std::filesystem::is_regular_file(file, unreadable);
}

/// False also when either can't be read.
bool files_differ(const std::filesystem::path& a, const std::filesystem::path& b) {
  constexpr std::size_t block_size = 262'144;
  std::ifstream one(a, std::ios::binary);
  std::ifstream other(b, std::ios::binary);
  if (!is_file(a) || !is_file(b) || !one || !other) return false;
  std::error_code unreadable;
  if (std::filesystem::file_size(a, unreadable) != std::filesystem::file_size(b, unreadable)) return true;
  std::string block(block_size, '\0');
  std::string other_block = block;
  do {
    one.read(block.data(), block_size);
    other.read(other_block.data(), block_size);
    // Comparing whole blocks also works for a short last read: the bytes behind it are left from
    // the previous round, in which both blocks were equal.
    if (one.gcount() != other.gcount() || block != other_block) return true;
  } while (one);
  return false;
}

}  // namespace

bool signin_screen_access_enabled() {
  // A readable status is enough by itself, whatever it says.
  return media::sign_in_host_mode() || is_file(platform::signin_settings_path()) || read_signin_host_status();
}

std::optional<wire::SigninStatus> read_signin_host_status() {
  const auto text = content_of(platform::signin_status_path(), 8'192);
  return text ? json::try_read<wire::SigninStatus>(*text) : std::nullopt;
}

bool session_active_marker_exists() {
  return is_file(platform::signin_session_marker_path());
}

bool signin_program_outdated() try {
  const std::filesystem::path helper = platform::helper_program_path();
  const std::filesystem::path installed = platform::installed_signin_program_path();
  // When the helper is the installed program itself there is nothing to compare.
  return helper != installed && files_differ(helper, installed);
} catch (const EngineError&) {
  return false;
}

PublicKey read_machine_identity_public_key() {
  constexpr std::size_t more_than_a_key = 1'024;
  const auto text = content_of(platform::machine_identity_public_key_path(), more_than_a_key);
  require(text && is_valid_utf8(as_text(*text)), "The sign-in screen identity was not created");
  // Trimmed first, so a line break at the end of the file does no harm.
  const auto key = decode_hex_pairs<std::tuple_size_v<PublicKey>>(trim(as_text(*text)));
  require(key && is_sound_public_key(*key), "The sign-in screen identity is invalid");
  return *key;
}

void request_ctrl_alt_del() {
  using namespace std::chrono_literals;
  constexpr const char* not_sent = "Ctrl+Alt+Del could not be sent";
  require(signin_screen_access_enabled(), "Ctrl+Alt+Del needs always-on access for this computer");
  std::error_code failure;
  // The service serves one after another, and may be starting.
  for (int attempt = 0; attempt < 20; ++attempt) {
    const platform::Knock knock = platform::ask_helper_service("sas\n", failure);
    // Only an absent service is worth another try. Any other answer is final, and asking again
    // after a success could send the keys twice. Twenty rounds of 100 ms allow it about two
    // seconds to start.
    if (knock != platform::Knock::nobody_there) return require(knock == platform::Knock::sent, not_sent);
    std::this_thread::sleep_for(100ms);
  }
  platform::append_signin_host_log(fmt::format("Ctrl+Alt+Del: helper unavailable ({})", failure.message()));
  throw EngineError(not_sent);
}

}  // namespace zelto::host
