// The gateway itself (its main is that of velox.cpp) with a stopwatch on its main loop and a clock
// that can be stepped. Both are in the file /run/watch, which whole/wholesite.py makes.
//
// The stopwatch runs from one pass over the ports to the next, which are 10 ms apart, so no turn is
// longer than it says. It leaves out the machine's load: the time that the loop, or the holder of a
// mutex that the loop wants, has waited for a processor. Every other kind of blocking counts, and
// so does computing; but under the address sanitizer, which slows it down, only a tenth of it.
#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "port/iopass.h"

namespace {

struct Watch {
  std::atomic<std::int64_t> passes, longestMicros, clockStepSeconds;
};

Watch* Shared() {
  static void* const block = mmap(nullptr, sizeof(Watch), PROT_READ | PROT_WRITE, MAP_SHARED,
                                  open("/run/watch", O_RDWR), 0);
  if (block == MAP_FAILED) std::abort();
  return static_cast<Watch*>(block);
}

int BooksOf(pid_t thread) {
  char path[64];
  std::snprintf(path, sizeof path, "/proc/self/task/%d/schedstat", thread);
  return open(path, O_RDONLY);
}

// Microseconds. A kernel that keeps no such books gives 0.
std::int64_t WaitedForProcessor(int books) {
  char text[80] = "";
  long long nanos = 0;
  if (pread(books, text, sizeof text - 1, 0) > 0) std::sscanf(text, "%*s %lld", &nanos);
  return nanos / 1000;
}

thread_local bool turnsTheLoop = false;
std::int64_t holdersWaited = 0;  // for a processor, while the loop waited for their mutex

std::int64_t Micros(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return now.tv_sec * 1'000'000 + now.tv_nsec / 1000;
}

std::int64_t OwnMicros() {
  static const int books = BooksOf(getpid());
  std::int64_t waited = 0, now = 0;
  do {  // it may lose the processor between the two readings
    waited = WaitedForProcessor(books);
    now = Micros(CLOCK_MONOTONIC);
#ifdef __SANITIZE_ADDRESS__
    now -= Micros(CLOCK_THREAD_CPUTIME_ID) * 9 / 10;
#endif
  } while (waited != WaitedForProcessor(books));
  return now - waited - holdersWaited;
}

void CountPass(PollSet&) {
  turnsTheLoop = true;
  static std::int64_t before = OwnMicros();
  const std::int64_t now = OwnMicros();
  if (now - before > Shared()->longestMicros) Shared()->longestMicros = now - before;
  before = now;
  ++Shared()->passes;
}

const bool joined = (JoinIoPass({CountPass, [](const PollSet&) {}}), true);

}  // namespace

// The linker sends the gateway's own calls of pthread_mutex_lock here.
extern "C" int __real_pthread_mutex_lock(pthread_mutex_t* mutex);
extern "C" int __wrap_pthread_mutex_lock(pthread_mutex_t* mutex) {
#ifndef __SANITIZE_THREAD__  // to which the look at the mutex's owner would be a race
  if (turnsTheLoop) {
    if (pthread_mutex_trylock(mutex) == 0) return 0;
    const int books = BooksOf(mutex->__data.__owner);
    const std::int64_t waited = WaitedForProcessor(books), began = OwnMicros();
    const int result = __real_pthread_mutex_lock(mutex);
    holdersWaited +=
        std::max(0L, std::min(WaitedForProcessor(books) - waited, OwnMicros() - began));
    if (books >= 0) close(books);
    return result;
  }
#endif
  return __real_pthread_mutex_lock(mutex);
}

// These two are hidden from the shared libraries, whose timed waits end by the kernel's clock.
extern "C" int gettimeofday(timeval* time, void*) noexcept {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  *time = {now.tv_sec + Shared()->clockStepSeconds, now.tv_nsec / 1000};
  return 0;
}

extern "C" int settimeofday(const timeval* time, const struct timezone*) noexcept {
  std::printf("the clock would be set to %lld.\n", static_cast<long long>(time->tv_sec));
  return 0;
}
