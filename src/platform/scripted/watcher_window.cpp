/*
 * Shows a window over a whole X screen that writes down the input it gets and draws what a test
 * wants. The constructor connects, reads the keyboard layout, makes the window, and last starts a
 * thread that reads events. That thread turns them into lines and typed text under the mutex and
 * wakes whoever waits for them. Drawing happens on the caller's thread over the same connection.
 * Once the thread runs, the keyboard state belongs to it alone.
 */
#include "platform/scripted/watcher_window.hpp"

#include <fmt/format.h>
#include <poll.h>
#include <xcb/xfixes.h>
#include <xkbcommon/xkbcommon-x11.h>

#include <array>

#include "base/error.hpp"
#include "platform/linux/x11_connection.hpp"
#include "platform/linux/xcb_xkb.hpp"

namespace zelto::platform {
namespace {

// After this time the waiting methods return what there is; they do not fail.
constexpr std::chrono::seconds longest_wait{10};

}  // namespace

struct WatcherWindow::Client {
  std::shared_ptr<X11Connection> x;
  xcb_window_t window;
  xcb_gcontext_t painter;
  xcb_pixmap_t page = XCB_NONE;
  Duration lag;
  // Decides which event mask the answer to a ping is sent with.
  bool is_qt;
  // The layout comes from the server and not from files, so no include paths are needed.
  xkb_context* context = xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES);
  xkb_keymap* keymap = nullptr;
  xkb_state* state = nullptr;
  std::uint8_t first_xkb_event = 0;

  // The three functions accept null, so this also works when no layout was ever read.
  ~Client() {
    xkb_state_unref(state);
    xkb_keymap_unref(keymap);
    xkb_context_unref(context);
  }

  /// A server that has just ended tells no new one.
  void read_layout() {
    const std::int32_t device = xkb_x11_get_core_keyboard_device_id(*x);
    xkb_keymap* const present = xkb_x11_keymap_new_from_device(context, *x, device, XKB_KEYMAP_COMPILE_NO_FLAGS);
    if (present == nullptr) return;
    // The old layout is let go only now that there is a new one, so keys can still be translated
    // if the server gave none. The new state starts without modifiers; `symbol_of` sets them for
    // each key.
    xkb_state_unref(state);
    xkb_keymap_unref(keymap);
    keymap = present;
    state = xkb_state_new(keymap);
  }

