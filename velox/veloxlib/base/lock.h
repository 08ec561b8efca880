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
  VeloxLock() : held_(pthread_mutex_lock(&velox_mutex) == 0) {}
  ~VeloxLock() {
    if (held_) pthread_mutex_unlock(&velox_mutex);
  }
  VeloxLock(const VeloxLock&) = delete;
  VeloxLock& operator=(const VeloxLock&) = delete;

 private:
  bool held_;
};
