/*
 * Keeps OpenSSL from cleaning up at exit and registers, once per process, an exit handler that
 * ends all work.
 */
#include "rtc/openssl_end.hpp"

#include <openssl/crypto.h>

#include <cstdlib>

#include "async/end_of_process.hpp"

namespace zelto::rtc {

void outlive_openssl() {
  async::note_process_of_work();
  [[maybe_unused]] static const int once = [] {
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    return std::atexit([] { async::end_all_work(std::chrono::seconds(2)); });
  }();
}

}  // namespace zelto::rtc
