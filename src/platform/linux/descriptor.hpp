#pragma once

#include <unistd.h>

#include <utility>

namespace zelto::platform {

/// An open file, pipe or process of the system. Closes itself.
class Descriptor {
public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() {
    if (number_ >= 0) ::close(number_);
  }

  operator int() const { return number_; }  // negative for none
  int release() { return std::exchange(number_, -1); }

private:
  int number_ = -1;
};

}  // namespace zelto::platform
