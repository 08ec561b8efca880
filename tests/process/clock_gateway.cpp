// The gateway with its hands off the machine's clock: what it would set it to goes to the console.
#include <sys/time.h>

#include <cstdio>

#include "ownrows.h"
#include "records/state.h"

extern "C" int settimeofday(const timeval* time, const struct timezone*) noexcept {
  std::printf("the clock would be set to %lld.\n", static_cast<long long>(time->tv_sec));
  return 0;
}

int main() { RunGateway({}); }
