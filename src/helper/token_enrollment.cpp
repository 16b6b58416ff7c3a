#include "helper/token_enrollment.hpp"

#include "backend/input_checks.hpp"

namespace zelto::helper {
namespace {

struct RolloutEnrollment {
  Uuid device_id;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;
  Uuid profile;
  Uuid tenant;
};
constexpr auto json_record(json::Tag<RolloutEnrollment>) {
  using T = RolloutEnrollment;
  return json::record(json::field("device_id", &T::device_id), json::field("connection_id", &T::connection_id),
                      json::field("generation", &T::generation), json::field("profile", &T::profile),
                      json::field("tenant", &T::tenant));
}

constexpr backend::Decoder<RolloutEnrollment> decode_rollout_enrollment = json::read;

}  // namespace

async::Awaitable<backend::BackendResult<wire::SigninSettings>> enroll_with_deploy_token(
    const backend::BackendClient& client, std::string_view token, std::string_view device_name,
    std::string_view device_os, const PublicKey& key) {
  const auto answer =
      co_await backend::post_backend_json(client, "remote_enroll_with_token", client.api_key,
                                          json::object({{"device_name", device_name},
                                                        {"device_os", device_os},
                                                        {"key_material", backend::bytea_hex_literal(key)},
                                                        {"token", token}}),
                                          decode_rollout_enrollment, backend::accept_one_object);
  if (!answer) co_return tl::unexpected(answer.error());
  const wire::SigninSettings settings{.device = answer->device_id,
                                      .profile = answer->profile,
                                      .tenant = answer->tenant,
                                      .connection_id = answer->connection_id,
                                      .generation = answer->generation,
                                      .control = true};
  if (!settings.is_valid()) co_return backend::refused;
  co_return settings;
}

}  // namespace zelto::helper
