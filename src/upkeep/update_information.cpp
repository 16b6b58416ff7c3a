/*
 * Asks the store for the manifest of one channel and target and returns it once its signature and
 * contents have been verified. Connection trouble and a useless document end in different
 * messages.
 */
#include "upkeep/update_information.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "base/deployment.hpp"
#include "base/error.hpp"
#include "base/text.hpp"
#include "net/http_client.hpp"

namespace zelto::upkeep {
namespace {

// The name becomes a part of the URL's path, hence no slash, dot or capital: `beta-2` fits, `a/b`
// does not.
bool is_channel(std::string_view text) {
  const auto fits = [](char c) { return (c >= 'a' && c <= 'z') || is_ascii_digit(c) || c == '-'; };
  return !text.empty() && text.size() <= 20 && std::ranges::all_of(text, fits);
}

}  // namespace

std::string update_channel() {
  const char* chosen = std::getenv("ZELTO_UPDATE_CHANNEL");
  return chosen != nullptr && is_channel(chosen) ? chosen : "stable";
}

async::Awaitable<UpdateManifest> fetch_update_information(UpdateTarget target) {
  constexpr const char* unavailable = "Update check unavailable";
  const std::string channel = update_channel();
  const auto url = net::Url::parse(
      fmt::format("{}/{}/{}-{}/latest.json", deployment().update_store, channel, target.platform, target.architecture));
  const net::HttpClient client({.time_limit = std::chrono::seconds(15)});
  auto answer = co_await client.send({.url = require(url, unavailable), .largest_answer = 8'192});
  // A status such as 302 passes, and its body is judged like any other.
  require(answer && answer->status() < 400, unavailable);
  const auto document = co_await answer->body();
  if (!document) {
    // An answer of 8,193 bytes did arrive, so the document is at fault; a broken connection says
    // nothing about it.
    const bool is_complete = document.error() == net::HttpFailure::too_large;
    throw EngineError(is_complete ? "The update information is invalid" : unavailable);
  }
  const PublicKey& key = deployment().update_key;
  require(is_sound_public_key(key), "The update key is invalid");
  // Uses the channel that was read before the request, so address and check agree.
  co_return verify_update_information(document->bytes(), channel, key, target);
}

std::string update_download_url(const UpdateManifest& manifest) {
  return deployment().update_store + "/" + manifest.file;
}

}  // namespace zelto::upkeep
