/*
 * Prepares TLS for clients in two steps: the context checks the certificate chain against the
 * given store, and expect_tls_host ties one session to a name, which has to happen before its
 * handshake.
 */
#include "net/tls_context.hpp"

#include <openssl/ssl.h>

#include <boost/asio/ip/address.hpp>

namespace zelto::net {

namespace ssl = boost::asio::ssl;

ssl::context tls_client_context(X509_STORE* trusted) {
  ssl::context context(ssl::context::tls_client);
  SSL_CTX_set_min_proto_version(context.native_handle(), TLS1_2_VERSION);
  // "set1" takes a reference of its own; the caller keeps its own.
  SSL_CTX_set1_cert_store(context.native_handle(), trusted);
  // What was received may hold a one-time code.
  SSL_CTX_set_options(context.native_handle(), SSL_OP_CLEANSE_PLAINTEXT);
  context.set_verify_mode(ssl::verify_peer);
  return context;
}

void expect_tls_host(SSL* session, const std::string& host) {
  SSL_set1_host(session, host.c_str());
  boost::system::error_code no_address;
  boost::asio::ip::make_address(host, no_address);
  // Server name indication carries host names, not addresses.
  if (no_address) SSL_set_tlsext_host_name(session, host.c_str());
}

}  // namespace zelto::net
