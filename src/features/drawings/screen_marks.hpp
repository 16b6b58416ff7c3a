#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "async/stop_flag.hpp"
#include "features/drawings/drawing_board.hpp"
#include "host/host_actions.hpp"
#include "platform/seat.hpp"
#include "session/engine_core.hpp"

namespace zelto::features {

/// Shows the people in front of this computer what viewers draw on its screen, and where they point. No call waits: a
/// thread of its own makes the screen so, and is left alone when the screen hangs. A part of the engine.
class ScreenMarks : public std::enable_shared_from_this<ScreenMarks> {
public:
  explicit ScreenMarks(const session::EngineCore& core) : ScreenMarks(core.seat) {}
  explicit ScreenMarks(std::shared_ptr<platform::Seat> seat);
  ~ScreenMarks();
  ScreenMarks(const ScreenMarks&) = delete;
  ScreenMarks& operator=(const ScreenMarks&) = delete;

  /// The display on which drawings appear, by its id. Those that are there go along.
  void select_display(const std::string& display);
  void draw(const Uuid& viewer, const wire::drawing::Message& message);

  /// Points at a place of a display, or no longer.
  void point(const Uuid& viewer, const std::string& display, std::optional<wire::drawing::Point> place);

  /// Takes away what one viewer has left as soon as its session has ended. That can be after its last connection.
  void forget_at_end(const Uuid& viewer, const async::StopFlag& ended);
  void clear();

  /// Has everything taken away when the last control of this computer ends.
  void clear_at_end_of(const host::HostActions& actions);

private:
  struct State;
  class Screen;

  template <class Change>
  void change(Change change);

  const std::shared_ptr<State> state_;  // with the thread, which may outlive this
  std::once_flag end_is_known_;
  std::thread thread_;  // from the first mark on
};

}  // namespace zelto::features
