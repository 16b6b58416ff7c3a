#pragma once

#include "base/clock.hpp"

// This program as one that the system runs by itself.
namespace zelto::platform {

/// Hears when the program is asked to end, which then no longer ends it by itself. Make it before anything starts
/// threads; one thread waits.
class StopRequest {
public:
  StopRequest();

  /// True from the first request on.
  bool wait(Duration patience);

private:
  bool came_ = false;
};

/// Has this program asked to end as soon as the one that started it is gone.
void end_with_parent();

/// False when a person started the program.
bool is_system_service();

// What the system learns of its service.
void tell_service_runs();
void tell_service_stops();

}  // namespace zelto::platform
