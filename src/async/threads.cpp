/*
 * Shortens thread names to what the system can keep, names the calling thread, and blocks signals
 * in it.
 */
#include "async/threads.hpp"

#include <pthread.h>

#include <csignal>

namespace zelto::async {

std::string short_thread_name(std::string_view name) {
  constexpr std::size_t longest = 15;
  constexpr std::string_view product = "zelto-";
  if (name.size() > longest && name.starts_with(product)) name.remove_prefix(product.size());
  if (name.size() <= longest) return std::string(name);
  // 7 + 8 = 15 bytes: `zelto-recording-writer-main` first loses its prefix and then becomes
  // `recorditer-main`.
  return std::string(name.substr(0, 7)) + std::string(name.substr(name.size() - 8));
}

void name_this_thread(std::string_view name) {
  pthread_setname_np(pthread_self(), short_thread_name(name).c_str());
}

void leave_signals_to_application() {
  sigset_t signals;
  sigfillset(&signals);
  // A fault belongs to the thread that makes it.
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT, SIGSYS}) sigdelset(&signals, fault);
  // Threads that this one creates afterwards inherit the mask.
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace zelto::async
