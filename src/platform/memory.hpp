#pragma once

namespace zelto::platform {

/// Gives the system what the calling thread has freed. The allocator would keep it for later threads, and after some
/// sessions with large screens that is hundreds of megabytes. It takes some milliseconds.
void return_freed_memory();

/// Does so at its end: the first thing in a thread's work.
struct ReturnMemoryAtEnd {
  ReturnMemoryAtEnd() = default;
  ~ReturnMemoryAtEnd() { return_freed_memory(); }
  ReturnMemoryAtEnd(const ReturnMemoryAtEnd&) = delete;
  ReturnMemoryAtEnd& operator=(const ReturnMemoryAtEnd&) = delete;
};

}  // namespace zelto::platform
