#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <tl/expected.hpp>
#include <utility>
#include <vector>

#include "async/awaitable.hpp"
#include "base/clock.hpp"
#include "base/secret.hpp"
#include "net/url.hpp"

namespace zelto::net {

/// Why there is no answer, or not all of it.
enum class HttpFailure {
  unsendable,  // an address or a header that cannot be sent
  no_address,  // the host's name is unknown, or nobody could say
  no_connection,
  no_trust,  // TLS failed, or the certificate is none of ours
  timed_out,
  cut,  // the connection broke, or what came was not HTTP
  too_large,
};

/// True when the way to the service failed: asking again may help.
constexpr bool is_transient_network_error(HttpFailure failure) {
  return failure == HttpFailure::no_address || failure == HttpFailure::no_connection ||
         failure == HttpFailure::timed_out || failure == HttpFailure::cut;
}

template <class T>
using HttpResult = tl::expected<T, HttpFailure>;

struct HttpSettings {
  Duration time_limit;  // from the first step towards a connection to the last byte of the body
  std::optional<Duration> connect_limit = {};
  bool https_only = true;
  bool loopback_directly = false;  // asks this computer itself without the proxy that the environment names
};

struct HttpRequest {
  Url url;
  std::vector<std::pair<std::string_view, SecretText>> headers = {};
  std::optional<SecretText> json = {};  // the body of a POST, which may be empty; without one it is a GET
  std::size_t largest_answer = 65'536;  // bytes of its body
  Duration time_for_body = {};          // beyond the time limit, once the answer has begun
};

/// An answer whose body has still to come. Dropping it ends the transfer.
class HttpAnswer {
public:
  int status() const;
  bool is_success() const { return status() >= 200 && status() < 300; }

  /// The length of the body, if the service told it.
  std::optional<std::uint64_t> length() const;

  /// What time it is there, in seconds since 1970, if the service has just told it.
  std::optional<std::uint64_t> date() const;

  /// The whole body.
  async::Awaitable<HttpResult<SecretText>> body();

  /// What came since the last call; empty at the end. For bodies that should not stand in memory.
  async::Awaitable<HttpResult<SecretText>> next_piece();

private:
  friend class HttpClient;
  class Transfer;
  explicit HttpAnswer(std::shared_ptr<Transfer> transfer) : transfer_(std::move(transfer)) {}
  std::shared_ptr<Transfer> transfer_;
};

/// Asks web services. It follows no redirects, repeats nothing that may have been heard, and takes no compressed
/// answers. Connections are kept for the next request; copies of a client share them. Aborting the task that asks ends
/// the request at once.
class HttpClient {
public:
  explicit HttpClient(const HttpSettings& settings);

  /// Returns when the status is known.
  async::Awaitable<HttpResult<HttpAnswer>> send(HttpRequest request) const;

private:
  friend class HttpAnswer;
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace zelto::net
