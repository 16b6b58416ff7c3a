#pragma once

#include <memory>
#include <string>

#include "platform/failure.hpp"

namespace zelto::platform {

/// Keeps the people in front of the computer from something for as long as it exists, and no longer than this process.
class Protection {
public:
  /// Undoes it, which may block.
  virtual ~Protection() = default;

  /// False once it ended by itself, as with the desktop that it was for.
  virtual bool is_on() const = 0;
};

/// What protects a remote session from the people in front of the computer. Blocks until the protection works.
class Protections {
public:
  virtual ~Protections() = default;

  /// Keyboards and mice reach no program any more. What an `InputSink` sends still does.
  virtual Result<std::unique_ptr<Protection>> block_input() = 0;

  /// Every display shows this text and nothing else. The pictures of a `ScreenSource` show what lies beneath.
  virtual Result<std::unique_ptr<Protection>> cover_screens(std::string text) = 0;
};

}  // namespace zelto::platform
