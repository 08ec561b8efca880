#include "base/lock.h"

#include "base/log.h"

pthread_mutex_t velox_mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;

bool InitVeloxMutex() {
  pthread_mutexattr_t attr;
  if (pthread_mutexattr_init(&attr) != 0) {
    DebugPrint("pthread_mutexattr_init for velox_mutex failed!");
    return false;
  }
  pthread_mutexattr_settype(&attr, PTHREAD_MUTEX_RECURSIVE);
  const bool ok = pthread_mutex_init(&velox_mutex, &attr) == 0;
  pthread_mutexattr_destroy(&attr);
  DebugPrint(ok ? "Velox Mutex init succed!" : "Velox Mutex init failed!");
  return ok;
}

pthread_mutex_t* GetVeloxMutexPtr() { return &velox_mutex; }
