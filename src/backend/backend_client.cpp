#include "backend/backend_client.hpp"

#include "backend/service_address.hpp"
#include "net/http_status.hpp"

namespace zelto::backend {
namespace {

BackendFailure failure_of(net::HttpFailure failure) {
  const bool was_said = failure == net::HttpFailure::unsendable || failure == net::HttpFailure::too_large;
  return was_said ? BackendFailure::refused : BackendFailure::unreachable;
}

}  // namespace

std::optional<BackendClient> new_backend_client(net::Url base_url, SecretText api_key) {
  if (!is_https_origin(base_url) || !is_public_service_key(api_key)) return std::nullopt;
  return BackendClient{std::move(base_url), std::move(api_key),
                       net::HttpClient({.time_limit = std::chrono::seconds(4)})};
}

async::Awaitable<net::HttpResult<net::HttpAnswer>> send_to_backend(const BackendClient& client,
                                                                   BackendRequest request) {
  const auto url = client.base_url.resolve(request.path);
  if (!url) co_return tl::unexpected(net::HttpFailure::unsendable);
  // The report of a large company takes its time on a slow line.
  const std::chrono::seconds time_for_body(request.largest_answer / 1'000'000);
  net::HttpRequest message{.url = *url, .largest_answer = request.largest_answer, .time_for_body = time_for_body};
  message.headers.emplace_back("apikey", client.api_key);
  if (!request.bearer.empty()) {
    SecretText authorization("Bearer ");
    authorization += request.bearer;
    message.headers.emplace_back("Authorization", std::move(authorization));
  }
  if (!request.accept.empty()) message.headers.emplace_back("Accept", request.accept);
  if (request.posts_nothing) message.json.emplace();
  if (request.body) message.json = json::write(*request.body);
  co_return co_await client.http.send(std::move(message));
}

async::Awaitable<BackendResult<SecretText>> read_backend_body(net::HttpResult<net::HttpAnswer> answer) {
  if (!answer) co_return tl::unexpected(failure_of(answer.error()));
  if (!answer->is_success()) {
    co_return tl::unexpected(net::is_passing(answer->status()) ? BackendFailure::unreachable : BackendFailure::refused);
  }
  co_return (co_await answer->body()).map_error(failure_of);
}

async::Awaitable<std::optional<ProcedureAnswer>> call_procedure(const BackendClient& client, std::string_view bearer,
                                                                std::string_view name, json::Value arguments,
                                                                std::size_t largest_answer) {
  const std::string path = procedure_path(name);
  auto answer = co_await send_to_backend(
      client, {.path = path, .bearer = bearer, .body = std::move(arguments), .largest_answer = largest_answer});
  if (!answer) co_return std::nullopt;
  auto body = co_await answer->body();
  if (!body) co_return std::nullopt;
  co_return ProcedureAnswer{static_cast<std::uint16_t>(answer->status()), *std::move(body)};
}

}  // namespace zelto::backend
