#pragma once

namespace zelto::rtc {

/// Ends all work when the process ends: OpenSSL gives up its state then, which our threads may still use, and nobody
/// else would undo what they did to this computer.
void outlive_openssl();

}  // namespace zelto::rtc
