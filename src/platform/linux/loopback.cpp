#include "platform/loopback.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

#include "platform/linux/descriptor.hpp"

namespace zelto::platform {
namespace {

/// Whoever became root, by `sudo` or by the desktop's question for a password, still has a browser of their own.
bool is_this_person(uid_t user) {
  if (user == ::geteuid()) return true;
  if (::geteuid() != 0) return false;
  for (const char* const name : {"SUDO_UID", "PKEXEC_UID"}) {
    const char* const person = std::getenv(name);
    if (person != nullptr && person == std::to_string(user)) return true;
  }
  return false;
}

/// What the system knows of the end at `port` of one connection, or else of a listener there. Others may have begun so
/// many connections that its lists of all take long.
std::optional<inet_diag_msg> end_at(std::uint16_t port, std::uint16_t other_port) {
  struct {
    nlmsghdr head{.nlmsg_len = sizeof(nlmsghdr) + sizeof(inet_diag_req_v2),
                  .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                  .nlmsg_flags = NLM_F_REQUEST};
    inet_diag_req_v2 wanted{.sdiag_family = AF_INET, .sdiag_protocol = IPPROTO_TCP, .idiag_states = ~0u};
  } question;
  question.wanted.id = {.idiag_sport = htons(port),
                        .idiag_dport = htons(other_port),
                        .idiag_src = {htonl(INADDR_LOOPBACK)},
                        .idiag_dst = {htonl(INADDR_LOOPBACK)},
                        .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}};
  struct {
    nlmsghdr head;
    inet_diag_msg end;
  } answer{};
  const Descriptor system(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  const bool is_told = ::send(system, &question, sizeof(question), 0) == sizeof(question) &&
                       ::recv(system, &answer, sizeof(answer), MSG_DONTWAIT) == sizeof(answer) &&
                       answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY;
  return is_told ? std::optional(answer.end) : std::nullopt;
}

/// How the system's lists of sockets name the end of a connection, also when it is one for IPv6.
std::string name_of(std::uint16_t port) {
  return fmt::format("{:08X}:{:04X}", htonl(INADDR_LOOPBACK), port);
}

bool is_listed_as_own(std::uint16_t from, std::uint16_t to) {
  bool is_listed = false;
  for (const char* const list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
    std::ifstream lines(list);
    for (std::string line; std::getline(lines, line); is_listed = true) {
      std::istringstream words(line);
      std::string number, local, remote, state, queues, timer, repeated;
      uid_t user = 0;
      if (!(words >> number >> local >> remote >> state >> queues >> timer >> repeated >> user)) continue;
      const bool is_open = state == "01";  // a closed one belongs to nobody
      if (is_open && local.ends_with(name_of(from)) && remote.ends_with(name_of(to))) return is_this_person(user);
    }
  }
  return !is_listed;
}

}  // namespace

bool is_own_loopback_connection(std::uint16_t from, std::uint16_t to) {
  if (const auto end = end_at(from, to)) return end->idiag_state == TCP_ESTABLISHED && is_this_person(end->idiag_uid);
  // Either it is gone, or the system answers no such questions.
  return !end_at(to, from) && is_listed_as_own(from, to);
}

}  // namespace zelto::platform
