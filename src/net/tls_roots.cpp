/*
 * Loads the certificates to trust and keeps one store for the whole process. trusted_roots hands
 * out that store under a lock and replaces it through load_trusted_roots once it is too old.
 */
#include "net/tls_roots.hpp"

#include <openssl/x509_vfy.h>

#include <cstdlib>
#include <mutex>
#include <new>

namespace zelto::net {
namespace {

const char* environment(const char* name) {
  const char* value = std::getenv(name);
  // A variable that is set but empty counts as absent, so it does not keep the defaults away.
  return value != nullptr && *value != '\0' ? value : nullptr;
}

}  // namespace

void TrustedRootsDeleter::operator()(X509_STORE* roots) const {
  X509_STORE_free(roots);
}

std::unique_ptr<X509_STORE, TrustedRootsDeleter> load_trusted_roots() {
  std::unique_ptr<X509_STORE, TrustedRootsDeleter> store(X509_STORE_new());
  if (!store) throw std::bad_alloc();
  const char* file = environment("SSL_CERT_FILE");
  const char* folder = environment("SSL_CERT_DIR");
  if (file != nullptr) X509_STORE_load_file(store.get(), file);
  if (folder != nullptr) X509_STORE_load_path(store.get(), folder);
  if (file == nullptr && folder == nullptr) X509_STORE_set_default_paths(store.get());
  return store;
}

std::shared_ptr<X509_STORE> trusted_roots(BootInstant now) {
  constexpr Duration longest_use = std::chrono::hours(1);
  struct Shared {
    std::mutex mutex;
    std::shared_ptr<X509_STORE> roots;
    BootInstant read_at;
  };
  // Never freed: connections of a process that ends may still look here.
  static auto* const shared = new Shared;
  // Held while loading too, so callers that come together wait for one load.
  const std::lock_guard lock(shared->mutex);
  if (!shared->roots || now - shared->read_at > longest_use) {
    // Whoever still holds the old store keeps it alive.
    shared->roots = load_trusted_roots();
    shared->read_at = now;
  }
  return shared->roots;
}

}  // namespace zelto::net
