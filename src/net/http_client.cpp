#include "net/http_client.hpp"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>

#include "async/open_socket.hpp"
#include "net/curl_line.hpp"
#include "net/tls_roots.hpp"

namespace zelto::net {
namespace {

HttpFailure failure_of(CURLcode result) {
  switch (result) {
    case CURLE_UNSUPPORTED_PROTOCOL:
    case CURLE_URL_MALFORMAT:
      return HttpFailure::unsendable;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
      return HttpFailure::no_address;
    case CURLE_COULDNT_CONNECT:
      return HttpFailure::no_connection;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_PEER_FAILED_VERIFICATION:
      return HttpFailure::no_trust;
    case CURLE_OPERATION_TIMEDOUT:
      return HttpFailure::timed_out;
    default:
      return HttpFailure::cut;
  }
}

/// Header lines as curl takes them. It makes copies, which carry tokens.
class HeaderLines {
public:
  HeaderLines() = default;
  HeaderLines(const HeaderLines&) = delete;
  HeaderLines& operator=(const HeaderLines&) = delete;
  ~HeaderLines() {
    for (curl_slist* line = first_; line != nullptr; line = line->next) wipe(line->data, std::strlen(line->data));
    curl_slist_free_all(first_);
  }

  void add(std::string_view name, std::string_view value) {
    SecretText line(name);
    line += ":";
    if (!value.empty()) line += " ";
    line += value;
    line.push_back('\0');
    curl_slist* const first = curl_slist_append(first_, line.view().data());
    if (first == nullptr) throw std::bad_alloc();
    first_ = first;
  }

  curl_slist* get() const { return first_; }

private:
  curl_slist* first_ = nullptr;
};

bool is_header_value(std::string_view value) {
  return std::ranges::all_of(value,
                             [](char c) { return c == '\t' || (static_cast<unsigned char>(c) >= 0x20 && c != 0x7f); });
}

long milliseconds(Duration duration) {
  return static_cast<long>(std::chrono::ceil<std::chrono::milliseconds>(duration).count());
}

}  // namespace

/// The lines that no request uses at the moment.
struct HttpClient::State {
  explicit State(const HttpSettings& settings) : settings(settings) {}

  /// Services close their end after a while, and while this computer sleeps nobody tells it.
  static constexpr Duration longest_rest = std::chrono::seconds(30);

  struct RestingLine {
    std::unique_ptr<CurlLine> line;
    BootInstant since;
  };

  std::unique_ptr<CurlLine> take_line() {
    const std::lock_guard lock(mutex);
    // curl takes it for a sign of life when a service says good-bye before it closes its end.
    std::erase_if(resting, [now = BootClock::now()](const RestingLine& each) {
      return now - each.since > longest_rest || each.line->was_left();
    });
    if (resting.empty()) return std::make_unique<CurlLine>();
    auto line = std::move(resting.back().line);
    resting.pop_back();
    return line;
  }

  void put_line(std::unique_ptr<CurlLine> line) {
    const std::lock_guard lock(mutex);
    resting.push_back({std::move(line), BootClock::now()});
  }

  const HttpSettings settings;
  std::mutex mutex;
  std::vector<RestingLine> resting;
};

class HttpAnswer::Transfer {
public:
  Transfer(std::shared_ptr<HttpClient::State> client, HttpRequest request)
      : client_(std::move(client)), request_(std::move(request)), line_(client_->take_line()) {
    set_up();
    line_->start();
  }
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;
  ~Transfer() {
    line_->stop();
    curl_easy_reset(line_->easy());
    client_->put_line(std::move(line_));
  }

  int status() const { return status_; }
  std::optional<std::uint64_t> length() const { return length_; }
  std::optional<std::uint64_t> date() const {
    // An answer tells an old time that has waited while this computer slept, or stood still as virtual ones do: their
    // boot clock does not notice it.
    const bool is_new = BootClock::now() - sent_at_ <= std::chrono::seconds(10) && unix_seconds() - sent_time_ <= 10;
    return is_new ? date_ : std::nullopt;
  }

  async::Awaitable<HttpResult<void>> wait_for_status() {
    while (status_ == 0 && !is_over()) co_await advance();
    if (status_ == 0) co_return tl::unexpected(failure());
    co_return HttpResult<void>();
  }

