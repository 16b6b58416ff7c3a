#include "net/tls_roots.hpp"

#include <openssl/x509_vfy.h>

#include <new>

namespace zelto::net {

X509_STORE* trusted_roots() {
  // Never freed: connections of a process that ends may still look here.
  static X509_STORE* const roots = [] {
    X509_STORE* store = X509_STORE_new();
    if (store == nullptr) throw std::bad_alloc();
    X509_STORE_set_default_paths(store);
    return store;
  }();
  return roots;
}

}  // namespace zelto::net
