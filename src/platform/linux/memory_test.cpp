#include "platform/memory.hpp"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <memory>
#include <thread>
#include <vector>

namespace zelto::platform {
namespace {

#ifndef ZELTO_SANITIZED  // a sanitizer has an allocator of its own

std::size_t resident_bytes() {
  std::ifstream file("/proc/self/statm");
  std::size_t all = 0, resident = 0;
  file >> all >> resident;
  return resident * static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
}

TEST(Memory, goes_back_from_the_thread_that_freed_it) {
  std::make_unique<char[]>(20'000'000);  // the allocator keeps large blocks once it has seen that they come and go
  std::thread([] {
    constexpr std::size_t size = 100'000;
    std::vector<std::unique_ptr<char[]>> pieces(400);
    const std::size_t before = resident_bytes();
    for (auto& piece : pieces) {
      piece = std::make_unique_for_overwrite<char[]>(size);
      std::memset(piece.get(), 1, size);
    }
    const auto last = std::move(pieces.back());  // keeps the others from going back by themselves
    pieces.clear();
    EXPECT_GT(resident_bytes(), before + 35'000'000);
    return_freed_memory();
    EXPECT_LT(resident_bytes(), before + 5'000'000);
  }).join();
}

#endif

}  // namespace
}  // namespace zelto::platform
