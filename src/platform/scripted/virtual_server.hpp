#pragma once

#include <sys/types.h>

#include <memory>
#include <string>
#include <vector>

#include "platform/displays.hpp"

namespace zelto::platform {

class X11Connection;

/// An X server of its own without any hardware, for tests and demonstrations. It ends with its owner, also when that
/// crashes.
class VirtualServer {
public:
  struct Options {
    std::uint32_t width = 1280;
    std::uint32_t height = 800;
    std::vector<std::string> arguments = {};
  };

  /// Fails with an `EngineError` when the server does not start.
  VirtualServer();
  explicit VirtualServer(const Options& options);
  ~VirtualServer();
  VirtualServer(const VirtualServer&) = delete;
  VirtualServer& operator=(const VirtualServer&) = delete;

  /// What a program's DISPLAY is to be.
  const std::string& display() const { return display_; }

  pid_t process() const { return process_; }

  struct Monitor {
    std::string name;
    Rectangle area;
  };

  /// Divides the screen. Without any monitor it is one again.
  void set_monitors(const std::vector<Monitor>& monitors);

  /// What a person sees there, as 0xRRGGBB in packed rows.
  std::vector<std::uint32_t> shown(const Rectangle& area) const;

  void stop();

private:
  bool start(const Options& options);

  pid_t process_ = 0;
  std::string display_;
  std::shared_ptr<X11Connection> connection_;
  std::vector<std::string> monitors_;
};

}  // namespace zelto::platform
