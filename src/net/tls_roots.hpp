#pragma once

#include <openssl/types.h>

#include <memory>

namespace zelto::net {

/// Whom every secure connection trusts: the system's certificates, or only those that SSL_CERT_FILE and SSL_CERT_DIR
/// name. Hand it on with `SSL_CTX_set1_cert_store`.
///
/// This one is read once, at the first use.
X509_STORE* trusted_roots();

struct TrustedRootsDeleter {
  void operator()(X509_STORE* roots) const;
};

/// The same, read now: for a connection that is opened again and again for as long as the program runs.
std::unique_ptr<X509_STORE, TrustedRootsDeleter> load_trusted_roots();

}  // namespace zelto::net
