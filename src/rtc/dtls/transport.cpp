/*
 * Runs a DTLS connection through OpenSSL without a socket or a timer of its own. A datagram from
 * the caller is lent to OpenSSL through `incoming_`, and the callbacks put what OpenSSL writes
 * into `outgoing_`. The handshake comes first, then records are read into `received_`, and each
 * OpenSSL result that is no success goes through `fail`, which either waits or ends the
 * connection. The caller must collect datagrams, data and events after each call and come back
 * when the deadline is due.
 */
#include "rtc/dtls/transport.hpp"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <sys/time.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace zelto::rtc {
namespace {

/// OpenSSL judges a result by the thread's list of errors, where others may have left some. Clearing it costs more than
/// looking.
void forget_errors() {
  if (ERR_peek_error() != 0) ERR_clear_error();
}

}  // namespace

/// What OpenSSL calls back: for datagrams, for the peer's certificate and for the pace of retransmission.
struct DtlsTransport::Callbacks {
  // The constructor stores the transport's address in the BIO, so the object must stay where it
  // was built.
  static DtlsTransport& owner(BIO* bio) { return *static_cast<DtlsTransport*>(BIO_get_data(bio)); }

  static int read(BIO* bio, char* out, int size) {
    BytesView& incoming = owner(bio).incoming_;
    BIO_clear_retry_flags(bio);
    // The retry flag turns the -1 into SSL_ERROR_WANT_READ, which `fail` takes as waiting. Without
    // it an empty input would end the connection.
    if (incoming.empty()) {
      BIO_set_retry_read(bio);
      return -1;
    }
    const std::size_t taken = std::min(incoming.size(), static_cast<std::size_t>(size));
    std::memcpy(out, incoming.data(), taken);
    // A datagram is handed out once and whole. What exceeds `size` is dropped, as a datagram
    // socket would do.
    incoming = {};
    return static_cast<int>(taken);
  }

  /// OpenSSL hands over one datagram at a time, already within the link's limit.
  static int write(BIO* bio, const char* data, int size) {
    BIO_clear_retry_flags(bio);
    owner(bio).outgoing_.push(as_bytes({data, static_cast<std::size_t>(size)}));
    return size;
  }

