// Threads beside the main loop, which never waits. A Worker runs until it is told to stop:
//
//     port.worker.start([&port](kit::Stop& stop) {
//       do {
//         const auto values = Read(port.server);  // may block, holds no lock
//         VeloxLock lock;
//         Store(values);
//       } while (stop.sleep(1s));
//     });
//
// A Job does one thing that blocks, and the driver's Timer asks for the result:
//
//     if (const auto done = port.upload.take()) Report(*done);
//     if (due) port.upload.start([file](kit::Stop& stop) { return Upload(file, stop); });
//
// Either is joined by its owner, at the latest by its destructor: declare it after what it uses.
// At the orderly stop all of them are joined before the first ProtocolExit runs. The thread gets
// no signals but those of its own faults.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace kit {

// The thread's side.
class Stop {
 public:
  bool requested() const { return requested_; }
  // False, and at once, when the thread is to end. Never under a VeloxLock.
  bool sleep(std::chrono::milliseconds time);

 private:
  friend class Worker;
  std::atomic<bool> requested_ = false;
  bool nudged_ = false;
  std::mutex mutex_;
  std::condition_variable changed_;
};

class Worker {
 public:
  Worker() = default;
  ~Worker() { stop(); }
  Worker(const Worker&) = delete;
  Worker& operator=(const Worker&) = delete;

  // `interrupt` is called once, by whoever stops the thread, to end what it may be blocked in
  // (a shutdown of its socket). False while the last body still runs, or without a thread.
  bool start(std::function<void(Stop&)> body, std::function<void()> interrupt = {});
  bool running() const;  // the body hasn't returned
  void nudge();          // ends the present or the next sleep early: there is work
  void requestStop();    // doesn't wait
  // Asks and joins. The caller's VeloxLock is let go meanwhile, since the thread may wait for it.
  void stop();

 private:
  struct Thread;
  static void StopAll();
  std::shared_ptr<Thread> thread_;
};

template <class Result>
class Job {
 public:
  // False while the one before runs or its result hasn't been taken, or without a thread.
  bool start(std::function<Result(Stop&)> work, std::function<void()> interrupt = {}) {
    if (busy()) return false;
    return worker_.start([this, work = std::move(work)](Stop& stop) { result_ = work(stop); },
                         std::move(interrupt));
  }
  bool busy() const { return worker_.running() || result_.has_value(); }
  // The result, once. Never waits.
  std::optional<Result> take() {
    if (worker_.running()) return std::nullopt;
    return std::exchange(result_, std::nullopt);
  }
  void requestStop() { worker_.requestStop(); }  // a result still comes

 private:
  std::optional<Result> result_;  // the thread's while it runs
  Worker worker_;
};

}  // namespace kit
