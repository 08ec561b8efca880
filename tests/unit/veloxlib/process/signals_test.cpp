#include "process/signals.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

#include "base/lock.h"
#include "process/exceptions.h"

namespace {

void Fault() { ::raise(SIGABRT); }

}  // namespace

// Every test runs in a process of its own: handlers stay installed.

TEST(SignalsDeathTest, AFaultEndsTheProcessByItsSignalWithACallStack) {
  for (int sig_no : {SIGSEGV, SIGFPE, SIGILL, SIGABRT})
    EXPECT_EXIT(
        {
          setup_exit_notification_handler();
          ::kill(::getpid(), sig_no);
          ::pause();
        },
        ::testing::KilledBySignal(sig_no), "out_stack: 0: ");
}

TEST(SignalsDeathTest, AStopSignalSetsTheFlagEvenInsideAGuardedCall) {
  EXPECT_EXIT(
      {
        setup_exit_notification_handler();
        const bool whole = GuardedCall(uaopcserverexceptionlable, "server", [] { raise(SIGTERM); });
        ::_exit(whole && exit_notification() && StopSignal() == SIGTERM ? 7 : 1);
      },
      ::testing::ExitedWithCode(7), "");
}

TEST(SignalsDeathTest, ASecondStopSignalEndsAtOnce) {
  EXPECT_EXIT(
      {
        setup_exit_notification_handler();
        ::raise(SIGTERM);
        ::raise(SIGINT);
        ::_exit(1);
      },
      ::testing::ExitedWithCode(0), "got signal 2");
}

TEST(SignalsDeathTest, AFaultInsideAGuardedCallEndsOnlyTheCall) {
  EXPECT_EXIT(
      {
        setup_exit_notification_handler();
        bool whole = true;
        std::thread worker([&whole] {
          uaopcclientexceptionlable.name[0] = 'x';  // another thread's, armed meanwhile
          whole = GuardedCall(uaopcserverexceptionlable, "server", [] {
            pthread_mutex_lock(&velox_mutex);
            Fault();
          });
        });
        worker.join();
        // The lock that the call held is free again.
        ::_exit(!whole && pthread_mutex_trylock(&velox_mutex) == 0 ? 7 : 1);
      },
      ::testing::ExitedWithCode(7), "");
}

TEST(Signals, AHeapReportIsAskedForOnceWhateverTheNumberOfSignals) {
  setup_user_notification_handler();
  ::raise(SIGUSR1);
  ::raise(SIGUSR2);
  EXPECT_EQ(TakeHeapReportRequest(), SIGUSR2);
  EXPECT_EQ(TakeHeapReportRequest(), 0);
}

TEST(Exceptions, AnExceptionOfSomebodyElseGoesToTheEnclosingFrame) {
  static int passed;
  passed = 0;
  const bool whole = GuardedCall(uaopcclientexceptionlable, "outer", [] {
    GuardedCall(uaopcserverexceptionlable, "inner",
                [] { ntyExceptionThrow(&uaopcclientexceptionlable, "here", "file", 1, "%d", 5); });
    ++passed;
  });
  EXPECT_FALSE(whole);
  EXPECT_EQ(passed, 0);
  EXPECT_EQ(ntyExceptionTop(), nullptr);
}
