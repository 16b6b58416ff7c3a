/*
 * Lets a person try a viewer program by hand against a host that shares a scrolling virtual
 * screen. The network is entered before the services and the host start, and the host comes before
 * the viewer, which gets its number as an argument. Once the viewer's request arrives it is agreed
 * to, and typed text is echoed until the viewer exits.
 */
#include <fmt/format.h>

#include <chrono>
#include <cstdlib>

#include "base/error.hpp"
#include "platform/files.hpp"
#include "platform/programs.hpp"
#include "screen_link/moving_screen.hpp"
#include "screen_link/programs.hpp"
#include "screen_link/whole_session.hpp"
#include "support/local_services.hpp"
#include "support/own_home.hpp"
#include "support/own_network.hpp"
#include "support/signed_in_computer.hpp"

namespace zelto::screen_link {

using namespace std::chrono_literals;

void open_viewer(const std::string& viewer) {
  const test::OwnHome home;
  test::enter_own_network_if_possible();
  test::LocalServices services;
  MovingScreen screen;
  screen.move(MovingScreen::Motion::text);
  screen.show_typed_text();
  test::SignedInComputer host(home.folder() / "host", "Workshop", "pia@example.com", screen.display());

  const auto programs = home.folder() / "programs";
  test::add_browser(programs, "pia@example.com");
  const auto errors = home.folder() / "errors";
  // The window closes with this program, however that ends.
  platform::WatchedProgram window(
      {"setpriv", "--pdeathsig", "TERM", viewer, std::to_string(host.number()), home.folder() / "viewer"},
      {.environment = {{"PATH", fmt::format("{}:{}", programs.string(), getenv("PATH"))}}, .output_file = errors});
  const auto check = [&](int exit_code) {
    // The last 4096 bytes of the viewer's output become the error's text.
    const auto text = platform::read_file_tail(errors, 4096);
    require(exit_code == 0, fmt::format("The viewer did not end well\n{}", as_text(text.value())));
  };
  tell("A window opens with the screen of another computer. Type and click there; close it to end.");
  // Watches the viewer as well as the host, since a viewer that exits early would leave this
  // waiting for a request for ever.
  while (host.status()["phase"].text() != "incoming") {
    if (const auto exit_code = window.wait(50ms)) {
      check(*exit_code);
      return tell("It ended before it asked for the screen.");
    }
  }
  test::agree_to_request(host);
  while (!window.wait(50ms)) screen.show_typed_text();
  check(window.wait(0s).value());
}

}  // namespace zelto::screen_link
