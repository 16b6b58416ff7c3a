#include "upkeep/self_removal.hpp"

#include <fmt/format.h>

#include "account/identity_service.hpp"
#include "async/blocking.hpp"
#include "async/mutex.hpp"
#include "backend/input_checks.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"
#include "platform/files.hpp"

namespace zelto::upkeep {
namespace {

using backend::SelfRemoval;

/// Held while a request is saved, sent and deleted, so that the answer to an older one never deletes a newer one.
async::AsyncMutex& turn() {
  // Never destroyed: an application may end while an engine still sends.
  static auto& mutex = *new async::AsyncMutex;
  return mutex;
}

/// What the service puts together in the same way.
std::string self_removal_text(const SelfRemoval& removal) {
  return fmt::format("{}\n{}\n{}\n{}\n{}", deployment().labels.self_removal, removal.device.text(),
                     removal.connection_id, removal.generation, removal.issued_at);
}

void remove_request(const std::filesystem::path& file) {
  try {
    platform::remove_file(file);
  } catch (const platform::FileError&) {
    // Sent once more, it changes nothing.
  }
}

/// Only an answer for later leaves the request where it is.
RemovalQueueState settle(const std::filesystem::path& file, const tl::expected<bool, backend::SaasError>& answer) try {
  const RemovalQueueState state = classify_self_removal_reply(answer);
  if (state != RemovalQueueState::queued) remove_request(file);
  return state;
} catch (const EngineError&) {
  remove_request(file);
  throw;
}

async::Awaitable<RemovalQueueState> send(const std::filesystem::path& file, const SelfRemoval& removal) {
  const auto service = account::identity_service_settings();
  tl::expected<bool, backend::SaasError> answer;
  try {
    answer = co_await backend::rest_rpc(service->data, std::nullopt, "remote_device_self_remove",
                                        json::object({{"connection", removal.connection_id},
                                                      {"device", removal.device},
                                                      {"issued_at", removal.issued_at},
                                                      {"key_generation", removal.generation},
                                                      {"signature", backend::bytea_hex_literal(removal.signature)}}),
                                        backend::decode_json_bool);
  } catch (const backend::SaasError& refusal) {
    answer = tl::unexpected(refusal);
  }
  co_return co_await async::blocking([file, answer] { return settle(file, answer); });
}

}  // namespace

SelfRemoval build_self_removal(const session::RegistrationRef& registration, std::uint64_t issued_at,
                               account::IdentityCell& identity) {
  require(!registration.device.is_nil() && registration.generation != 0 &&
              backend::is_connection_id(registration.connection_id),
          "This computer has no Zelto Remote registration to remove");
  SelfRemoval removal{registration.device, registration.connection_id, registration.generation, issued_at};
  removal.signature = account::sign_device_self_removal(identity, self_removal_text(removal));
  return removal;
}

bool verify_self_removal(const SelfRemoval& removal, const PublicKey& key) {
  return verify_signature(key, as_bytes(self_removal_text(removal)), removal.signature);
}

async::Awaitable<RemovalQueueState> submit_self_removal(std::filesystem::path file, SelfRemoval removal) {
  const auto lock = co_await turn().lock();
  try {
    co_await async::blocking([file, text = json::write(removal)] { platform::replace_file(file, text.bytes()); });
  } catch (const platform::FileError&) {
    throw EngineError("The removal request could not be saved");
  }
  co_return co_await send(file, removal);
}

async::Awaitable<std::optional<RemovalQueueState>> flush_self_removal(std::filesystem::path file) {
  constexpr std::size_t longest_request = 4'096;
  const auto lock = co_await turn().lock();
  const auto text = co_await async::blocking([file]() -> std::optional<SecretBytes> {
    try {
      return platform::read_file(file, longest_request);
    } catch (const platform::FileError&) {
      return std::nullopt;
    }
  });
  if (!text) co_return std::nullopt;
  const auto removal = backend::try_decode(backend::decode_self_removal, *text);
  if (!removal) {
    co_await async::blocking([file] { remove_request(file); });
    co_return std::nullopt;
  }
  co_return co_await send(file, *removal);
}

}  // namespace zelto::upkeep
