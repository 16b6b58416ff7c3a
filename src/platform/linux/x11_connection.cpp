#include "platform/linux/x11_connection.hpp"

#include <sys/socket.h>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/shape.h>
#include <xcb/shm.h>
#include <xcb/xtest.h>

#include <cerrno>
#include <cstdlib>
#include <limits>
#include <string_view>

#include "base/bytes.hpp"
#include "platform/linux/login_session.hpp"
#include "platform/linux/x11_authority.hpp"
#include "platform/linux/xcb_xkb.hpp"

namespace zelto::platform {
namespace {

/// The library looks for the server's password in a way that only one thread at a time may use.
xcb_connection_t* connect_alone(const std::string& display, int& screen) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  return xcb_connect(display.c_str(), &screen);
}

xcb_connection_t* connect_with_password(const std::string& display, X11Password password, int& screen) {
  xcb_auth_info_t told{static_cast<int>(password.kind.size()), password.kind.data(),
                       static_cast<int>(password.data.size()), reinterpret_cast<char*>(password.data.data())};
  return xcb_connect_to_display_with_auth_info(display.c_str(), &told, &screen);
}

constexpr auto more_than_any_sends = std::numeric_limits<std::uint64_t>::max();

/// Goes over the entries of a list. False when one of them reaches beyond what the server sent. The first `least` bytes
/// of an entry tell its size.
bool skip_entries(ByteReader& sent, std::uint64_t count, std::size_t least, int (*size_of)(const void*)) {
  for (; count > 0; --count) {
    if (sent.remaining() < least) return false;
    const auto size = static_cast<std::size_t>(size_of(sent.rest().data()));
    if (size < least || !sent.take(size)) return false;  // entries without a size would have no end
  }
  return true;
}

/// What follows the head of a reply.
ByteReader content_of(const auto& reply) {
  return ByteReader({reinterpret_cast<const std::uint8_t*>(&reply + 1), std::size_t{4} * reply.length});
}

const xcb_screen_t* screen_number(xcb_connection_t* connection, int number) {
  // The server may claim more than it has sent.
  const xcb_setup_t* const setup = xcb_get_setup(connection);
  const auto* const begin = reinterpret_cast<const std::uint8_t*>(setup);
  ByteReader sent({begin, 8 + std::size_t{4} * setup->length});
  auto screens = xcb_setup_roots_iterator(setup);
  if (!sent.take(static_cast<std::size_t>(reinterpret_cast<const std::uint8_t*>(screens.data) - begin))) return nullptr;
  for (; screens.rem > 0; xcb_screen_next(&screens), --number) {
    const bool is_there = sent.take(sizeof(xcb_screen_t)) &&
                          skip_entries(sent, screens.data->allowed_depths_len, sizeof(xcb_depth_t), xcb_depth_sizeof);
    if (!is_there) return nullptr;
    if (number == 0) return screens.data;
  }
  return nullptr;
}

/// Memory is handed over as a file descriptor, which only a local socket carries.
bool is_local(const X11Connection& x) {
  sockaddr_storage address{};
  socklen_t size = sizeof(address);
  return getsockname(xcb_get_file_descriptor(x), reinterpret_cast<sockaddr*>(&address), &size) == 0 &&
         address.ss_family == AF_UNIX;
}

// Servers inside Wayland say so by an extension. Older ones show it by the names of their devices, or of their
// monitors.

bool has_wayland_extension(const X11Connection& x) {
  const std::string_view name = "XWAYLAND";
  const auto found = x.reply(xcb_query_extension_reply, xcb_query_extension(x, name.size(), name.data()));
  return found && (*found)->present != 0;
}

bool has_wayland_devices(const X11Connection& x) {
  if (!x.reply(xcb_input_xi_query_version_reply, xcb_input_xi_query_version(x, 2, 2))) return false;
  const auto devices = x.reply(xcb_input_xi_query_device_reply, xcb_input_xi_query_device(x, XCB_INPUT_DEVICE_ALL));
  if (!devices) return false;
  for (auto device = xcb_input_xi_query_device_infos_iterator(devices->get()); device.rem > 0;
       xcb_input_xi_device_info_next(&device)) {
    const std::string_view name(xcb_input_xi_device_info_name(device.data),
                                static_cast<std::size_t>(xcb_input_xi_device_info_name_length(device.data)));
    if (name.starts_with("xwayland-")) return true;
  }
  return false;
}

bool has_wayland_monitors(const X11Connection& x) {
  const auto monitors = x.reply(xcb_randr_get_monitors_reply, xcb_randr_get_monitors(x, x.root(), 1));
  if (!monitors) return false;
  for (auto monitor = xcb_randr_get_monitors_monitors_iterator(monitors->get()); monitor.rem > 0;
       xcb_randr_monitor_info_next(&monitor)) {
    if (x.atom_name(monitor.data->name).value_or("").starts_with("XWAYLAND")) return true;
  }
  return false;
}

}  // namespace

