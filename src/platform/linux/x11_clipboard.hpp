#pragma once

#include <memory>
#include <mutex>

#include "platform/clipboard.hpp"
#include "platform/linux/x11_desktops.hpp"

namespace zelto::platform {

/// The clipboard of an X server holds nothing itself: whoever copied hands the text to each program that pastes, from a
/// thread of its own. The text goes with this object, unless a clipboard manager took it over.
class X11Clipboard : public Clipboard {
public:
  explicit X11Clipboard(std::shared_ptr<X11Desktops> desktops);
  ~X11Clipboard() override;

  Result<void> set_text(SecretText text) override;

private:
  class Owner;

  std::shared_ptr<X11Desktops> desktops_;
  std::mutex mutex_;
  std::unique_ptr<Owner> owner_;
};

}  // namespace zelto::platform
