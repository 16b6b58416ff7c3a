#include "platform/memory.hpp"

#include <malloc.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <array>
#include <cstddef>
#include <memory>
#include <new>

namespace zelto::platform {

/// `malloc_trim` would hold up every thread of the application, some 100 ms for each gigabyte that it has. So this
/// takes what lies free, which is where new blocks come from, and gives its pages away.
void return_freed_memory() {
  for (const auto kind : {RLIMIT_AS, RLIMIT_DATA}) {
    rlimit room{};
    if (::getrlimit(kind, &room) != 0 || room.rlim_cur == RLIM_INFINITY) continue;
    malloc_trim(0);  // the pieces could leave the application none
    return;
  }
  constexpr std::size_t piece_size = 1 << 20;
  const auto page_size = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
  std::array<std::unique_ptr<std::byte[]>, 256> pieces;
  for (auto& piece : pieces) {
    piece.reset(new (std::nothrow) std::byte[piece_size]);
    void* pages = piece.get();
    std::size_t size = piece_size;
    if (!piece) return;
    pages = std::align(page_size, piece_size - page_size, pages, size);
    // Where the application has locked its memory, the pieces would only fill it.
    if (::madvise(pages, piece_size - page_size, MADV_DONTNEED) != 0) return;
  }
}

}  // namespace zelto::platform
