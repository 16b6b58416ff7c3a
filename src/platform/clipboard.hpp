#pragma once

#include <filesystem>
#include <vector>

#include "base/secret.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

/// The clipboard that the person at this computer copies and pastes with. May be used from any thread.
class Clipboard {
public:
  virtual ~Clipboard() = default;
  virtual Result<void> set_text(SecretText text) = 0;

  // Not every clipboard has more than that.

  /// A picture is the content of a PNG file.
  virtual Result<void> set_picture(SecretBytes /*png*/) { return tl::unexpected(Failure::not_found()); }
  virtual Result<void> set_files(const std::vector<std::filesystem::path>& /*files*/) {
    return tl::unexpected(Failure::not_found());
  }

  /// These fail when there is no such thing, and when whoever copied it does not give it in time.
  virtual Result<SecretText> text() { return tl::unexpected(Failure::not_found()); }
  virtual Result<SecretBytes> picture() { return tl::unexpected(Failure::not_found()); }
  virtual Result<std::vector<std::filesystem::path>> files() { return tl::unexpected(Failure::not_found()); }
};

/// Puts plain text of at most a mebibyte there. Fails with an `EngineError`. Blocks.
void set_local_clipboard_text(Clipboard& clipboard, SecretText text);

}  // namespace zelto::platform
