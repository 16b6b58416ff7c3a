#pragma once

#include <memory>

#include "platform/displays.hpp"
#include "platform/linux/x11_desktops.hpp"

namespace zelto::platform {

/// The monitors of an X server, in its order, as the outputs of one adapter.
Result<std::vector<DisplayOutput>> monitors_of(const X11Connection& x);

class X11Displays : public Displays {
public:
  explicit X11Displays(std::shared_ptr<X11Desktops> desktops) : desktops_(std::move(desktops)) {}
  Result<std::vector<DisplayOutput>> outputs() override;
  Result<Rectangle> virtual_bounds() override;
  Result<PointerShape> pointer_shape() override;
  std::shared_ptr<void> watch_pointer(std::function<void()> on_change) override;

private:
  std::shared_ptr<X11Desktops> desktops_;
};

/// What a cursor is for, by the name that its theme gives it; the arrow for any other name.
PointerShape pointer_shape_of(std::string_view cursor_name);

}  // namespace zelto::platform
