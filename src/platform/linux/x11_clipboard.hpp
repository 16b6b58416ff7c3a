#pragma once

#include <memory>
#include <mutex>

#include "platform/clipboard.hpp"
#include "platform/linux/x11_desktops.hpp"

namespace zelto::platform {

/// The clipboard of an X server holds nothing itself: whoever copied hands the content to each program that pastes,
/// from a thread of its own. The content goes with this object, unless a clipboard manager took it over.
class X11Clipboard : public Clipboard {
public:
  explicit X11Clipboard(std::shared_ptr<X11Desktops> desktops);
  ~X11Clipboard() override;

  Result<void> set_text(SecretText text) override;
  Result<void> set_picture(SecretBytes png) override;
  Result<void> set_files(const std::vector<std::filesystem::path>& files) override;
  Result<SecretText> text() override;
  Result<SecretBytes> picture() override;
  Result<std::vector<std::filesystem::path>> files() override;

private:
  class Owner;
  struct Form;

  Result<void> offer(std::vector<Form> forms);

  std::shared_ptr<X11Desktops> desktops_;
  std::mutex mutex_;
  std::unique_ptr<Owner> owner_;
};

}  // namespace zelto::platform
