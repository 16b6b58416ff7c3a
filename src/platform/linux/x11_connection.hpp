#pragma once

#include <xcb/randr.h>
#include <xcb/render.h>
#include <xcb/xcb.h>
#include <xcb/xfixes.h>
#include <xcb/xinput.h>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/failure.hpp"
#include "platform/linux/kept_from_forks.hpp"

namespace zelto::platform {

struct FreeReply {
  void operator()(void* reply) const { std::free(reply); }
};
template <class T>
using X11Reply = std::unique_ptr<T, FreeReply>;

/// How many bytes the library's functions take for the content of a reply. They believe what it says, and a server can
/// be anybody's program.
constexpr std::uint64_t claimed_size(const auto&) {
  return 0;  // a fixed size, or counted by what came
}
constexpr std::uint64_t claimed_size(const xcb_get_property_reply_t& reply) {
  return std::uint64_t{reply.value_len} * (reply.format / 8u);
}
constexpr std::uint64_t claimed_size(const xcb_get_atom_name_reply_t& reply) {
  return reply.name_len;
}
constexpr std::uint64_t claimed_size(const xcb_query_tree_reply_t& reply) {
  return std::uint64_t{reply.children_len} * 4;
}
constexpr std::uint64_t claimed_size(const xcb_xfixes_get_cursor_image_and_name_reply_t& reply) {
  return std::uint64_t{reply.width} * reply.height * 4 + reply.nbytes;
}
// In these each entry of a list says how long it is. More than any server sends when one reaches beyond what came.
std::uint64_t claimed_size(const xcb_randr_get_monitors_reply_t& reply);
std::uint64_t claimed_size(const xcb_render_query_pict_formats_reply_t& reply);
std::uint64_t claimed_size(const xcb_input_xi_query_device_reply_t& reply);
std::uint64_t claimed_size(const xcb_input_query_device_state_reply_t& reply);

/// Whether the server sent all that will be read of a reply.
template <class T>
bool is_whole(const T& reply) {
  constexpr std::uint64_t shortest = 32;  // of all kinds
  const std::uint64_t more = std::uint64_t{reply.length} * 4;
  return sizeof(T) <= shortest + more && claimed_size(reply) <= more;
}

/// One connection to an X server, with the extensions that it offers made ready. Requests may come from any thread.
class X11Connection {
public:
  /// The server's password comes from the file that the environment names, unless the caller knows another one, or
  /// with an empty path that there is none.
  static Result<std::shared_ptr<X11Connection>> open(const std::string& display,
                                                     const std::optional<std::filesystem::path>& authority = {});
  ~X11Connection();
  X11Connection(const X11Connection&) = delete;
  X11Connection& operator=(const X11Connection&) = delete;

  operator xcb_connection_t*() const { return connection_; }
  const xcb_screen_t& screen() const { return *screen_; }
  xcb_window_t root() const { return screen_->root; }
  bool is_alive() const { return xcb_connection_has_error(connection_) == 0; }

  /// Wayland lets X programs see and touch other X programs only, never the screen.
  bool belongs_to_wayland() const { return belongs_to_wayland_; }
  bool has_monitors() const { return has_monitors_; }
  bool has_cursor_images() const { return has_cursor_images_; }
  bool has_input_test() const { return has_input_test_; }
  bool has_input_devices() const { return has_input_devices_; }
  bool has_damage() const { return has_damage_; }
  bool has_shared_memory() const { return has_shared_memory_; }
  bool has_composite() const { return has_composite_; }

  /// The types of events that tell of them. The library knows none any more when the connection is gone.
  std::uint8_t damage_event() const { return damage_event_; }
  std::uint8_t shape_event() const { return shape_event_; }

  /// Waits for the reply of a request: `x.reply(xcb_get_geometry_reply, xcb_get_geometry(x, window))`.
  template <class Read, class Cookie>
  auto reply(Read read, Cookie cookie) const {
    using T = std::remove_pointer_t<std::invoke_result_t<Read, xcb_connection_t*, Cookie, xcb_generic_error_t**>>;
    xcb_generic_error_t* error = nullptr;
    X11Reply<T> reply(read(connection_, cookie, &error));
    if (reply && is_whole(*reply)) return Result<X11Reply<T>>(std::move(reply));
    return Result<X11Reply<T>>(tl::unexpected(failure_of(error)));
  }

  /// Waits until a request without reply was carried out.
  Result<void> check(xcb_void_cookie_t cookie) const;

  /// The server's number for a name; none when the connection is gone.
  xcb_atom_t atom(std::string_view name) const;

  /// Asks the server once for each name.
  Result<std::string> atom_name(xcb_atom_t atom) const;

private:
  X11Connection(xcb_connection_t* connection, const xcb_screen_t* screen);
  void prepare_extensions();

  /// Takes over the error; none means that the connection is gone.
  static Failure failure_of(xcb_generic_error_t* error);

  xcb_connection_t* connection_;
  std::optional<KeptFromForks> kept_from_forks_;  // the server undoes what was done here when the connection ends
  const xcb_screen_t* screen_;
  bool belongs_to_wayland_ = false;
  bool has_monitors_ = false;
  bool has_cursor_images_ = false;
  bool has_input_test_ = false;
  bool has_input_devices_ = false;
  bool has_damage_ = false;
  bool has_shared_memory_ = false;
  bool has_composite_ = false;  // with all that puts pictures together from windows
  std::uint8_t damage_event_ = 0;
  std::uint8_t shape_event_ = 0;
  mutable std::mutex mutex_;
  mutable std::map<xcb_atom_t, std::string> atom_names_;
};

}  // namespace zelto::platform
