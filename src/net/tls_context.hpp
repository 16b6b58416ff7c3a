#pragma once

#include <openssl/types.h>

#include <boost/asio/ssl/context.hpp>
#include <string>

namespace zelto::net {

/// What a secure connection to a server starts from: TLS 1.2 or 1.3, the certificates to trust, none of its own.
boost::asio::ssl::context tls_client_context(X509_STORE* trusted);

/// Names whom the other side has to prove to be: a host name or an address, an IPv6 one without brackets.
void expect_tls_host(SSL* session, const std::string& host);

}  // namespace zelto::net
