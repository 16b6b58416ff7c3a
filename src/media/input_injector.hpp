#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <tl/expected.hpp>
#include <vector>

#include "media/displays.hpp"
#include "media/input_error.hpp"
#include "media/input_event.hpp"
#include "platform/seat.hpp"

namespace zelto::media {

using InputResult = tl::expected<void, OsInputError>;

/// The hands of one session on this computer. Knows what they hold down, and lets go of it when it goes. Blocks; used
/// by one thread at a time.
class OsInputInjector {
public:
  struct Permission {
    std::shared_ptr<const std::atomic<bool>> stopping;  // once set, only releases pass
    std::function<bool()> permit;                       // asked before everything that is no release
  };

  OsInputInjector(std::shared_ptr<platform::Seat> seat, std::vector<DisplayInfo> displays, Permission permission);
  ~OsInputInjector();
  OsInputInjector(const OsInputInjector&) = delete;
  OsInputInjector& operator=(const OsInputInjector&) = delete;

  /// For events of the viewer.
  InputResult inject_permitted_input(const InputEvent& event);

  /// Without asking for the permit.
  InputResult inject_input_event(const InputEvent& event);

  /// Lets go of everything, and gives the first failure. What failed stays held.
  InputResult release_all_held_input();

private:
  InputResult inject(const PointerPosition& position);
  InputResult point_at(const PointerPosition& position);
  InputResult inject(const ButtonEvent& button);
  InputResult inject(const WheelEvent& wheel);
  InputResult inject(const KeyEvent& key);
  InputResult inject(const TextEvent& typed);
  InputResult inject(const ReleaseAll& release);
  InputResult inject(const ClickEvent& click);

  std::shared_ptr<platform::Seat> seat_;
  std::unique_ptr<platform::InputSink> sink_;
  std::vector<DisplayInfo> displays_;  // what positions may name by index
  Permission permission_;
  InputResult pointed_;  // where the last place was refused, the pointer stands somewhere else
  std::set<std::uint16_t> held_keys_;
  std::set<std::uint8_t> held_buttons_;
};

/// For a session that can point at the displays with these ids. One that is gone may come back; but when there is no
/// other choice, another display has to do. Fails with an `EngineError`.
std::unique_ptr<OsInputInjector> build_os_input_injector(std::shared_ptr<platform::Seat> seat,
                                                         const std::vector<std::string>& display_ids,
                                                         OsInputInjector::Permission permission);

}  // namespace zelto::media
