#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tl/expected.hpp>
#include <utility>
#include <vector>

#include "backend/record_codec.hpp"
#include "backend/service_error.hpp"
#include "net/http_client.hpp"

namespace zelto::backend {

/// The way to the identity service and the data service, which share one address. Whoever asks brings the access token
/// of the person for whom.
struct BackendClient {
  net::Url base_url;
  SecretText api_key;  // everybody's; it goes with every request
  net::HttpClient http;
};

/// The most bytes of a list that grows with a company or with the operator's customers: some 60,000 computers.
inline constexpr std::size_t largest_list = 33'554'432;

/// Nothing unless the address is a plain HTTPS origin and the key may be known to everybody.
std::optional<BackendClient> new_backend_client(net::Url base_url, SecretText api_key);

/// One request of ours. It only refers to what the caller holds, as all calls here do: await them, never spawn them.
struct BackendRequest {
  std::string_view path;
  std::string_view bearer;               // empty: nobody's
  std::optional<json::Value> body = {};  // with one it is a POST
  bool posts_nothing = false;            // a POST without a body
  std::string_view accept = {};
  std::size_t largest_answer = 65'536;
};

async::Awaitable<net::HttpResult<net::HttpAnswer>> send_to_backend(const BackendClient& client, BackendRequest request);

inline std::string procedure_path(std::string_view name) {
  return std::string("/rest/v1/rpc/").append(name);
}

/// Asks the data service for one object instead of a list.
inline constexpr std::string_view accept_one_object = "application/vnd.pgrst.object+json";

// Questions whose failures have no words of their own: the caller chooses the sentence.

enum class BackendFailure {
  refused,      // the answer was no, or nothing that could be used
  unreachable,  // the service could not be asked; later it may answer
};

template <class T>
using BackendResult = tl::expected<T, BackendFailure>;

inline constexpr tl::unexpected<BackendFailure> refused(BackendFailure::refused);

using zelto::require;

/// The answer; without one the operation ends with this sentence.
template <class T>
T require(BackendResult<T> answer, std::string_view sentence) {
  if (!answer) throw EngineError(std::string(sentence));
  return *std::move(answer);
}

/// The body of an answer that is a success.
async::Awaitable<BackendResult<SecretText>> read_backend_body(net::HttpResult<net::HttpAnswer> answer);

template <class T>
async::Awaitable<BackendResult<T>> read_backend_json(net::HttpResult<net::HttpAnswer> answer, Decoder<T> decode) {
  const BackendResult<SecretText> body = co_await read_backend_body(std::move(answer));
  if (!body) co_return tl::unexpected(body.error());
  std::optional<T> value = try_decode(decode, body->bytes());
  if (!value) co_return refused;
  co_return *std::move(value);
}

template <class T>
async::Awaitable<BackendResult<T>> get_backend_json(const BackendClient& client, std::string_view path,
                                                    std::string_view token, Decoder<T> decode,
                                                    std::size_t largest_answer = 65'536) {
  co_return co_await read_backend_json(
      co_await send_to_backend(client, {.path = path, .bearer = token, .largest_answer = largest_answer}), decode);
}

/// Calls a procedure of the data service.
template <class T>
async::Awaitable<BackendResult<T>> post_backend_json(const BackendClient& client, std::string_view procedure,
                                                     std::string_view token, json::Value arguments, Decoder<T> decode,
                                                     std::string_view accept = {}) {
  const std::string path = procedure_path(procedure);
  co_return co_await read_backend_json(
      co_await send_to_backend(client, {.path = path, .bearer = token, .body = std::move(arguments), .accept = accept}),
      decode);
}

/// For questions that have exactly one answer, or none that counts.
template <class T>
BackendResult<T> only_row(BackendResult<std::vector<T>> rows) {
  if (!rows) return tl::unexpected(rows.error());
  if (rows->size() != 1) return refused;
  return std::move(rows->front());
}

// Calls of the data service's procedures whose failures a person reads.

struct ProcedureAnswer {
  std::uint16_t status;
  SecretText body;
  bool is_success() const { return status >= 200 && status < 300; }
};

/// Nothing when there was no answer, or a larger one. The body counts with every status.
async::Awaitable<std::optional<ProcedureAnswer>> call_procedure(const BackendClient& client, std::string_view bearer,
                                                                std::string_view name, json::Value arguments,
                                                                std::size_t largest_answer);

/// Calls a procedure of the company administration. Throws `SaasError`.
template <class T>
async::Awaitable<T> rest_rpc(const BackendClient& client, std::optional<std::string_view> token, std::string_view name,
                             json::Value arguments, Decoder<T> decode, std::optional<std::size_t> largest_answer = {}) {
  const auto answer = co_await call_procedure(client, token.value_or(client.api_key), name, std::move(arguments),
                                              largest_answer.value_or(1'048'576));
  if (!answer) throw saas_unavailable_error();
  if (!answer->is_success()) throw saas_refusal(answer->status, answer->body.bytes());
  std::optional<T> value = try_decode(decode, answer->body.bytes());
  if (!value) throw saas_unavailable_error();
  co_return *std::move(value);
}

/// Calls a procedure of the device administration. Throws `AdminError`.
template <class T>
async::Awaitable<T> admin_rpc(const BackendClient& client, std::string_view token, std::string_view name,
                              json::Value arguments, Decoder<T> decode,
                              std::optional<std::size_t> largest_answer = {}) {
  const auto answer =
      co_await call_procedure(client, token, name, std::move(arguments), largest_answer.value_or(4'194'304));
  if (!answer) throw admin_offline_error();
  if (!answer->is_success()) throw admin_refusal(answer->status, answer->body.bytes());
  std::optional<T> value = try_decode(decode, answer->body.bytes());
  if (!value) throw AdminError(answer->status, "refused", "Unexpected answer from the service");
  co_return *std::move(value);
}

}  // namespace zelto::backend
