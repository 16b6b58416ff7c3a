#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "base/clock.hpp"

namespace zelto::screen_link {

/// One of the two processes: this program, started once more with other arguments. It ends with this object, or when
/// this process ends.
class RoleProcess {
public:
  /// `introduction` becomes the process's `introduction_socket`.
  RoleProcess(const std::vector<std::string>& arguments, int introduction);
  ~RoleProcess();
  RoleProcess(const RoleProcess&) = delete;
  RoleProcess& operator=(const RoleProcess&) = delete;

  /// Where it writes what it has to tell.
  int output() const { return output_; }
  /// The time that the processor has spent on it.
  Duration cpu_time() const;

private:
  pid_t process_ = 0;
  int output_ = -1;
};

}  // namespace zelto::screen_link
