#include "support/own_network.hpp"

#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <system_error>

namespace zelto::test {
namespace {

void check(int result, const char* what) {
  if (result < 0) throw std::system_error(errno, std::generic_category(), what);
}

void raise_loopback() {
  const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  check(socket, "socket");
  ifreq request{};
  std::strcpy(request.ifr_name, "lo");
  request.ifr_flags = IFF_UP | IFF_RUNNING;
  const int result = ioctl(socket, SIOCSIFFLAGS, &request);
  close(socket);
  check(result, "raise the loopback");
}

}  // namespace

void enter_own_network() {
  static const bool entered = [] {
    const int user = geteuid() == 0 ? 0 : CLONE_NEWUSER;
    check(unshare(CLONE_NEWNET | user), "unshare");
    raise_loopback();
    return true;
  }();
  static_cast<void>(entered);
}

}  // namespace zelto::test
