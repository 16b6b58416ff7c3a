#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "async/runtime.hpp"
#include "base/json.hpp"
#include "net/http_client.hpp"

namespace zelto::test {

/// The stand-ins of the remote services, running beside a test in a network of its own. Make it before anything that
/// starts threads: they would stay in the network of the computer.
class LocalServices {
public:
  LocalServices();
  ~LocalServices();
  LocalServices(const LocalServices&) = delete;
  LocalServices& operator=(const LocalServices&) = delete;

  /// One of the commands that the services keep for tests, by its name.
  json::Value control(std::string_view name, const json::Value& arguments = json::object({}));

  /// Spoils the next answer to that path by a fault such as `{"status":503}`; tests/services/origin.mjs knows them all.
  void spoil(std::string_view path, std::string_view fault);

  /// An access token of the person with that address, who has to be in tests/services/seed.json.
  SecretText token_of(std::string_view email);

  /// What was asked since the last call, each request as the text it came in.
  std::vector<std::string> requests();

private:
  class Program;

  struct Network {
    Network();
  };

  Network network_;  // first: the threads and the program below belong there
  async::Runtime runtime_{{.name = "test-control"}};
  net::HttpClient client_{{.time_limit = std::chrono::seconds(10)}};
  std::unique_ptr<Program> program_;
};

}  // namespace zelto::test