  async::Awaitable<HttpResult<SecretText>> wait_for_body() {
    while (!is_over()) co_await advance();
    co_return take_received();
  }

  async::Awaitable<HttpResult<SecretText>> wait_for_piece() {
    while (received_.empty() && !is_over()) co_await advance();
    co_return take_received();
  }

private:
  bool is_over() const { return failure_ || line_->result(); }

  HttpFailure failure() const {
    if (failure_) return *failure_;
    // curl has one result for a refusal and for a connection that broke before TLS stood.
    if (line_->result() == CURLE_SSL_CONNECT_ERROR && !line_->was_refused()) return HttpFailure::cut;
    return failure_of(*line_->result());
  }

  HttpResult<SecretText> take_received() {
    if (failure_ || line_->result().value_or(CURLE_OK) != CURLE_OK) return tl::unexpected(failure());
    return std::exchange(received_, {});
  }

  /// curl keeps the time, too, but forgets a limit when something else happens in the last millisecond before it.
  async::Awaitable<> advance() {
    co_await line_->advance(deadline());
    if (!is_over() && SteadyClock::now() >= deadline()) failure_ = HttpFailure::timed_out;
  }

  Instant deadline() const {
    const HttpSettings& settings = client_->settings;
    const Duration limit = requested_ ? settings.time_limit : settings.connect_limit.value_or(settings.time_limit);
    return start_ + std::min(limit, settings.time_limit) + (status_ == 0 ? Duration() : request_.time_for_body);
  }

  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(line_->easy(), option, value);
  }

  void set_up() {
    const HttpSettings& settings = client_->settings;
    SecretText address(request_.url.text());
    address.push_back('\0');
    set(CURLOPT_URL, address.view().data());
    set(CURLOPT_PATH_AS_IS, 1L);
    set(CURLOPT_PROTOCOLS_STR, settings.https_only ? "https" : "https,http");
    if (settings.loopback_directly && request_.url.is_loopback()) set(CURLOPT_PROXY, "");
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_OPENSOCKETFUNCTION, &Transfer::open_socket);

    set(CURLOPT_TIMEOUT_MS, milliseconds(settings.time_limit + request_.time_for_body));
    if (settings.connect_limit) set(CURLOPT_CONNECTTIMEOUT_MS, milliseconds(*settings.connect_limit));
    set(CURLOPT_QUICK_EXIT, 1L);  // or the end of a request waits for a name service that does not answer

