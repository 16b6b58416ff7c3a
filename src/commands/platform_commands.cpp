/*
 * Connects commands to the system around the program: displays, clipboard, browser, wake signals
 * and received print jobs. Handlers read their arguments first and then pass lambdas that own what
 * they need to `on_worker` or `blocking`, so that slow system calls run apart from the command
 * itself. Nothing is kept between two commands.
 */
#include <fmt/format.h>

#include <string>
#include <utility>
#include <vector>

#include "account/browser/system_browser.hpp"
#include "async/worker.hpp"
#include "base/error.hpp"
#include "commands/families.hpp"
#include "features/printing/received_print_job.hpp"
#include "host/wake_on_lan.hpp"
#include "media/display_selection.hpp"
#include "session/view/status_snapshot.hpp"

namespace zelto::commands {
namespace {

/// This system asks nobody before a program sees the screen or moves the pointer.
bool is_granted() {
  return true;
}

Awaitable<> wake_on_lan(const CommandArgs& args) {
  constexpr std::size_t most_addresses = 4;
  std::vector<std::string> addresses = arg_text_list(args, "macs");
  // One to four addresses are accepted. A list of five is refused as a whole, before a signal is
  // sent to the first.
  require(!addresses.empty() && addresses.size() <= most_addresses,
          "No network address is known for this computer yet");
  // The lambda takes over the list, because it must not depend on this function's locals while a
  // worker runs it.
  const auto wake = [addresses = std::move(addresses)] {
    for (const std::string& address : addresses) host::send_wake_on_lan(address);
  };
  co_await async::on_worker(wake, "The wake signal could not be sent");
}

Awaitable<> open_browser(const CommandArgs& args) {
  return account::open_system_browser(arg_text(args, "url"));
}

// A display named "Left" with 1920 by 1080 pixels is shown as "Left · 1920 × 1080"; the id comes
// from `display_selection_id`, not from that text.
json::Value target_of(const media::DisplayInfo& display) {
  return json::object({{"full_display", true},
                       {"id", media::display_selection_id(display)},
                       {"name", fmt::format("{} · {} × {}", display.name, display.width, display.height)}});
}

Awaitable<json::Value> capture_targets(const EngineCore& core) {
  // Captures `seat` by itself and not the engine core. Listing and conversion both happen in the
  // lambda, so a failed listing is thrown from there, with the text that belongs to its error.
  const auto list = [seat = core.seat] {
    const auto displays = media::list_displays(seat->displays());
    if (!displays) throw EngineError(media::capture_error_text(displays.error()));
    json::Value::Array targets;
    for (const media::DisplayInfo& display : *displays) targets.push_back(target_of(display));
    return json::Value(std::move(targets));
  };
  return async::on_worker(list, "Display discovery failed");
}

Awaitable<> copy_connection_id(const EngineCore& core) {
  // The number comes from a status built for this call. Without a host number the command ends
  // before the clipboard is touched, and what was there stays.
  const session::EngineStatus status = co_await session::build_remote_status(core);
  const std::uint32_t number = require(status.host, "Make this computer available before copying its connection ID");
  co_await async::blocking([seat = core.seat, number] {
    platform::set_local_clipboard_text(seat->clipboard(), SecretText(std::to_string(number)));
  });
}

Awaitable<std::string> print_job(const CommandArgs& args) {
  auto path = args.get<std::string>("path");
  // The flag chooses the answer as well as the action: printing returns the text that the printing
  // function gives, opening returns the fixed word "opened".
  const auto handle = [path = std::move(path), open = arg_bool(args, "open")]() -> std::string {
    if (!open) return std::string(features::print_received_job(path));
    features::open_received_job(path);
    return "opened";
  };
  return async::on_worker(handle, "The print job could not be handled");
}

Awaitable<json::Value> remote_printing_status() {
  const bool is_installed = co_await async::blocking(features::printer_is_installed);
  co_return json::object({{"installed", is_installed}, {"supported", true}});
}

// Three names share `is_granted`, so asking for access and looking whether it is there give the
// same answer.
constexpr Command table[] = {
    command<is_granted>("screen_access"),
    command<is_granted>("request_screen_access"),
    command<is_granted>("request_input_access"),
    command<capture_targets>("capture_targets"),
    command<open_browser>("open_browser"),
    command<copy_connection_id>("copy_connection_id"),
    command<wake_on_lan>("wake_on_lan"),
    command<print_job>("print_job"),
    command<remote_printing_status>("remote_printing_status"),
};

}  // namespace

const CommandFamily platform_commands = table;

}  // namespace zelto::commands
