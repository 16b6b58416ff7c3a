/*
 * Runs a Node.js program as a child in a network of the test's own and speaks to it over HTTP. The
 * members are made in a fixed order: first the network and the environment, then the runtime and
 * the client, and last the program, which inherits both. Its constructor returns once the child
 * has written a first byte. From then on `control` sends commands below `/test/`, and the other
 * methods wrap it.
 */
#include "support/local_services.hpp"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

#include "base/deployment.hpp"
#include "support/own_network.hpp"

namespace zelto::test {
namespace {

/// A pipe that no other program inherits.
struct Pipe {
  Pipe() {
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
  }
  ~Pipe() {
    close_end(0);
    close_end(1);
  }
  void close_end(int end) {
    // The -1 marks the end as closed, so a second call, such as the destructor's, does nothing.
    if (ends[end] >= 0) close(std::exchange(ends[end], -1));
  }
  int ends[2];
};

}  // namespace

/// The Node.js program that plays the services. It also ends when this process does, however that happens.
class LocalServices::Program {
public:
  Program() {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // Nothing is written to this pipe. Its other end is held here, so the child's input ends when
    // this process does.
    posix_spawn_file_actions_adddup2(&actions, input_.ends[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, output_.ends[1], STDOUT_FILENO);
    std::string words[] = {"node", "--use-openssl-ca", ZELTO_TEST_SERVICES "/main.mjs", "--attached"};
    char* const arguments[] = {words[0].data(), words[1].data(), words[2].data(), words[3].data(), nullptr};
    const int result = posix_spawnp(&id_, "node", &actions, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&actions);
    if (result != 0) throw std::runtime_error("Node.js does not start");
    // With this copy open, the read below would hang if the child died early. Without it, `read`
    // gives 0 and the start fails.
    output_.close_end(1);
    char word;
    if (read(output_.ends[0], &word, 1) != 1) throw std::runtime_error("the local services do not start");
  }

  ~Program() {
    kill(id_, SIGKILL);
    waitpid(id_, nullptr, 0);
  }

private:
  Pipe input_;
  Pipe output_;
  pid_t id_ = 0;
};

LocalServices::Network::Network() {
  enter_own_network();
  // The child is started later with `environ`, so it sees these changes too.
  setenv("SSL_CERT_FILE", ZELTO_TEST_SERVICES "/certificates/localhost.pem", 1);
  for (const char* name : {"SSL_CERT_DIR", "http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"}) {
    unsetenv(name);
  }
}

LocalServices::LocalServices() : program_(std::make_unique<Program>()) {}
LocalServices::~LocalServices() = default;

json::Value LocalServices::control(std::string_view name, const json::Value& arguments) {
  const std::string path = "/test/" + std::string(name);
  // Captures nothing and takes both by value: parameters live in the coroutine's frame, while
  // captures would live in the lambda.
  const auto ask = [](net::HttpClient client, net::HttpRequest request) -> async::Awaitable<SecretText> {
    auto answer = co_await client.send(std::move(request));
    if (!answer || !answer->is_success()) throw std::runtime_error("the local services refuse");
    co_return (co_await answer->body()).value();
  };
  const auto config = json::read<json::Value>(deployment().service_config);
  const auto url = net::Url::parse(*config["identity_url"].text())->resolve(path);
  net::HttpRequest request{.url = *url, .json = json::write(arguments), .largest_answer = 100'000'000};
  return json::read<json::Value>(runtime_.spawn(ask(client_, std::move(request))).wait().value().view());
}

// `fault` has to be a JSON object, which gets the path as one more entry: `{"status":503}` for
// `/a` is sent with `"path":"/a"` beside the status.
void LocalServices::spoil(std::string_view path, std::string_view fault) {
  auto arguments = json::read<json::Value>(fault);
  arguments.object()->emplace("path", path);
  control("fault", arguments);
}

SecretText LocalServices::token_of(std::string_view email) {
  return SecretText(*control("token", json::object({{"email", email}})).text());
}

std::vector<std::string> LocalServices::requests() {
  return json::from_value<std::vector<std::string>>(control("requests"));
}

}  // namespace zelto::test
