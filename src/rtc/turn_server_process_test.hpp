/*
 * Runs `turnserver` as a child process with a temporary folder of its own, and ends both with the
 * object. The constructor finds a port, makes the folder and forks, but does not wait for the
 * server to listen. Tests that connect over TCP therefore call `wait_until_it_accepts_connections`
 * first.
 */
#pragma once

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <filesystem>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "rtc/endpoint.hpp"

namespace zelto::rtc {

/// A real TURN server on the loopback address for tests, with the long-term credentials "user" and "secret".
class TurnServerProcess {
public:
  /// `options` are the program's own; what they leave open goes over the one port.
  explicit TurnServerProcess(std::string_view options = "--no-tls --no-dtls")
      : folder_(std::filesystem::temp_directory_path() / "turn-XXXXXX"), port_(find_free_port()) {
    // `mkdtemp` writes the real name over the X's, so it needs a string of its own to change.
    std::string folder = folder_.string();
    if (mkdtemp(folder.data()) == nullptr) throw std::runtime_error("no folder for the TURN server");
    folder_ = folder;
    std::istringstream command(fmt::format(
        "turnserver -n --no-cli --lt-cred-mech --user user:secret --realm test --listening-ip 127.0.0.1 "
        "--listening-port {0} --tls-listening-port {0} --relay-ip 127.0.0.1 --allow-loopback-peers --relay-threads 1 "
        "--pidfile {1}/pid --db {1}/db --log-file {1}/log --simple-log --no-stdout-log {2}",
        port_, folder, options));
    // Splits at white space and knows no quotes, so neither the folder nor an option may contain a
    // space.
    std::vector<std::string> words{std::istream_iterator<std::string>(command), {}};
    std::vector<char*> arguments;
    // These point into `words`, which must stay as it is until `execvp`. The null pointer marks
    // the end of the list.
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    // The words are ready before the fork, so the child need not build any strings.
    process_ = fork();
    if (process_ < 0) throw std::runtime_error("the TURN server did not start");
    if (process_ == 0) {
      // It ends with the test, however that ends.
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      const int nowhere = open("/dev/null", O_WRONLY);
      dup2(nowhere, 1);
      dup2(nowhere, 2);
      execvp(arguments[0], arguments.data());
      // Reached only when `execvp` fails. `_exit` skips the exit handlers and buffers that the
      // child copied from the test.
      _exit(127);
    }
  }

  ~TurnServerProcess() {
    kill(process_, SIGKILL);
    // Waits until the server is gone, so that it writes nothing more into the folder and leaves no
    // zombie.
    waitpid(process_, nullptr, 0);
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
  }

  // A copy would kill the same process and remove the same folder a second time.
  TurnServerProcess(const TurnServerProcess&) = delete;
  TurnServerProcess& operator=(const TurnServerProcess&) = delete;

  /// It listens there soon, for UDP and TCP.
  std::uint16_t port() const { return port_; }
  /// Whoever comes over UDP asks again by itself.
  void wait_until_it_accepts_connections() const {
    boost::asio::io_context context;
    boost::system::error_code error;
    do {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      boost::asio::ip::tcp::socket(context).connect({boost::asio::ip::address_v4::loopback(), port_}, error);
    } while (error);
  }
  std::string url() const { return "turn:127.0.0.1:" + std::to_string(port_); }

private:
  static std::uint16_t find_free_port() {
    boost::asio::io_context context;
    // The system picks a free UDP port, and the same number is then tried for TCP. If that is
    // taken, the next round starts with another. Both sockets close on return, which leaves the
    // port to the server.
    while (true) {
      const boost::asio::ip::udp::socket socket(context, {boost::asio::ip::address_v4::loopback(), 0});
      boost::asio::ip::tcp::acceptor listener(context, boost::asio::ip::tcp::v4());
      const Endpoint found = socket.local_endpoint();
      boost::system::error_code is_taken;  // for streams
      listener.bind({found.address(), found.port()}, is_taken);
      if (!is_taken) return found.port();
    }
  }

  std::filesystem::path folder_;
  std::uint16_t port_;
  pid_t process_ = 0;
};

}  // namespace zelto::rtc
