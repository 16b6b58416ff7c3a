#pragma once

#include <gtest/gtest.h>

#include "async/runtime.hpp"
#include "backend/backend_client.hpp"
#include "backend/service_config.hpp"
#include "support/local_services.hpp"
#include "support/own_home.hpp"

namespace zelto::backend {

/// Tests against the local services.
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

  /// Spoils the next answer to that path. Nobody waits long for one that will not come.
  void spoil(std::string_view path, std::string_view fault) {
    services_.spoil(path, fault);
    const bool comes = fault.find("silent") == std::string_view::npos;
    client_.http = net::HttpClient({.time_limit = std::chrono::seconds(comes ? 10 : 1)});
  }

  const test::OwnHome home_;
  test::LocalServices services_;
  async::Runtime runtime_{{"test"}};
  BackendClient client_ = new_client();
};

/// In one word, for tables of cases.
template <class T>
std::string tell(const BackendResult<T>& result) {
  if (result) return "answered";
  return result.error() == BackendFailure::refused ? "refused" : "unreachable";
}

}  // namespace zelto::backend
