#pragma once

#include <gtest/gtest.h>

#include "async/runtime.hpp"
#include "backend/backend_client.hpp"
#include "backend/service_config.hpp"
#include "support/local_services.hpp"

namespace zelto::backend {

/// Tests against the local services, with a client that is less patient than the real one.
class ServiceTest : public testing::Test {
protected:
  static BackendClient new_client() {
    const ServiceConfig config = built_in_service_config();
    return *new_backend_client(*net::Url::parse(config.identity_url), SecretText(config.public_key));
  }

  template <class T>
  T run(async::Awaitable<T> body) {
    return runtime_.spawn(std::move(body)).wait().value();
  }

  /// Spoils the next answer to that path.
  void spoil(std::string_view path, std::string_view fault) {
    json::Value arguments = json::read<json::Value>(fault);
    arguments.object()->emplace("path", path);
    services_.control("fault", arguments);
  }

  test::LocalServices services_;
  async::Runtime runtime_{{"test"}};
  BackendClient client_ = [] {
    BackendClient client = new_client();
    client.http = net::HttpClient({.time_limit = std::chrono::milliseconds(500)});
    return client;
  }();
};

/// In one word, for tables of cases.
template <class T>
std::string tell(const BackendResult<T>& result) {
  if (result) return "answered";
  return result.error() == BackendFailure::refused ? "refused" : "unreachable";
}

}  // namespace zelto::backend