  /// Waits until the event is as old as this program is slow. Servers stamp events with the monotonic clock.
  void lag_behind(std::uint32_t server_time, const std::stop_token& stop) const {
    // Server times are 32 bits of milliseconds and start again from 0 after about 49.7 days.
    // Subtracting without a sign stays right across that: a stamp of 4,294,967,290 and a clock at
    // 5 give 11 ms.
    const auto age = [server_time] {
      const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(SteadyClock::now().time_since_epoch());
      return std::chrono::milliseconds(static_cast<std::uint32_t>(now.count()) - server_time);
    };
    while (age() < lag && !stop.stop_requested()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  xkb_keysym_t symbol_of(const xcb_key_press_event_t& key) const {
    // The low eight bits are the modifiers, and bits 13 and 14 the layout group, which goes in as
    // the locked one. A state of 0x2001 means the first modifier, Shift, and group 1.
    xkb_state_update_mask(state, key.state & 0xff, 0, 0, 0, 0, (key.state >> 13) & 3);
    return xkb_state_key_get_one_sym(state, key.detail);
  }
};

WatcherWindow::WatcherWindow(const std::string& display) : WatcherWindow(display, Options{}) {}

WatcherWindow::WatcherWindow(const std::string& display, const Options& options) : client_(std::make_unique<Client>()) {
  auto connection = X11Connection::open(display);
  if (!connection) throw EngineError("The window's server is not there");
  client_->x = std::move(*connection);
  client_->lag = options.lag;
  client_->is_qt = options.is_qt;
  const X11Connection& x = *client_->x;
  // XKB has to be set up before its other calls. This also tells the number that XKB events have
  // on this server, by which `read_events` knows them.
  xkb_x11_setup_xkb_extension(x, XKB_X11_MIN_MAJOR_XKB_VERSION, XKB_X11_MIN_MINOR_XKB_VERSION,
                              XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr, nullptr, &client_->first_xkb_event,
                              nullptr);
  constexpr std::uint16_t layout_events = XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY;
  xcb_xkb_select_events(x, XCB_XKB_ID_USE_CORE_KBD, layout_events, 0, layout_events, 0xff, 0xff, nullptr);
  // The layout is read after the events were asked for, so a change in between is still announced.
  client_->read_layout();

  client_->window = xcb_generate_id(x);
  // The values have to be in the order of the mask's bits: background, override-redirect, events.
  // With override-redirect no window manager moves or frames the window, but none gives it the
  // focus either, so that is done below.
  const std::array<std::uint32_t, 3> values = {x.screen().black_pixel, 1,
                                               XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE |
                                                   XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE |
                                                   XCB_EVENT_MASK_POINTER_MOTION};
  xcb_create_window(x, XCB_COPY_FROM_PARENT, client_->window, x.root(), 0, 0, x.screen().width_in_pixels,
                    x.screen().height_in_pixels, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                    XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values.data());
  // Lists the ping among the window's protocols, which tells a window manager that it may send
  // one.
  if (options.answers_pings) {
    const xcb_atom_t ping = x.atom("_NET_WM_PING");
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, client_->window, x.atom("WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1, &ping);
  }
  xcb_map_window(x, client_->window);
  // The window has to be mapped first, because X refuses the focus to one that cannot be seen.
  xcb_set_input_focus(x, XCB_INPUT_FOCUS_POINTER_ROOT, client_->window, XCB_CURRENT_TIME);
  client_->painter = xcb_generate_id(x);
  constexpr std::uint32_t no_events = 0;
  // Without graphics exposures, `show_page` does not cause an event for each copy. The requests
  // before this one are not checked; but the context is made for the window, so it fails as well
  // if there is no window.
  if (!x.check(xcb_create_gc_checked(x, client_->painter, client_->window, XCB_GC_GRAPHICS_EXPOSURES, &no_events))) {
    throw EngineError("The window could not be made");
  }
  // The thread comes last, when all that it uses is there.
  reader_ = std::jthread([this](const std::stop_token& stop) {
    while (!stop.stop_requested()) read_events(stop);
  });
}

// The thread's own destructor asks it to stop and waits for it, so what the thread uses has to be
// declared before `reader_`. A poll without events delays this by up to 20 ms.
WatcherWindow::~WatcherWindow() = default;

void WatcherWindow::paint(const Rectangle& area, std::uint32_t color) {
  const X11Connection& x = *client_->x;
  // The color stays in the painter, which all drawing shares, so whoever needs another one has to
  // set it.
  xcb_change_gc(x, client_->painter, XCB_GC_FOREGROUND, &color);
  const xcb_rectangle_t rectangle{static_cast<std::int16_t>(area.left), static_cast<std::int16_t>(area.top),
                                  static_cast<std::uint16_t>(area.width), static_cast<std::uint16_t>(area.height)};
  x.check(xcb_poly_fill_rectangle_checked(x, client_->window, client_->painter, 1, &rectangle));
}

void WatcherWindow::load_page(std::uint32_t width, BytesView bgra) {
  const X11Connection& x = *client_->x;
  // The width must not be 0, and `bgra` has to hold whole rows: 1,280,000 bytes at a width of 800
  // are 400 rows of 3,200 bytes.
  const std::size_t row = std::size_t{4} * width;
  if (client_->page != XCB_NONE) xcb_free_pixmap(x, client_->page);
  client_->page = xcb_generate_id(x);
  xcb_create_pixmap(x, x.screen().root_depth, client_->page, client_->window, static_cast<std::uint16_t>(width),
                    static_cast<std::uint16_t>(bgra.size() / row));
  constexpr std::size_t rows_at_once = 32;  // servers take no larger requests
  for (std::int16_t top = 0; !bgra.empty(); top += rows_at_once) {
    // The last request takes what is left: 100 rows go as 32, 32, 32 and 4.
    const BytesView rows = bgra.first(std::min(bgra.size(), rows_at_once * row));
    xcb_put_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, client_->page, client_->painter, static_cast<std::uint16_t>(width),
                  static_cast<std::uint16_t>(rows.size() / row), 0, top, 0, x.screen().root_depth,
                  static_cast<std::uint32_t>(rows.size()), rows.data());
    bgra = bgra.subspan(rows.size());
  }
}

// `base` is the line that the letters stand on. A page has to be loaded, and the text can have at
// most 255 characters, as the request holds their count in one byte. The text is black, and its
// background is painted white with it.
void WatcherWindow::write_on_page(std::int16_t left, std::int16_t base, std::string_view text) {
  const X11Connection& x = *client_->x;
  const xcb_font_t font = xcb_generate_id(x);
  constexpr std::string_view name = "fixed";
  xcb_open_font(x, font, name.size(), name.data());
  const std::array<std::uint32_t, 3> values = {x.screen().black_pixel, x.screen().white_pixel, font};
  xcb_change_gc(x, client_->painter, XCB_GC_FOREGROUND | XCB_GC_BACKGROUND | XCB_GC_FONT, values.data());
  x.check(xcb_image_text_8_checked(x, static_cast<std::uint8_t>(text.size()), client_->page, client_->painter, left,
                                   base, text.data()));
  // The server keeps the font for as long as the painter refers to it, so the handle can go.
  xcb_close_font(x, font);
}

// `top` is the row of the page that appears at the upper edge of the area, so a larger one scrolls
// down; columns stay where they are. The copy happens inside the server, without sending pixels
// again.
void WatcherWindow::show_page(const Rectangle& area, std::uint32_t top) {
  const X11Connection& x = *client_->x;
  x.check(xcb_copy_area_checked(x, client_->page, client_->window, client_->painter,
                                static_cast<std::int16_t>(area.left), static_cast<std::int16_t>(top),
                                static_cast<std::int16_t>(area.left), static_cast<std::int16_t>(area.top),
                                static_cast<std::uint16_t>(area.width), static_cast<std::uint16_t>(area.height)));
}

void WatcherWindow::draw(const Rectangle& area, BytesView bgra) {
  const X11Connection& x = *client_->x;
  // All pixels go in one request, so `bgra` has to match the area exactly, 80,000 bytes for 200 by
  // 100, and must not exceed the server's largest request.
  x.check(xcb_put_image_checked(x, XCB_IMAGE_FORMAT_Z_PIXMAP, client_->window, client_->painter,
                                static_cast<std::uint16_t>(area.width), static_cast<std::uint16_t>(area.height),
                                static_cast<std::int16_t>(area.left), static_cast<std::int16_t>(area.top), 0,
                                x.screen().root_depth, static_cast<std::uint32_t>(bgra.size()), bgra.data()));
}

void WatcherWindow::change_at_once(const std::function<void()>& paint) {
  const X11Connection& x = *client_->x;
  // While the server is grabbed it serves this connection alone, so other programs see the screen
  // before or after the change and nothing between. `paint` must not wait for another X program,
  // because that one stands still.
  xcb_grab_server(x);
  paint();
  xcb_ungrab_server(x);
  // Without the flush the release could stay in the buffer, and all other programs would go on
  // waiting.
  xcb_flush(x);
}

void WatcherWindow::set_cursor(const std::string& name) {
  const X11Connection& x = *client_->x;
  const xcb_pixmap_t shape = xcb_generate_id(x);
  // The shape is never drawn, so its look is undefined; what counts is the name, which programs
  // can ask for through XFixes.
  xcb_create_pixmap(x, 1, shape, x.root(), 8, 8);
  const xcb_cursor_t cursor = xcb_generate_id(x);
  xcb_create_cursor(x, cursor, shape, shape, 0, 0, 0, 0xffff, 0xffff, 0xffff, 0, 0);
  xcb_xfixes_set_cursor_name(x, cursor, static_cast<std::uint16_t>(name.size()), name.data());
  x.check(xcb_change_window_attributes_checked(x, client_->window, XCB_CW_CURSOR, &cursor));
  // The window holds on to the cursor, so both handles can be given back.
  xcb_free_pixmap(x, shape);
  xcb_free_cursor(x, cursor);
}

void WatcherWindow::note(std::string event, std::string typed) {
  {
    // The line and its text are added under one lock, so a reader does not find one without the
    // other.
    const std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
    text_ += typed;
  }
  changed_.notify_all();
}

void WatcherWindow::read_events(const std::stop_token& stop) {
  const X11Connection& x = *client_->x;
  pollfd wanted{xcb_get_file_descriptor(x), POLLIN, 0};
  // The short limit lets the thread notice a stop. The result is ignored on purpose: a call on
  // another thread may already have read events from the socket into XCB's queue, where poll does
  // not see them.
  poll(&wanted, 1, 20);
  while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
    // The top bit marks events that another client sent. Without it they are treated like the
    // server's own: 161 becomes 33, a client message.
    const std::uint8_t type = event->response_type & 0x7f;
    if (type == client_->first_xkb_event) {
      // Both kinds of XKB event asked for have their time in the same place, so one cast serves
      // for both. Keys that come after the change wait behind it in the queue, as they do in a
      // slow program.
      client_->lag_behind(reinterpret_cast<const xcb_xkb_map_notify_event_t&>(*event).time, stop);
      client_->read_layout();
      continue;
    }
    if (type == XCB_CLIENT_MESSAGE) {
      // A ping is answered by sending the same message back to the root window. Whatever its kind,
      // each client message is answered in this way.
      auto answer = reinterpret_cast<const xcb_client_message_event_t&>(*event);
      answer.response_type = XCB_CLIENT_MESSAGE;
      answer.window = x.root();
      const std::uint32_t hearers =
          client_->is_qt ? XCB_EVENT_MASK_STRUCTURE_NOTIFY : XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
      xcb_send_event(x, 0, x.root(), hearers | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                     reinterpret_cast<const char*>(&answer));
      xcb_flush(x);
      continue;
    }
    // Key, button and motion events have the same layout in the protocol, so their detail, time
    // and position can be read through one type.
    const auto& input = reinterpret_cast<const xcb_key_press_event_t&>(*event);
    if (type == XCB_KEY_PRESS || type == XCB_KEY_RELEASE) {
      // Only keys and layout changes are held back; button and pointer events are noted as soon as
      // their turn comes.
      client_->lag_behind(input.time, stop);
      const xkb_keysym_t symbol = client_->symbol_of(input);
      std::array<char, 64> name{};
      xkb_keysym_get_name(symbol, name.data(), name.size());
      std::array<char, 8> typed{};
      // Only a press types something. The array starts as zeros, so a release adds an empty text:
      // pressing and releasing A gives "key a", "key release a" and the text "a".
      if (type == XCB_KEY_PRESS) xkb_keysym_to_utf8(symbol, typed.data(), typed.size());
      note(fmt::format("key {}{}", type == XCB_KEY_PRESS ? "" : "release ", name.data()), typed.data());
    } else if (type == XCB_BUTTON_PRESS || type == XCB_BUTTON_RELEASE) {
      note(fmt::format("button {}{} at {},{}", type == XCB_BUTTON_PRESS ? "" : "release ", input.detail, input.root_x,
                       input.root_y),
           "");
    } else if (type == XCB_MOTION_NOTIFY) {
      note(fmt::format("pointer {},{}", input.root_x, input.root_y), "");
    }
  }
}

std::vector<std::string> WatcherWindow::events_until(
    const std::function<bool(const std::vector<std::string>&)>& is_enough) {
  std::unique_lock lock(mutex_);
  // The condition is checked before the first wait, so events from before the call count too,
  // unless `forget` was called. It runs under the mutex, so it must not call methods of this
  // window that lock it.
  changed_.wait_for(lock, longest_wait, [&] { return is_enough(events_); });
  return events_;
}

std::vector<std::string> WatcherWindow::wait_for_events(std::size_t count) {
  return events_until([count](const auto& events) { return events.size() >= count; });
}

std::string WatcherWindow::wait_for_text(std::size_t size) {
  std::unique_lock lock(mutex_);
  // The size is in bytes of UTF-8, so a letter such as é counts as 2.
  changed_.wait_for(lock, longest_wait, [&] { return text_.size() >= size; });
  return text_;
}

void WatcherWindow::forget() {
  const std::lock_guard lock(mutex_);
  events_.clear();
  text_.clear();
}

std::vector<std::string> WatcherWindow::held_down() const {
  const X11Connection& x = *client_->x;
  std::vector<std::string> held;
  // The server itself is asked, so this also finds keys whose events did not reach the window.
  const auto keys = x.reply(xcb_query_keymap_reply, xcb_query_keymap(x));
  const auto pointer = x.reply(xcb_query_pointer_reply, xcb_query_pointer(x, x.root()));
  if (!keys || !pointer) return {"the server is gone"};
  for (unsigned key = 0; key < 256; ++key) {
    // The server sends one bit for each key code: code 38 is bit 6 of byte 4.
    if (((*keys)->keys[key / 8] >> (key % 8) & 1) != 0) held.push_back(fmt::format("key {}", key));
  }
  for (unsigned button = 1; button <= 5; ++button) {
    // The buttons have neighboring bits from 256 on, so button 3 is 1,024.
    if (((*pointer)->mask & (XCB_BUTTON_MASK_1 << (button - 1))) != 0) held.push_back(fmt::format("button {}", button));
  }
  return held;
}

}  // namespace zelto::platform
