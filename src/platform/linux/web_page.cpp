#include "platform/web_page.hpp"

#include "platform/programs.hpp"

namespace zelto::platform {

bool shell_open_url(std::string_view address) {
  // On some desktops it stays for as long as the browser runs.
  return launch_program({"xdg-open", std::string(address)}, std::chrono::seconds(3));
}

}  // namespace zelto::platform
