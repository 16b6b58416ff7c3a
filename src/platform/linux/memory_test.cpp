/*
 * Measures what return_freed_memory does to the whole process, through /proc, resource limits and
 * peak usage. One test expects freed blocks to leave resident memory, one that other threads can
 * still allocate under a tight limit, and one that locked memory isn't filled up. Limits and locks
 * apply to the process, so each test undoes its own.
 */
#include "platform/memory.hpp"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <utility>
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
    // The 400 pieces make up 40 MB; most of it has to be still resident here, or the check after
    // the call would prove nothing.
    EXPECT_GT(resident_bytes(), before + 35'000'000);
    return_freed_memory();
    EXPECT_LT(resident_bytes(), before + 5'000'000);
  }).join();
}

TEST(Memory, stays_free_for_the_application_where_it_may_not_have_much) {
  constexpr std::size_t size = 100'000'000;
  std::size_t all = 0, data = 0;
  std::string between;
  // The size of the data is the sixth number, after four that aren't needed.
  std::ifstream("/proc/self/statm") >> all >> between >> between >> between >> between >> data;
  for (const auto& [kind, pages] : {std::pair(RLIMIT_AS, all), std::pair(RLIMIT_DATA, data)}) {
    rlimit usual{};
    getrlimit(kind, &usual);
    // Leaves 200 MB beyond present use, so a block of 100 MB fits. Taking 256 pieces of 1 MiB at
    // the same time could use up that room.
    const rlimit little{pages * static_cast<std::size_t>(sysconf(_SC_PAGESIZE)) + 2 * size, usual.rlim_max};
    ASSERT_EQ(setrlimit(kind, &little), 0);
    int refusals = 0;
    {
      const std::jthread sessions([](const std::stop_token& stop) {
        while (!stop.stop_requested()) return_freed_memory();
      });
      for (int i = 0; i < 10'000; ++i) {
        void* const block = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        block == MAP_FAILED ? ++refusals : munmap(block, size);
      }
    }
    setrlimit(kind, &usual);
    EXPECT_EQ(refusals, 0) << kind;
  }
}

TEST(Memory, is_not_filled_where_the_application_has_locked_it) {
  // Pages mapped from now on are locked, and madvise refuses to drop such pages, which makes the
  // function stop early. All its pieces together would add some 262'000 kilobytes to the peak,
  // well above the 100'000 allowed.
  if (mlockall(MCL_FUTURE) != 0) GTEST_SKIP() << "needs the right to lock memory";
  rusage before{}, after{};
  getrusage(RUSAGE_SELF, &before);
  return_freed_memory();
  getrusage(RUSAGE_SELF, &after);
  munlockall();
  EXPECT_LT(after.ru_maxrss, before.ru_maxrss + 100'000);  // kilobytes
}

#endif

}  // namespace
}  // namespace zelto::platform
