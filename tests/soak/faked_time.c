/*
 * Lets a program run in a time that faketime controls: it waits by the clock instead of by the kernel's timers, and its
 * condition variables are those of today's C library. faketime would begin them as an older one did, so that now and
 * then a thread is never woken.
 */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <pthread.h>

int timerfd_create(int clock, int flags) {
  (void)clock;
  (void)flags;
  errno = ENOSYS;
  return -1;
}

int pthread_cond_init(pthread_cond_t* condition, const pthread_condattr_t* attributes) {
  static int (*init)(pthread_cond_t*, const pthread_condattr_t*) = NULL;
  if (init == NULL) *(void**)&init = dlvsym(dlopen("libc.so.6", RTLD_LAZY), "pthread_cond_init", "GLIBC_2.3.2");
  return init(condition, attributes);
}
