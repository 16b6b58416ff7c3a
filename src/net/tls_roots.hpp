#pragma once

#include <openssl/types.h>

namespace zelto::net {

/// Whom every secure connection trusts: the system's certificates, or those that SSL_CERT_FILE and SSL_CERT_DIR name.
/// Read once, at the first connection. Hand it on with `SSL_CTX_set1_cert_store`.
X509_STORE* trusted_roots();

}  // namespace zelto::net
