#pragma once

namespace zelto::rtc {

/// OpenSSL gives up its state when the process ends, while our threads may still use it. It does not when we are the
/// first to start it; otherwise they end before.
void outlive_openssl();

}  // namespace zelto::rtc
