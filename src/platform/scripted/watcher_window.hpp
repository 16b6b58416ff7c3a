#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "platform/displays.hpp"

namespace zelto::platform {

/// A program with one window over the whole screen of an X server, as its user's hands see it: it can be painted on,
/// and it notes every event that it gets.
class WatcherWindow {
public:
  struct Options {
    Duration lag = {};          // how much later the program looks at each event, as large ones do
    bool answers_pings = true;  // tells who asks that it still reacts
    bool is_qt = false;         // which tells it to others
  };

  /// Each event reads like "key a", "key release a", "button 1 at 10,20" or "pointer 10,20".
  explicit WatcherWindow(const std::string& display);
  WatcherWindow(const std::string& display, const Options& options);
  ~WatcherWindow();
  WatcherWindow(const WatcherWindow&) = delete;
  WatcherWindow& operator=(const WatcherWindow&) = delete;

  void paint(const Rectangle& area, std::uint32_t color);

  /// Gives the server a picture, of four bytes a pixel in packed rows, that is wider or higher than the window may be.
  void load_page(std::uint32_t width, BytesView bgra);
  /// Writes a line of up to 255 letters on the page, in the one font that every server has.
  void write_on_page(std::int16_t left, std::int16_t base, std::string_view text);
  /// Shows a piece of the page at `area`, beginning with the page's row `top`.
  void show_page(const Rectangle& area, std::uint32_t top);

  /// Shows pixels of four bytes each, in packed rows. The server takes no more than some ten thousand at once.
  void draw(const Rectangle& area, BytesView bgra);

  /// Nobody sees the screen between the changes that `paint` makes.
  void change_at_once(const std::function<void()>& paint);

  void set_cursor(const std::string& name);

  /// The events so far, once they satisfy `is_enough` or time is up.
  std::vector<std::string> events_until(const std::function<bool(const std::vector<std::string>&)>& is_enough);
  std::vector<std::string> wait_for_events(std::size_t count);

  /// What the keys typed, once it is this long in bytes or time is up.
  std::string wait_for_text(std::size_t size);
  void forget();

  /// Keys and buttons that the server holds down.
  std::vector<std::string> held_down() const;

private:
  struct Client;
  void read_events(const std::stop_token& stop);
  void note(std::string event, std::string typed);

  std::unique_ptr<Client> client_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> events_;
  std::string text_;
  std::jthread reader_;
};

}  // namespace zelto::platform
