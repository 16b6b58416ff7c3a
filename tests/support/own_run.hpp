#pragma once

#include <sched.h>
#include <sys/mount.h>

#include <cstdlib>
#include <functional>
#include <thread>

namespace zelto::test {

/// Runs a test on a thread that has an empty /run of its own. The login service keeps its books there, and the message
/// bus its door: so nothing that the thread does can lock or restart this computer. False without the right to do so.
inline bool with_own_run(const std::function<void()>& test) {
  for (const char* bus : {"DBUS_SYSTEM_BUS_ADDRESS", "DBUS_SESSION_BUS_ADDRESS"}) unsetenv(bus);
  bool is_hidden = false;
  std::thread([&] {
    is_hidden = unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                mount("tmpfs", "/run", "tmpfs", 0, nullptr) == 0;
    if (is_hidden) test();
  }).join();
  return is_hidden;
}

}  // namespace zelto::test
