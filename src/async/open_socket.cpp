#include "async/open_socket.hpp"

#include <sys/socket.h>

#include <cerrno>

namespace zelto::async {

int new_system_socket(int family, int type, int protocol, boost::system::error_code& error) {
  const int opened = ::socket(family, type | SOCK_CLOEXEC, protocol);
  if (opened < 0) error.assign(errno, boost::system::system_category());
  return opened;
}

}  // namespace zelto::async
