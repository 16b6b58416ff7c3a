#include "base/secret.hpp"

#include <sodium.h>

namespace zelto {

void wipe(void* data, std::size_t size) {
  if (size != 0) sodium_memzero(data, size);
}

bool equal_secrets(BytesView a, BytesView b) {
  return a.size() == b.size() && (a.empty() || sodium_memcmp(a.data(), b.data(), a.size()) == 0);
}

}  // namespace zelto
