#pragma once

#include <memory>
#include <optional>
#include <string>

#include "backend/backend_client.hpp"
#include "backend/identity_records.hpp"
#include "base/error.hpp"

namespace zelto::account {

/// Where and how people sign in.
struct IdentityService {
  backend::BackendClient identity;
  backend::BackendClient data;  // of the data service under the same address, with less patience
  std::string oauth_provider;
  std::optional<std::string> sso_domain;
};

std::shared_ptr<const IdentityService> identity_service_settings();

/// The body of an answer that is a success, and what time came with it. Every other outcome ends the operation with its
/// sentence.
async::Awaitable<SecretText> ask_identity_service(const IdentityService& service, backend::BackendRequest request,
                                                  std::optional<std::uint64_t>* date = nullptr);

constexpr const char* invalid_response = "Identity service returned an invalid response";

/// One call of the identity service. Like all requests it only refers to what the caller holds.
template <class T>
async::Awaitable<T> identity_request(const IdentityService& service, backend::BackendRequest request,
                                     backend::Decoder<T> decode) {
  const SecretText body = co_await ask_identity_service(service, std::move(request));
  co_return require(backend::try_decode(decode, body.bytes()), invalid_response);
}

/// A call that gives new tokens, which are fit for use.
async::Awaitable<backend::Tokens> request_tokens(const IdentityService& service, backend::BackendRequest request);

}  // namespace zelto::account
