#pragma once

#include <cstdint>
#include <map>
#include <mutex>

#include "base/bytes.hpp"
#include "base/clock.hpp"

namespace zelto::rtc {

/// libusrsctp, which holds the associations of the whole process, with one clock for all, and may be entered by one
/// thread at a time. It runs without threads or sockets of its own. Whoever enters it also moves its clock, so it needs
/// no thread from us either.
class SctpLibrary {
public:
  /// Gets the packets that the library wants sent for one association.
  class User {
  public:
    /// `is_own_turn`: called from within this user's turn, so on its thread. Otherwise another user's turn moved the
    /// clock, and some timer has run out.
    virtual void on_output(BytesView packet, bool is_own_turn) = 0;

  protected:
    ~User() = default;
  };

  /// One user's stay in the library; everything called there is called within a turn.
  class Turn {
  public:
    Turn(const User& user, Instant now);
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

  private:
    std::lock_guard<std::mutex> lock_;
  };

  /// Names for the two ends of an association, which the library sees as an address. Only within a turn.
  static void* enter(User& user);
  static void leave(void* address);

private:
  static SctpLibrary& instance();
  SctpLibrary();
  static int on_output(void* address, void* packet, std::size_t size, std::uint8_t, std::uint8_t);
  void move_clock(Instant now);

  std::mutex mutex_;
  const User* visitor_ = nullptr;
  Instant clock_;
  std::map<void*, User*> users_;
  std::uintptr_t last_address_ = 0;
};

}  // namespace zelto::rtc
