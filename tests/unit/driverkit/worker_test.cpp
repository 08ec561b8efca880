/*
 * Checks the threads that drivers run their jobs on: how a Worker is woken, stopped, interrupted
 * and joined, which signals it takes, and how a Job hands over its result. The bodies report
 * through semaphores or through variables that are read only after the join. Waits of 30 seconds
 * or an hour are mere upper bounds, which a passing test never uses up.
 */
#include "driverkit/jobs/worker.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <semaphore>
#include <string>
#include <thread>

#include "base/lock.h"

using namespace std::chrono_literals;

namespace {

TEST(Worker, SleepEndsForWorkAndForTheStopOfThisWorkerOnly) {
  std::counting_semaphore<> woke{0};
  // sleep() is true when it was nudged and false when the worker is to stop, so each release
  // stands for one nudge.
  const auto body = [&](kit::Stop& stop) {
    while (stop.sleep(1h)) woke.release();
  };
  kit::Worker one, other;
  ASSERT_TRUE(one.start(body));
  ASSERT_TRUE(other.start(body));
  EXPECT_FALSE(one.start(body));
  one.stop();
  EXPECT_FALSE(one.running());
  other.nudge();
  EXPECT_TRUE(woke.try_acquire_for(30s));

  // The body would return at once if the stop of its first run were still set.
  ASSERT_TRUE(one.start(body)) << "and the old stop is forgotten";
  one.nudge();
  EXPECT_TRUE(woke.try_acquire_for(30s));
}

TEST(Worker, IsJoinedUnderTheLockThatItWaitsFor) {
  bool stored = false;
  // The lock is taken twice, so the join has to give back both levels or the worker would never
  // get it.
  const VeloxLock outer, inner;
  {
    kit::Worker worker;
    worker.start([&](kit::Stop&) {
      const VeloxLock lock;
      stored = true;
    });
  }
  EXPECT_TRUE(stored);
  // The join must have taken the lock again. Another thread has to ask, since this one may lock it
  // once more.
  std::thread([] { EXPECT_EQ(pthread_mutex_trylock(&velox_mutex), EBUSY); }).join();
}

TEST(Worker, IsInterruptedInWhatBlocks) {
  std::binary_semaphore blocking{0};
  bool interrupted = false;
  kit::Worker worker;
  // The second function is called by stop(); without it the body would wait out its 30 seconds and
  // get false.
  worker.start([&](kit::Stop&) { interrupted = blocking.try_acquire_for(30s); },
               [&] { blocking.release(); });
  worker.stop();
  EXPECT_TRUE(interrupted);
}

TEST(Worker, LeavesSignalsToTheMainThreadButNotItsFaults) {
  sigset_t its, ours;
  kit::Worker worker;
  // Without a set, pthread_sigmask changes nothing and only tells the mask.
  worker.start([&](kit::Stop&) { pthread_sigmask(SIG_BLOCK, nullptr, &its); });
  worker.stop();
  pthread_sigmask(SIG_BLOCK, nullptr, &ours);
  for (const int sig : {SIGTERM, SIGINT, SIGUSR1, SIGPIPE}) {
    EXPECT_TRUE(sigismember(&its, sig)) << sig;
    EXPECT_FALSE(sigismember(&ours, sig)) << sig;
  }
  EXPECT_FALSE(sigismember(&its, SIGSEGV));
}

TEST(Job, GivesItsResultOnceAndNeverMakesTheLoopWait) {
  kit::Job<std::string> job;
  for (const std::string name : {"first", "second"}) {
    // The name comes only from a sleep that a stop has ended, so take() has nothing to give before
    // requestStop().
    const auto work = [name](kit::Stop& stop) { return stop.sleep(1h) ? "" : name; };
    ASSERT_TRUE(job.start(work));
    EXPECT_FALSE(job.take());
    EXPECT_FALSE(job.start(work));
    job.requestStop();
    // The result would stay empty if busy() ended before take() had given it.
    std::optional<std::string> result;
    while (job.busy() && !(result = job.take())) std::this_thread::yield();
    EXPECT_EQ(result, name);
    EXPECT_FALSE(job.take());
  }
}

}  // namespace
