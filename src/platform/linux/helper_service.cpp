#include "platform/helper_service.hpp"

#include <sys/socket.h>
#include <sys/un.h>

#include <cerrno>
#include <cstring>

#include "platform/linux/descriptor.hpp"

namespace zelto::platform {

std::filesystem::path helper_socket_path() {
  return "/run/zelto-remote/helper.socket";
}

Knock ask_helper_service(std::string_view request, std::error_code& failure) {
  // Never waits for a service that has stopped listening.
  const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  std::strcpy(address.sun_path, helper_socket_path().c_str());
  if (socket < 0 || ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    failure.assign(errno, std::system_category());
    return Knock::nobody_there;
  }
  const ssize_t sent = ::send(socket, request.data(), request.size(), MSG_NOSIGNAL);
  return sent == static_cast<ssize_t>(request.size()) ? Knock::sent : Knock::broken;
}

}  // namespace zelto::platform
