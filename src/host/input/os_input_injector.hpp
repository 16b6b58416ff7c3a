#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <tl/expected.hpp>
#include <vector>

#include "host/input/input_error.hpp"
#include "media/displays.hpp"
#include "platform/seat.hpp"
#include "wire/input_packet.hpp"

namespace zelto::host {

using InputResult = tl::expected<void, OsInputError>;

/// True for an event that lets go of something. Those pass when nothing else may.
bool is_release(const wire::Input& event);

/// The hands of a viewer on this computer. Blocks; used by one thread at a time.
class OsInputInjector {
public:
  struct Permission {
    std::shared_ptr<const std::atomic<bool>> stopping;  // once set, only releases pass
    std::function<bool()> permit;                       // asked before everything that is no release
  };

  OsInputInjector(std::shared_ptr<platform::Seat> seat, Permission permission);

  /// The displays that positions name by index from now on, by their ids. One that is gone may come back; but when
  /// there is no other choice, another display has to do. Fails with an `EngineError`.
  void reach(const std::vector<std::string>& display_ids);

  /// What a viewer holds is for the caller to know, so `ReleaseAll` does nothing here.
  InputResult inject(const wire::Input& event);

private:
  InputResult carry_out(const wire::input::Pointer& position);
  InputResult point_at(const wire::input::Pointer& position);
  InputResult carry_out(const wire::input::Button& button);
  InputResult carry_out(const wire::input::Wheel& wheel);
  InputResult carry_out(const wire::input::Key& key);
  InputResult carry_out(const wire::input::Text& typed);
  InputResult carry_out(const wire::input::ReleaseAll&) { return {}; }
  InputResult carry_out(const wire::input::ButtonClick& click);

  std::shared_ptr<platform::Seat> seat_;
  std::unique_ptr<platform::InputSink> sink_;
  std::vector<std::string> display_ids_;
  std::vector<media::DisplayInfo> displays_;
  Permission permission_;
  InputResult pointed_;  // where the last place was refused, the pointer stands somewhere else
};

/// One that reaches these displays.
std::unique_ptr<OsInputInjector> build_os_input_injector(std::shared_ptr<platform::Seat> seat,
                                                         const std::vector<std::string>& display_ids,
                                                         OsInputInjector::Permission permission);

}  // namespace zelto::host
