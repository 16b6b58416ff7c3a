/*
 * Puts the calling thread into a new network namespace and raises the loopback there; once that is
 * done, later calls return at once. An ordinary user gets a user namespace along with it and
 * becomes root inside. The two entrances differ when the system refuses: one throws, the other
 * goes on in the network it has.
 */
#include "support/own_network.hpp"

#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <stdexcept>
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
  // Closed before the check, which may throw.
  close(socket);
  check(result, "raise the loopback");
}

/// Makes an ordinary user the root of the namespace: who has no number there can't make files, which the X server does.
void be_root(uid_t user, gid_t group) {
  // The kernel takes a group map from an ordinary user only after `setgroups` is denied. For user
  // 1000 the line `0 1000 1` makes 0 inside stand for 1000 outside, for one number.
  std::ofstream("/proc/self/setgroups") << "deny";
  std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
  std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
}

void enter(bool is_needed) {
  static bool is_done = false;
  if (is_done) return;
  // Read before `unshare`: in a new user namespace without a map, both calls would give the
  // overflow number instead.
  const uid_t user = geteuid();
  const gid_t group = getegid();
  if (unshare(CLONE_NEWNET | (user == 0 ? 0 : CLONE_NEWUSER)) == 0) {
    if (user != 0) be_root(user, group);
    raise_loopback();
  } else if (is_needed) {
    check(-1, "No network of its own, which a container gives only when it is --privileged");
  }
  is_done = true;
}

}  // namespace

void enter_own_network() {
  enter(true);
}

void enter_own_network_if_possible() {
  enter(false);
}

void cut_present_connections() {
  constexpr const char* cut =
      "set -e; nft 'add table inet cut; add chain inet cut input { type filter hook input priority 0; }'; "
      "for port in $(ss -Huan | awk '{print $4}' | sed 's/.*://'); do "
      "nft add rule inet cut input udp dport $port drop; done";
  if (std::system(cut) != 0) throw std::runtime_error("Cannot cut the connections");
}

}  // namespace zelto::test
