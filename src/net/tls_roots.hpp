#pragma once

#include <openssl/types.h>

#include <memory>

#include "base/clock.hpp"

namespace zelto::net {

/// Whom every secure connection trusts: the system's certificates, or only those that SSL_CERT_FILE and SSL_CERT_DIR
/// name. Hand it on with `SSL_CTX_set1_cert_store`.
///
/// These are shared, and read again when they are older than an hour.
std::shared_ptr<X509_STORE> trusted_roots(BootInstant now = BootClock::now());

struct TrustedRootsDeleter {
  void operator()(X509_STORE* roots) const;
};

/// The same, read now: for a connection that is opened now and then.
std::unique_ptr<X509_STORE, TrustedRootsDeleter> load_trusted_roots();

}  // namespace zelto::net
