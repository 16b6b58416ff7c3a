#include "account/sign_in_options.hpp"

#include "backend/backend_client.hpp"
#include "backend/input_checks.hpp"
#include "backend/service_config.hpp"

namespace zelto::account {
namespace {

backend::BackendClient identity_service_client() {
  const backend::ServiceConfig config = backend::built_in_service_config();
  return {require(net::Url::parse(config.identity_url), "Invalid identity service configuration"),
          SecretText(config.public_key), net::HttpClient({.time_limit = std::chrono::seconds(10)})};
}

bool is_like_email(std::string_view text) {
  constexpr std::size_t longest = 254;
  return text.size() <= longest && text.find('@') != std::string_view::npos && !backend::has_control_characters(text);
}

}  // namespace

async::Awaitable<json::Value> fetch_sign_in_options(SecretText identifier) {
  require(is_like_email(identifier), "Enter an e-mail address");
  const backend::BackendClient client = identity_service_client();
  const auto answer = co_await backend::read_backend_json(
      co_await send_to_backend(client, {.path = "/rest/v1/rpc/remote_saas_sign_in_options",
                                        .bearer = client.api_key,
                                        .body = json::object({{"identifier", identifier}}),
                                        .largest_answer = 1'048'576}),
      backend::decode_json_value_list);
  require(answer.has_value(), "The sign-in options could not be read");
  if (answer->empty()) co_return json::Value();
  const json::Value& first = answer->front();
  const json::Value* const require_mfa = first.find("require_mfa");
  co_return json::object({{"company", first["company"]},
                          {"methods", first["methods"]},
                          {"require_mfa", require_mfa ? *require_mfa : json::Value(false)}});
}

}  // namespace zelto::account