std::uint64_t claimed_size(const xcb_randr_get_monitors_reply_t& reply) {
  ByteReader sent = content_of(reply);
  const bool is_whole =
      skip_entries(sent, reply.nMonitors, sizeof(xcb_randr_monitor_info_t), xcb_randr_monitor_info_sizeof);
  return is_whole ? 0 : more_than_any_sends;
}

std::uint64_t claimed_size(const xcb_render_query_pict_formats_reply_t& reply) {
  ByteReader sent = content_of(reply);
  if (!sent.take(sizeof(xcb_render_pictforminfo_t) * reply.num_formats)) return more_than_any_sends;
  for (std::uint32_t screen = 0; screen < reply.num_screens; ++screen) {
    const auto depths = sent.u32_little();
    const bool is_whole = depths && sent.take(sizeof(xcb_render_pictformat_t)) &&
                          skip_entries(sent, *depths, sizeof(xcb_render_pictdepth_t), xcb_render_pictdepth_sizeof);
    if (!is_whole) return more_than_any_sends;
  }
  return 0;
}

std::uint64_t claimed_size(const xcb_input_xi_query_device_reply_t& reply) {
  constexpr std::size_t smallest_class = 8;
  ByteReader sent = content_of(reply);
  for (unsigned number = 0; number < reply.num_infos; ++number) {
    const auto* const device = reinterpret_cast<const xcb_input_xi_device_info_t*>(sent.rest().data());
    const bool is_whole = sent.take(sizeof(*device)) && sent.take((device->name_len + 3u) & ~3u) &&
                          skip_entries(sent, device->num_classes, smallest_class, xcb_input_device_class_sizeof);
    if (!is_whole) return more_than_any_sends;
  }
  return 0;
}

std::uint64_t claimed_size(const xcb_input_query_device_state_reply_t& reply) {
  // The library's own function reads all of it.
  const auto size_of = [](const void* part) {
    const auto* const bytes = static_cast<const std::uint8_t*>(part);
    return bytes[0] == XCB_INPUT_INPUT_CLASS_VALUATOR ? 4 + 4 * bytes[2] : int{sizeof(xcb_input_key_state_t)};
  };
  ByteReader sent = content_of(reply);
  return skip_entries(sent, reply.num_classes, 4, size_of) ? 0 : more_than_any_sends;
}

Result<std::shared_ptr<X11Connection>> X11Connection::open(const std::string& display,
                                                           const std::optional<std::filesystem::path>& authority) {
  if (display.empty()) {
    // Wayland needs no X server.
    const bool has_wayland = std::getenv("WAYLAND_DISPLAY") != nullptr;
    return tl::unexpected(has_wayland ? Failure::belongs_to_wayland() : Failure::not_found());
  }
  int number = 0;
  xcb_connection_t* const connection =
      authority ? connect_with_password(display, x11_password_of(*authority, x11_server_number(display)), number)
                : connect_alone(display, number);
  const xcb_screen_t* screen = nullptr;
  if (xcb_connection_has_error(connection) == 0) screen = screen_number(connection, number);
  if (screen == nullptr) {
    xcb_disconnect(connection);
    return tl::unexpected(Failure::system_call(ECONNREFUSED));
  }
  std::shared_ptr<X11Connection> opened(new X11Connection(connection, screen));
  opened->prepare_extensions();
  // Whoever brings the password knows that it is no Wayland. Such a server may be anybody's, and nothing says how long
  // its lists really are.
  if (!authority) {
    opened->belongs_to_wayland_ = has_wayland_extension(*opened) ||
                                  (opened->has_input_devices_ && has_wayland_devices(*opened)) ||
                                  (opened->has_monitors_ && has_wayland_monitors(*opened));
  }
  if (!opened->is_alive()) return tl::unexpected(Failure::system_call(ECONNRESET));
  return opened;
}

