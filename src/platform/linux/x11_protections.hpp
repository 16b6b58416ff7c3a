#pragma once

#include <memory>

#include "platform/linux/x11_desktops.hpp"
#include "platform/protections.hpp"

namespace zelto::platform {

/// Protections on the X server that the calling thread works on.
class X11Protections : public Protections {
public:
  explicit X11Protections(std::shared_ptr<X11Desktops> desktops) : desktops_(std::move(desktops)) {}
  Result<std::unique_ptr<Protection>> block_input() override;
  Result<std::unique_ptr<Protection>> cover_screens(std::string text) override;

private:
  std::shared_ptr<X11Desktops> desktops_;
};

}  // namespace zelto::platform
