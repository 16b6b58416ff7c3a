#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "platform/input_desktops.hpp"
#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// Desktops as X servers, named by their display texts. The threads on one desktop share one connection.
class X11Desktops : public InputDesktops {
public:
  /// Tells which display is in front of the person, or why none may be reached.
  using ActiveDisplay = std::function<Result<std::string>()>;

  /// Threads begin on `own_display`.
  X11Desktops(std::string own_display, ActiveDisplay active);

  Result<std::string> input_desktop() override;
  std::string thread_desktop() override;
  Result<void> move_thread(const std::string& desktop) override;
  bool is_interactive() override;

  /// The connection to the calling thread's desktop, made anew when the old one broke.
  Result<std::shared_ptr<X11Connection>> connection();

  /// Succeeds while `display` is the one in front of the person.
  Result<void> check_active(const std::string& display);

private:
  struct ThreadDesktop;
  ThreadDesktop& of_this_thread();

  const std::uint64_t id_;
  const std::string own_display_;
  std::mutex mutex_;
  ActiveDisplay active_;
  std::map<std::string, std::weak_ptr<X11Connection>> connections_;
};

}  // namespace zelto::platform
