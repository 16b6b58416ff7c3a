#pragma once

#include <cstdint>
#include <tl/expected.hpp>

namespace zelto::platform {

/// What a facility of the computer answers when it cannot do its work. People see the code, the engine decides by kind.
struct Failure {
  enum class Kind { access_denied, access_lost, not_found, timed_out, other };

  Kind kind = Kind::other;
  std::uint32_t code = 0;

  static Failure access_denied() { return {Kind::access_denied, 0x80070005}; }
  static Failure access_lost() { return {Kind::access_lost, 0x887A0026}; }
  static Failure not_found() { return {Kind::not_found, 0x887A0002}; }
  static Failure timed_out() { return {Kind::timed_out, 0x887A0027}; }

  /// The screen belongs to Wayland. Not a denied access: trying again would not help.
  static Failure belongs_to_wayland() { return {Kind::other, 0xA0570001}; }

  /// From the `errno` of a system call.
  static Failure system_call(int error);

  /// From the error code of an X server.
  static Failure x_error(std::uint8_t error) { return {Kind::other, 0xA0580000u + error}; }

  bool operator==(const Failure&) const = default;
};

template <class T>
using Result = tl::expected<T, Failure>;

}  // namespace zelto::platform
