/*
 * Opens sockets that are closed when the process executes another program, and marks existing ones
 * likewise.
 */
#include "async/open_socket.hpp"

#include <fcntl.h>
#include <sys/socket.h>

#include <cerrno>

namespace zelto::async {

int new_system_socket(int family, int type, int protocol, boost::system::error_code& error) {
  // Set in the same call, so no other thread can fork and execute in between.
  const int opened = ::socket(family, type | SOCK_CLOEXEC, protocol);
  if (opened < 0) error.assign(errno, boost::system::system_category());
  return opened;
}

void keep_to_process(int socket) {
  ::fcntl(socket, F_SETFD, FD_CLOEXEC);
}

}  // namespace zelto::async
