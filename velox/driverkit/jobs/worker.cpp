#include "driverkit/jobs/worker.h"

#include <signal.h>

#include <system_error>
#include <thread>
#include <vector>

#include "base/lock.h"
#include "base/log.h"
#include "process/drivercalls.h"

namespace kit {
namespace {

// A thread inherits the mask of the one that makes it, so there is no moment without it.
class SignalsBlocked {
 public:
  SignalsBlocked() {
    sigset_t blocked;
    sigfillset(&blocked);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) sigdelset(&blocked, fault);
    pthread_sigmask(SIG_BLOCK, &blocked, &before_);
  }
  ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  SignalsBlocked(const SignalsBlocked&) = delete;
  SignalsBlocked& operator=(const SignalsBlocked&) = delete;

 private:
  sigset_t before_{};
};

}  // namespace

bool Stop::sleep(std::chrono::milliseconds time) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, time, [this] { return requested_ || nudged_; });
  nudged_ = false;
  return !requested_;
}

// Shared, because the orderly stop may join a thread while its owner, another worker, does.
struct Worker::Thread {
  static inline std::mutex listing;
  static inline std::vector<std::weak_ptr<Thread>> all;

  Stop stop;
  std::function<void()> interrupt;
  std::atomic<bool> running = true;
  std::mutex joining;
  std::thread thread;

  void ask() {
    {
      const std::lock_guard lock(stop.mutex_);
      if (stop.requested_.exchange(true)) return;
    }
    stop.changed_.notify_all();
    if (interrupt && running) interrupt();
  }

  void join() {
    std::optional<VeloxUnlock> unlocked;
    if (running) unlocked.emplace();
    const std::lock_guard lock(joining);
    if (thread.joinable()) thread.join();
  }
};

bool Worker::start(std::function<void(Stop&)> body, std::function<void()> interrupt) {
  if (running()) return false;
  stop();
  auto made = std::make_shared<Thread>();
  made->interrupt = std::move(interrupt);
  try {
    const SignalsBlocked blocked;
    made->thread = std::thread([self = made.get(), body = std::move(body)]() mutable {
      body(self->stop);
      body = nullptr;  // what it holds may take the lock as it goes
      self->running = false;
    });
  } catch (const std::system_error& error) {
    VLOG("no thread for a worker: %s\n", error.what());
    return false;
  }
  thread_ = made;
  JoinWorkersWith(StopAll);
  const std::lock_guard lock(Thread::listing);
  std::erase_if(Thread::all, [](const auto& one) { return one.expired(); });
  Thread::all.push_back(made);
  return true;
}

bool Worker::running() const { return thread_ && thread_->running; }

void Worker::nudge() {
  if (!thread_) return;
  const std::lock_guard lock(thread_->stop.mutex_);
  thread_->stop.nudged_ = true;
  thread_->stop.changed_.notify_all();
}

void Worker::requestStop() {
  if (thread_) thread_->ask();
}

void Worker::stop() {
  if (!thread_) return;
  thread_->ask();
  thread_->join();
}

// All are asked first, so the stop takes as long as the slowest. One may have started another.
void Worker::StopAll() {
  for (;;) {
    std::vector<std::shared_ptr<Thread>> threads;
    {
      const std::lock_guard lock(Thread::listing);
      for (const auto& one : std::exchange(Thread::all, {}))
        if (auto thread = one.lock()) threads.push_back(std::move(thread));
    }
    if (threads.empty()) return;
    for (const auto& thread : threads) thread->ask();
    for (const auto& thread : threads) thread->join();
  }
}

}  // namespace kit