  // OpenSSL flushes after each handshake flight and takes anything but success as an error. Other
  // commands are answered with 0, as not supported.
  static long control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH ? 1 : 0; }

  static const BIO_METHOD* datagrams() {
    static BIO_METHOD* const method = [] {
      BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "datagrams");
      BIO_meth_set_read(made, read);
      BIO_meth_set_write(made, write);
      BIO_meth_set_ctrl(made, control);
      return made;
    }();
    return method;
  }

  /// A self-signed certificate proves nothing by itself: its fingerprint came by another road.
  static int verify(X509_STORE_CTX* store, void*) {
    const auto* ssl = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx()));
    const auto& transport = *static_cast<const DtlsTransport*>(SSL_get_app_data(ssl));
    // This callback replaces OpenSSL's own check of the chain, so the digest of the peer's own
    // certificate alone decides. The error set below lets `fail` name this cause.
    X509* shown = X509_STORE_CTX_get0_cert(store);
    if (shown != nullptr && sha256(der_of(shown)) == transport.peer_fingerprint_) return 1;
    X509_STORE_CTX_set_error(store, X509_V_ERR_CERT_REJECTED);
    return 0;
  }

  /// Microseconds until a flight is sent again. OpenSSL gives up after twelve of these, some 30 seconds.
  static unsigned next_pause(SSL*, unsigned last) { return last == 0 ? 100'000 : std::min(2 * last, 4'000'000U); }

  static SSL_CTX* context() {
    static SSL_CTX* const shared = [] {
      SSL_CTX* made = SSL_CTX_new(DTLS_method());
      // The SRTP call is the odd one here: it returns 0 on success, where the others return 1.
      if (made == nullptr || SSL_CTX_set_min_proto_version(made, DTLS1_2_VERSION) != 1 ||
          SSL_CTX_set_cipher_list(made, "ECDHE+AESGCM:ECDHE+CHACHA20") != 1 ||
          SSL_CTX_set1_groups_list(made, "X25519:P-256:P-384") != 1 ||
          SSL_CTX_set_tlsext_use_srtp(made, "SRTP_AES128_CM_SHA1_80") != 0) {
        throw std::runtime_error("cannot set up DTLS");
      }
      // The limit set for each connection is used instead of asking the BIO. Without tickets and
      // cached sessions each connection makes a full handshake, so the peer's certificate is shown
      // and checked each time.
      SSL_CTX_set_options(made, SSL_OP_NO_QUERY_MTU | SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_TICKET);
      SSL_CTX_set_session_cache_mode(made, SSL_SESS_CACHE_OFF);
      // Without the second flag the passive side would accept a peer that shows no certificate,
      // and `verify` would not be called.
      SSL_CTX_set_verify(made, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
      SSL_CTX_set_cert_verify_callback(made, verify, nullptr);
      return made;
    }();
    return shared;
  }
};

DtlsTransport::DtlsTransport(const Certificate& own, DtlsRole role, const Digest& peer_fingerprint)
    : role_(role), peer_fingerprint_(peer_fingerprint), ssl_(SSL_new(Callbacks::context()), SSL_free) {
  BIO* bio = BIO_new(Callbacks::datagrams());
  if (!ssl_ || bio == nullptr || SSL_use_certificate(ssl_.get(), own.certificate()) != 1 ||
      SSL_use_PrivateKey(ssl_.get(), own.key()) != 1) {
    // Until `SSL_set_bio` the BIO belongs to this constructor. `BIO_free` accepts null.
    BIO_free(bio);
    throw std::runtime_error("cannot set up DTLS");
  }
  BIO_set_data(bio, this);
  BIO_set_init(bio, 1);
  // One BIO serves both directions, and from here on the SSL object owns it.
  SSL_set_bio(ssl_.get(), bio, bio);
  SSL_set_app_data(ssl_.get(), this);
  DTLS_set_link_mtu(ssl_.get(), longest_datagram);
  // The pauses run 0.1, 0.2, 0.4, 0.8, 1.6 and 3.2 seconds, then stay at 4.
  DTLS_set_timer_cb(ssl_.get(), Callbacks::next_pause);
  role == DtlsRole::active ? SSL_set_connect_state(ssl_.get()) : SSL_set_accept_state(ssl_.get());
}

DtlsTransport::~DtlsTransport() = default;

void DtlsTransport::start(Instant now) {
  if (role_ != DtlsRole::active || state_ != State::handshaking) return;
  shake_hands();
  set_deadline(now);
}

void DtlsTransport::on_datagram(Instant now, BytesView datagram) {
  if (state_ == State::over) return;
  const bool was_handshaking = state_ == State::handshaking;
  incoming_ = datagram;
  if (state_ == State::handshaking) shake_hands();
  // Not an `else`: the datagram that completes the handshake may also carry data, which must be
  // read now.
  if (state_ == State::connected) read_records();
  // The bytes belong to the caller, so no view of them may outlast this call.
  incoming_ = {};
  if (was_handshaking) set_deadline(now);
}

void DtlsTransport::on_deadline(Instant now) {
  if (!deadline_ || now < *deadline_) return;
  forget_errors();
  // OpenSSL goes by its own clock. When it finds the time not yet come it returns 0, and
  // `set_deadline` asks anew for what is left.
  const int result = static_cast<int>(DTLSv1_handle_timeout(ssl_.get()));
  if (result < 0) fail(result);
  set_deadline(now);
}

void DtlsTransport::send(BytesView data) {
  if (state_ != State::connected || data.empty()) return;
  forget_errors();
  const int result = SSL_write(ssl_.get(), data.data(), static_cast<int>(data.size()));
  if (result <= 0) fail(result);
}

void DtlsTransport::close() {
  // The goodbye lands in `outgoing_` and must still be taken from there. During a handshake
  // `SSL_shutdown` would be an error. Unlike `end`, closing by the caller queues no event.
  if (state_ == State::connected) SSL_shutdown(ssl_.get());
  state_ = State::over;
  deadline_.reset();
}

std::optional<DtlsEvent> DtlsTransport::take_event() {
  if (events_.empty()) return std::nullopt;
  DtlsEvent event = std::move(events_.front());
  events_.pop_front();
  return event;
}

std::vector<Bytes> DtlsTransport::peer_chain() const {
  std::vector<Bytes> chain;
  // OpenSSL is asked rather than `state_`, so the chain can still be read after `close`.
  if (!SSL_is_init_finished(ssl_.get())) return chain;
  X509* own = SSL_get0_peer_certificate(ssl_.get());
  if (own == nullptr) return chain;
  chain.push_back(der_of(own));
  // On the active side the list repeats the peer's own certificate.
  STACK_OF(X509)* list = SSL_get_peer_cert_chain(ssl_.get());
  for (int i = 0; i < sk_X509_num(list); ++i) {
    X509* next = sk_X509_value(list, i);
    if (X509_cmp(next, own) != 0) chain.push_back(der_of(next));
  }
  return chain;
}

std::optional<SrtpKeys> DtlsTransport::srtp_keys() const {
  if (!SSL_is_init_finished(ssl_.get()) || SSL_get_selected_srtp_profile(ssl_.get()) == nullptr) return std::nullopt;
  // Both keys come first, then both salts; the active side's half leads in each pair.
  constexpr std::string_view label = "EXTRACTOR-dtls_srtp";
  constexpr std::size_t key_size = 16;
  constexpr std::size_t salt_size = 14;
  // The 60 bytes hold the active key at 0, the passive key at 16, the active salt at 32 and the
  // passive salt at 46. So `half(false)` joins bytes 16 to 31 with bytes 46 to 59.
  SecretArray<2 * (key_size + salt_size)> material;
  if (SSL_export_keying_material(ssl_.get(), material.data(), material.size(), label.data(), label.size(), nullptr, 0,
                                 0) != 1) {
    return std::nullopt;
  }
  const auto half = [&](bool active) {
    SrtpKeys::Master master;
    std::copy_n(material.data() + (active ? 0 : key_size), key_size, master.data());
    std::copy_n(material.data() + 2 * key_size + (active ? 0 : salt_size), salt_size, master.data() + key_size);
    return master;
  };
  const bool is_active = role_ == DtlsRole::active;
  // Each side sends with its own half, so one side's sending keys are the other's receiving keys.
  return SrtpKeys{.sending = half(is_active), .receiving = half(!is_active)};
}

void DtlsTransport::shake_hands() {
  forget_errors();
  const int result = SSL_do_handshake(ssl_.get());
  if (result != 1) return fail(result);
  state_ = State::connected;
  events_.emplace_back(DtlsConnected{});
}

void DtlsTransport::read_records() {
  // Large enough for the longest plaintext of a record, so none is split over two reads.
  std::array<std::uint8_t, SSL3_RT_MAX_PLAIN_LENGTH> data;
  // One datagram may hold several records. The loop ends when OpenSSL wants more input, or when
  // `fail` has ended the connection.
  while (state_ == State::connected) {
    forget_errors();
    const int size = SSL_read(ssl_.get(), data.data(), static_cast<int>(data.size()));
    if (size <= 0) return fail(size);
    received_.push(BytesView(data).first(static_cast<std::size_t>(size)));
  }
}

void DtlsTransport::set_deadline(Instant now) {
  deadline_.reset();
  timeval left = {};
  // OpenSSL reports no time when no flight awaits an answer, and then the deadline stays unset.
  if (state_ == State::over || DTLSv1_get_timeout(ssl_.get(), &left) != 1) return;
  deadline_ = now + std::chrono::seconds(left.tv_sec) + std::chrono::microseconds(left.tv_usec);
}

void DtlsTransport::end(DtlsEvent how) {
  state_ = State::over;
  deadline_.reset();
  events_.push_back(std::move(how));
}

/// Judges a result that is no success. Most often it only says that the next datagram is awaited.
void DtlsTransport::fail(int result) {
  // `SSL_get_error` also looks at the thread's list of errors, hence the call of `forget_errors`
  // before each operation judged here.
  switch (SSL_get_error(ssl_.get(), result)) {
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
      return;
    case SSL_ERROR_ZERO_RETURN:
      return end(DtlsClosed{});
    default:
      break;
  }
  if (SSL_get_verify_result(ssl_.get()) == X509_V_ERR_CERT_REJECTED) {
    return end(DtlsFailed{"the peer's certificate is not the announced one"});
  }
  // The error is only peeked at and stays in the list, so the next operation has to clear it.
  const char* reason = ERR_reason_error_string(ERR_peek_error());
  end(DtlsFailed{std::string("DTLS failed: ") + (reason != nullptr ? reason : "unknown cause")});
}

}  // namespace zelto::rtc
