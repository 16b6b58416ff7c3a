#include "registration/computer/rapid_assist_registration.hpp"

#include <chrono>

#include "backend/backend_client.hpp"
#include "backend/input_checks.hpp"
#include "backend/service_config.hpp"
#include "base/error.hpp"
#include "base/readable_text.hpp"
#include "base/text.hpp"

namespace zelto::registration {
namespace {

backend::BackendClient new_client() {
  const backend::ServiceConfig config = backend::built_in_service_config();
  auto url = require(net::Url::parse(config.identity_url), "Invalid identity service configuration");
  auto client = require(backend::new_backend_client(std::move(url), SecretText(config.public_key)),
                        "Cannot initialize Rapid Assist connection");
  client.http = net::HttpClient({.time_limit = std::chrono::seconds(15)});
  return client;
}

/// What people will read beside the number.
std::string shown_name(std::string_view name) {
  const std::string shown = readable_text(trim(name), 60);
  return shown.empty() ? "Rapid Assist computer" : shown;
}

std::optional<backend::DeviceEnrollment> enrollment_of(const backend::QuickRegistration& answer, const PublicKey& key) {
  if (!answer.device_id || !answer.generation || !answer.profile || !answer.tenant) return std::nullopt;
  return backend::DeviceEnrollment{.identity = {.profile = *answer.profile, .organization = answer.tenant},
                                   .device = *answer.device_id,
                                   .generation = *answer.generation,
                                   .connection_id = answer.connection_id,
                                   .key = key};
}

}  // namespace

async::Awaitable<RapidAssistHost> register_rapid_assist_host(std::string device_name,
                                                             std::shared_ptr<account::IdentityCell> identity) {
  const PublicKey key = account::current_device_identity(*identity).public_key();
  const backend::BackendClient client = new_client();
  auto answer =
      co_await send_to_backend(client, {.path = backend::procedure_path("remote_quick_phone_register"),
                                        .bearer = client.api_key,
                                        .body = json::object({{"device_name", shown_name(device_name)},
                                                              {"key_material", backend::bytea_hex_literal(key)}}),
                                        .accept = backend::accept_one_object});
  require(answer.has_value(), "The Zelto service cannot be reached");
  require(answer->is_success(), "The Zelto service could not issue a Rapid Assist ID");
  const auto body = co_await answer->body();
  const auto registration =
      body ? backend::try_decode(backend::decode_quick_registration, body->bytes()) : std::nullopt;
  require(registration.has_value(), "Unexpected Rapid Assist registration response");
  require(backend::is_connection_id(registration->connection_id), "Invalid Rapid Assist connection ID");
  co_return RapidAssistHost{registration->connection_id, enrollment_of(*registration, key)};
}

}  // namespace zelto::registration
