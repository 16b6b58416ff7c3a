#pragma once

#include "base/secret.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

/// The clipboard that the person at this computer copies and pastes with. May be used from any thread.
class Clipboard {
public:
  virtual ~Clipboard() = default;
  virtual Result<void> set_text(SecretText text) = 0;
};

/// Puts plain text of at most a mebibyte there. Fails with an `EngineError`. Blocks.
void set_local_clipboard_text(Clipboard& clipboard, SecretText text);

}  // namespace zelto::platform
