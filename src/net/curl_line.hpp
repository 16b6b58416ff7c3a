#pragma once

#include <curl/curl.h>

#include <map>
#include <memory>
#include <optional>

#include "async/awaitable.hpp"
#include "base/clock.hpp"

namespace zelto::net {

/// Carries one transfer after another and keeps its connections in between. It has no thread of its own: a transfer
/// moves while its task waits in `advance`.
class CurlLine {
public:
  CurlLine();
  CurlLine(const CurlLine&) = delete;
  CurlLine& operator=(const CurlLine&) = delete;
  ~CurlLine();

  /// For the settings of the next transfer.
  CURL* easy() const { return easy_.get(); }

  void start();

  /// Waits until the network or the clock has something for the transfer, but not beyond `deadline`; then lets it go
  /// on.
  async::Awaitable<> advance(Instant deadline);

  /// How the transfer ended; nothing while it runs.
  std::optional<CURLcode> result() const { return result_; }

  /// Ends the transfer at once, wherever it is.
  void stop();

  /// True when the other side has closed the connection that the last transfer left, or said something on it.
  bool was_left() const { return news_on_kept() != 0; }

  /// True when the other side had ended the kept connection before it could hear the transfer out.
  bool was_unheard() const { return was_unheard_; }

  /// For whoever watches the TLS of the transfer, whose connection lives as long as the line.
  void note_refusal() { was_refused_ = true; }
  bool was_refused() const { return was_refused_; }

private:
  template <auto cleanup>
  struct Cleanup {
    template <class Handle>
    void operator()(Handle* handle) const {
      cleanup(handle);
    }
  };

  static int watch(CURL*, curl_socket_t socket, int what, void* self, void*);
  async::Awaitable<> wait(Instant deadline);
  short news_on_kept() const;

  // Declared first: closing still reports here.
  std::map<curl_socket_t, int> sockets_;  // what curl wants to hear of each
  bool was_refused_ = false;
  bool was_unheard_ = false;

  std::unique_ptr<CURLM, Cleanup<curl_multi_cleanup>> multi_;
  std::unique_ptr<CURL, Cleanup<curl_easy_cleanup>> easy_;
  std::optional<CURLcode> result_;
  curl_socket_t kept_ = CURL_SOCKET_BAD;
};

}  // namespace zelto::net
