#include "platform/clipboard.hpp"

#include <utility>

#include "base/error.hpp"

namespace zelto::platform {

void set_local_clipboard_text(Clipboard& clipboard, SecretText text) {
  constexpr std::size_t longest = 1'048'576;
  if (text.size() > longest || text.view().find('\0') != std::string_view::npos) {
    throw EngineError("The clipboard does not contain supported plain text");
  }
  if (!clipboard.set_text(std::move(text))) {
    throw EngineError("The local clipboard could not complete this operation");
  }
}

}  // namespace zelto::platform
