// The one lock of the process. Whoever touches port records or points outside
// the main loop's own steps holds it, by scope:
//
//     VeloxLock lock;
//     SetPntMsg(...);
//
// It is recursive, so a locked step may log and call services that lock again.
#pragma once

#include <pthread.h>

extern pthread_mutex_t velox_mutex;

// Creates the mutex; false after a console line when that fails.
bool InitVeloxMutex();
pthread_mutex_t* GetVeloxMutexPtr();

class VeloxLock {
 public:
  VeloxLock() : held_(pthread_mutex_lock(&velox_mutex) == 0) { depth_ += held_; }
  ~VeloxLock() {
    depth_ -= held_;
    if (held_) pthread_mutex_unlock(&velox_mutex);
  }
  VeloxLock(const VeloxLock&) = delete;
  VeloxLock& operator=(const VeloxLock&) = delete;

 private:
  friend class VeloxUnlock;
  static inline thread_local int depth_ = 0;
  bool held_;
};

// Lets go of every VeloxLock of this thread for a scope, to wait for a thread that may want it.
class VeloxUnlock {
 public:
  VeloxUnlock() : depth_(VeloxLock::depth_) {
    for (; VeloxLock::depth_ > 0; --VeloxLock::depth_) pthread_mutex_unlock(&velox_mutex);
  }
  ~VeloxUnlock() {
    for (; VeloxLock::depth_ < depth_; ++VeloxLock::depth_) pthread_mutex_lock(&velox_mutex);
  }
  VeloxUnlock(const VeloxUnlock&) = delete;
  VeloxUnlock& operator=(const VeloxUnlock&) = delete;

 private:
  int depth_;
};
