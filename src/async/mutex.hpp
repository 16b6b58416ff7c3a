#pragma once

#include <cstdint>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "async/race.hpp"
#include "base/error.hpp"

namespace zelto::async {

/// A lock that is waited for without blocking a thread, strictly first come, first served, from any runtime. A waiter
/// that gives up leaves the line.
class AsyncMutex {
public:
  /// Holds the lock until it goes.
  class Lock {
  public:
    Lock() = default;
    Lock(Lock&& other) noexcept : mutex_(std::exchange(other.mutex_, nullptr)) {}
    Lock& operator=(Lock&& other) noexcept {
      if (this != &other) {
        unlock();
        mutex_ = std::exchange(other.mutex_, nullptr);
      }
      return *this;
    }
    ~Lock() { unlock(); }
    void unlock() {
      if (AsyncMutex* mutex = std::exchange(mutex_, nullptr)) mutex->leave();
    }
    explicit operator bool() const { return mutex_ != nullptr; }

  private:
    friend class AsyncMutex;
    explicit Lock(AsyncMutex* mutex) : mutex_(mutex) {}
    AsyncMutex* mutex_ = nullptr;
  };

  Awaitable<Lock> lock();

  /// Takes the lock only when it is free and nobody waits for it.
  std::optional<Lock> try_lock();

private:
  class Turn;
  void leave();

  std::mutex mutex_;
  bool taken_ = false;
  std::deque<std::uint64_t> line_;
  std::uint64_t next_ticket_ = 0;
  WatchList watchers_;
};

/// A value that is reached only through its waiting lock.
template <class T>
class Locked {
public:
  template <class... Arguments>
  explicit Locked(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}

  class Access {
  public:
    T& operator*() const { return *value_; }
    T* operator->() const { return value_; }
    void unlock() { lock_.unlock(); }

  private:
    friend class Locked;
    Access(AsyncMutex::Lock lock, T& value) : lock_(std::move(lock)), value_(&value) {}
    AsyncMutex::Lock lock_;
    T* value_;
  };

  Awaitable<Access> lock() {
    AsyncMutex::Lock lock = co_await mutex_.lock();
    co_return Access(std::move(lock), value_);
  }

  std::optional<Access> try_lock() {
    auto lock = mutex_.try_lock();
    if (!lock) return std::nullopt;
    return Access(std::move(*lock), value_);
  }

private:
  AsyncMutex mutex_;
  T value_;
};

/// A value behind a plain lock, for short reads and writes. When an exception leaves the locked scope, the value may be
/// half changed: from then on every access fails with the sentence of the caller.
template <class T>
class Guarded {
public:
  template <class... Arguments>
  explicit Guarded(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}

  class Access {
  public:
    Access(Guarded& owner, const char* sentence_when_broken)
        : owner_(owner), lock_(owner.mutex_), exceptions_(std::uncaught_exceptions()) {
      if (owner.broken_) throw EngineError(sentence_when_broken);
    }
    Access(const Access&) = delete;
    Access& operator=(const Access&) = delete;
    ~Access() {
      if (std::uncaught_exceptions() > exceptions_) owner_.broken_ = true;
    }
    T& operator*() const { return owner_.value_; }
    T* operator->() const { return &owner_.value_; }

  private:
    Guarded& owner_;
    std::unique_lock<std::mutex> lock_;
    int exceptions_;
  };

  /// Never hold the result across a wait.
  Access lock(const char* sentence_when_broken) { return Access(*this, sentence_when_broken); }

private:
  std::mutex mutex_;
  bool broken_ = false;
  T value_;
};

}  // namespace zelto::async
