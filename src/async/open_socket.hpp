#pragma once

#include <unistd.h>

#include <boost/system/error_code.hpp>

namespace zelto::async {

/// Gives a socket of the system that no program started by this process inherits: such a program could read from it,
/// and would keep a line open that has been closed here.
int new_system_socket(int family, int type, int protocol, boost::system::error_code& error);

/// The same for one that a listener accepted, which is open to programs until then.
void keep_to_process(int socket);

/// Opens a socket or a listener, as its own `open` would, but keeps it to this process. A socket that connects needs
/// this before each attempt, or Asio opens it by itself.
template <class Socket>
boost::system::error_code open_socket(Socket& socket, const typename Socket::protocol_type& protocol) {
  boost::system::error_code error;
  const int opened = new_system_socket(protocol.family(), protocol.type(), protocol.protocol(), error);
  if (error) return error;
  socket.assign(protocol, opened, error);
  if (error) ::close(opened);
  return error;
}

}  // namespace zelto::async
