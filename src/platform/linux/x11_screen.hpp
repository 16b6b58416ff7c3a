#pragma once

#include <memory>

#include "platform/linux/x11_desktops.hpp"
#include "platform/screen_source.hpp"

namespace zelto::platform {

/// Pictures of the root window of an X server.
class X11Screen : public ScreenSource {
public:
  explicit X11Screen(std::shared_ptr<X11Desktops> desktops) : desktops_(std::move(desktops)) {}
  Result<std::unique_ptr<ScreenStream>> open_stream(const DisplayOutput& output) override;
  Result<std::unique_ptr<ScreenRegion>> open_region(const Rectangle& area) override;

private:
  /// The name of the calling thread's desktop, when pictures of it may be had.
  Result<std::string> reachable_desktop();

  std::shared_ptr<X11Desktops> desktops_;
};

}  // namespace zelto::platform
