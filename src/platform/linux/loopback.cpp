#include "platform/loopback.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <string>

namespace zelto::platform {
namespace {

/// How the system's lists of sockets name the end of a connection, also when it is one for IPv6.
std::string name_of(std::uint16_t port) {
  return fmt::format("{:08X}:{:04X}", htonl(INADDR_LOOPBACK), port);
}

}  // namespace

bool is_own_loopback_connection(std::uint16_t from, std::uint16_t to) {
  bool is_listed = false;
  for (const char* const list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
    std::ifstream lines(list);
    for (std::string line; std::getline(lines, line); is_listed = true) {
      std::istringstream words(line);
      std::string number, local, remote, state, queues, timer, repeated;
      uid_t user = 0;
      if (!(words >> number >> local >> remote >> state >> queues >> timer >> repeated >> user)) continue;
      const bool is_open = state == "01";  // a closed one belongs to nobody
      if (is_open && local.ends_with(name_of(from)) && remote.ends_with(name_of(to))) return user == ::geteuid();
    }
  }
  return !is_listed;
}

}  // namespace zelto::platform