X11Connection::X11Connection(xcb_connection_t* connection, const xcb_screen_t* screen)
    : connection_(connection), kept_from_forks_(xcb_get_file_descriptor(connection)), screen_(screen) {}

X11Connection::~X11Connection() {
  kept_from_forks_.reset();
  xcb_disconnect(connection_);
}

void X11Connection::prepare_extensions() {
  // A request of an extension that the server lacks ends the connection, so each is looked up before.
  xcb_extension_t* const extensions[] = {&xcb_composite_id, &xcb_damage_id, &xcb_input_id, &xcb_randr_id,
                                         &xcb_render_id,    &xcb_shape_id,  &xcb_shm_id,   &xcb_test_id,
                                         &xcb_xfixes_id,    &xcb_xkb_id};
  for (xcb_extension_t* extension : extensions) xcb_prefetch_extension_data(connection_, extension);
  const auto find = [&](xcb_extension_t& extension) {
    const xcb_query_extension_reply_t* data = xcb_get_extension_data(connection_, &extension);
    return data != nullptr && data->present != 0 ? data : nullptr;
  };
  const auto has = [&](xcb_extension_t& extension) { return find(extension) != nullptr; };
  if (const auto* const damage = find(xcb_damage_id)) damage_event_ = damage->first_event + XCB_DAMAGE_NOTIFY;
  if (const auto* const shape = find(xcb_shape_id)) shape_event_ = shape->first_event + XCB_SHAPE_NOTIFY;
  const bool has_xfixes = has(xcb_xfixes_id);
  if (has_xfixes) reply(xcb_xfixes_query_version_reply, xcb_xfixes_query_version(connection_, 5, 0));
  if (has(xcb_damage_id) && has_xfixes) {
    has_damage_ = reply(xcb_damage_query_version_reply, xcb_damage_query_version(connection_, 1, 1)).has_value();
  }
  if (has(xcb_composite_id) && has(xcb_render_id) && has(xcb_shape_id) && has_xfixes) {
    has_composite_ =
        reply(xcb_composite_query_version_reply, xcb_composite_query_version(connection_, 0, 4)).has_value() &&
        reply(xcb_render_query_version_reply, xcb_render_query_version(connection_, 0, 11)).has_value();
  }
  if (has(xcb_shm_id) && is_local(*this)) {
    const auto version = reply(xcb_shm_query_version_reply, xcb_shm_query_version(connection_));
    // Handing over memory by file descriptor came with 1.2.
    has_shared_memory_ = version && ((*version)->major_version > 1 || (*version)->minor_version >= 2);
  }
  has_monitors_ =
      has(xcb_randr_id) && reply(xcb_randr_query_version_reply, xcb_randr_query_version(connection_, 1, 5)).has_value();
  has_cursor_images_ = has_xfixes;
  has_input_devices_ = has(xcb_input_id);
  has_input_test_ = has(xcb_test_id) && has(xcb_xkb_id);
}

Result<void> X11Connection::check(xcb_void_cookie_t cookie) const {
  xcb_generic_error_t* const error = xcb_request_check(connection_, cookie);
  if (error == nullptr && is_alive()) return {};
  return tl::unexpected(failure_of(error));
}

xcb_atom_t X11Connection::atom(std::string_view name) const {
  const auto found = reply(xcb_intern_atom_reply,
                           xcb_intern_atom(connection_, 0, static_cast<std::uint16_t>(name.size()), name.data()));
  return found ? (*found)->atom : XCB_ATOM_NONE;
}

Result<std::string> X11Connection::atom_name(xcb_atom_t atom) const {
  if (atom == XCB_ATOM_NONE) return std::string();
  {
    const std::lock_guard lock(mutex_);
    if (const auto known = atom_names_.find(atom); known != atom_names_.end()) return known->second;
  }
  const auto answer = reply(xcb_get_atom_name_reply, xcb_get_atom_name(connection_, atom));
  if (!answer) return tl::unexpected(answer.error());
  const std::string name(xcb_get_atom_name_name(answer->get()),
                         static_cast<std::size_t>(xcb_get_atom_name_name_length(answer->get())));
  const std::lock_guard lock(mutex_);
  return atom_names_.try_emplace(atom, name).first->second;
}

Failure X11Connection::failure_of(xcb_generic_error_t* error) {
  if (error == nullptr) return Failure::access_lost();
  const X11Reply<xcb_generic_error_t> owned(error);
  return Failure::x_error(error->error_code);
}

}  // namespace zelto::platform
