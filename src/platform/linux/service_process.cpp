#include "platform/service_process.hpp"

#include <sys/prctl.h>
#include <systemd/sd-daemon.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>

namespace zelto::platform {
namespace {

sigset_t requests_to_end() {
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, signal);
  return signals;
}

}  // namespace

StopRequest::StopRequest() {
  const sigset_t signals = requests_to_end();
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

bool StopRequest::wait(Duration patience) {
  const sigset_t signals = requests_to_end();
  const Instant deadline = SteadyClock::now() + patience;
  while (!came_) {
    const auto left = std::max(deadline - SteadyClock::now(), Duration::zero());
    const auto seconds = std::chrono::floor<std::chrono::seconds>(left);
    const timespec time{seconds.count(), (left - seconds).count()};
    came_ = sigtimedwait(&signals, nullptr, &time) > 0;
    if (!came_ && errno != EINTR) break;
  }
  return came_;
}

void end_with_parent() {
  prctl(PR_SET_PDEATHSIG, SIGTERM);
}

bool is_system_service() {
  return std::getenv("NOTIFY_SOCKET") != nullptr;
}

void tell_service_runs() {
  sd_notify(0, "READY=1");
}

void tell_service_stops() {
  sd_notify(0, "STOPPING=1");
}

}  // namespace zelto::platform