    set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2});
    set(CURLOPT_CAINFO, nullptr);
    set(CURLOPT_CAPATH, nullptr);
    set(CURLOPT_SSL_CTX_FUNCTION, &Transfer::prepare_tls);
    set(CURLOPT_SSL_CTX_DATA, line_.get());

    lines_.add("Accept", "");  // curl would send these two by itself
    lines_.add("Expect", "");
    for (const auto& [name, value] : request_.headers) lines_.add(name, value);
    if (request_.json) {
      lines_.add("Content-Type", request_.json->empty() ? "" : "application/json");
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.json->size()));
      set(CURLOPT_POSTFIELDS, request_.json->view().data());
    }
    set(CURLOPT_HTTPHEADER, lines_.get());

    set(CURLOPT_PREREQFUNCTION, &Transfer::on_request);
    set(CURLOPT_PREREQDATA, this);
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_HEADERFUNCTION, &Transfer::on_header);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &Transfer::on_body);
    set(CURLOPT_WRITEDATA, this);
  }

  static curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) {
    boost::system::error_code error;
    return async::new_system_socket(address->family, address->socktype, address->protocol, error);
  }

  static CURLcode prepare_tls(CURL*, void* settings, void* line) {
    auto* const context = static_cast<SSL_CTX*>(settings);
    SSL_CTX_set1_cert_store(context, trusted_roots().get());
    SSL_CTX_set_app_data(context, line);
    SSL_CTX_set_info_callback(context, &Transfer::on_tls_event);
    return CURLE_OK;
  }

  /// Who refuses says so in an alert. The one that only says good-bye is no refusal, nor is our own, which newer
  /// versions of OpenSSL write when a connection broke.
  static void on_tls_event(const SSL* session, int event, int alert) {
    if ((event & SSL_CB_ALERT) == 0 || (alert & 0xff) == SSL_AD_CLOSE_NOTIFY) return;
    if (ERR_GET_REASON(ERR_peek_last_error()) == SSL_R_UNEXPECTED_EOF_WHILE_READING) return;
    static_cast<CurlLine*>(SSL_CTX_get_app_data(SSL_get_SSL_CTX(session)))->note_refusal();
  }

  /// curl asks again by itself when a kept connection turns out to be closed. The service may have heard us, though,
  /// unless it closed it while the request was on its way.
  static int on_request(void* self, char*, char*, int, int) {
    auto* const transfer = static_cast<Transfer*>(self);
    const bool was_requested = std::exchange(transfer->requested_, true);
    return was_requested && !transfer->line_->was_unheard() ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
  }

  static std::size_t on_header(char* line, std::size_t, std::size_t size, void* self) {
    const std::string_view text(line, size);
    constexpr std::string_view date = "date:";
    auto* const transfer = static_cast<Transfer*>(self);
    if (text == "\r\n") transfer->note_status();
    if (size > date.size() && curl_strnequal(line, date.data(), date.size()) != 0) {
      transfer->note_date(std::string(text.substr(date.size())));
    }
    return size;
  }

  void note_date(const std::string& text) {
    const time_t date = curl_getdate(text.c_str(), nullptr);
    if (date > 0) date_ = static_cast<std::uint64_t>(date);
  }

  void note_status() {
    long status = 0;
    curl_easy_getinfo(line_->easy(), CURLINFO_RESPONSE_CODE, &status);
    if (status_ != 0 || status < 200) return;  // trailers, or a word in advance
    status_ = static_cast<int>(status);
    curl_off_t length = -1;
    curl_easy_getinfo(line_->easy(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    if (length >= 0) length_ = static_cast<std::uint64_t>(length);
  }

  static std::size_t on_body(char* bytes, std::size_t, std::size_t size, void* self) {
    return static_cast<Transfer*>(self)->receive({bytes, size}) ? size : 0;
  }

  bool receive(std::string_view piece) {
    body_size_ += piece.size();
    if (std::max(body_size_, length_.value_or(0)) > request_.largest_answer) failure_ = HttpFailure::too_large;
    if (!failure_) received_ += piece;
    return !failure_;
  }

  std::shared_ptr<HttpClient::State> client_;
  HttpRequest request_;
  HeaderLines lines_;
  std::unique_ptr<CurlLine> line_;

  const Instant start_ = SteadyClock::now();
  const BootInstant sent_at_ = BootClock::now();
  const std::uint64_t sent_time_ = unix_seconds();
  bool requested_ = false;
  int status_ = 0;
  std::optional<std::uint64_t> length_;
  std::optional<std::uint64_t> date_;
  std::uint64_t body_size_ = 0;
  SecretText received_;
  std::optional<HttpFailure> failure_;
};

int HttpAnswer::status() const {
  return transfer_->status();
}

std::optional<std::uint64_t> HttpAnswer::length() const {
  return transfer_->length();
}

std::optional<std::uint64_t> HttpAnswer::date() const {
  return transfer_->date();
}

async::Awaitable<HttpResult<SecretText>> HttpAnswer::body() {
  return transfer_->wait_for_body();
}

async::Awaitable<HttpResult<SecretText>> HttpAnswer::next_piece() {
  return transfer_->wait_for_piece();
}

HttpClient::HttpClient(const HttpSettings& settings) : state_(std::make_shared<State>(settings)) {}

async::Awaitable<HttpResult<HttpAnswer>> HttpClient::send(HttpRequest request) const {
  const auto state = state_;
  for (const auto& [name, value] : request.headers) {
    if (!is_header_value(value)) co_return tl::unexpected(HttpFailure::unsendable);
  }
  const auto transfer = std::make_shared<HttpAnswer::Transfer>(state, std::move(request));
  const auto status = co_await transfer->wait_for_status();
  if (!status) co_return tl::unexpected(status.error());
  co_return HttpAnswer(transfer);
}

}  // namespace zelto::net
