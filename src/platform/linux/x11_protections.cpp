#include "platform/linux/x11_protections.hpp"

#include "platform/linux/x11_cover.hpp"
#include "platform/linux/x11_input_block.hpp"

namespace zelto::platform {

Result<std::unique_ptr<Protection>> X11Protections::block_input() {
  const auto display = desktops_->input_desktop();
  if (!display) return tl::unexpected(display.error());
  return block_x11_input(*display);
}

Result<std::unique_ptr<Protection>> X11Protections::cover_screens(std::string text) {
  const auto display = desktops_->input_desktop();
  if (!display) return tl::unexpected(display.error());
  return cover_x11_screen(*display, std::move(text));
}

}  // namespace zelto::platform
