// The System V semaphores by which the gateway's processes take turns. Each is a set of
// one, used as a lock; a process that dies gives back what it holds. Only a new semaphore, or
// one that nobody has ever taken, gets its value 1 here, so a lock that is held stays held.
//
// Taking a lock waits a second at most: a neighbour that hangs must not stop this process.
#pragma once

#include "base/types.h"

inline constexpr int kSemReadKey = 1368;
inline constexpr int kSemWriteKey = 1369;
inline constexpr int kSemRewrKey = 1370;

extern int sem_read;   // the shared-memory block
extern int sem_write;  // the port writer's pass over all ports
extern int sem_rewr;   // the read-write pair; only created here

// Opens the semaphore, creating it when it is missing; a new one is free. -1 with errno on failure.
int OpenSemaphore(int key, int mode);

void sem_install();
BOOL sem_installread();
BOOL sem_installwrite();
BOOL sem_set(int semid);  // frees the lock, whoever holds it
BOOL semop_p(int semid);
BOOL semop_try(int semid);  // like semop_p, without waiting and without a word when it is held
BOOL semop_v(int semid);
void sem_del(int semid);
void sem_uninstall();
void sem_uninstallread();
void sem_uninstallwrite();

// Holds a lock to the end of the scope, when it could be had.
class SemaphoreLock {
 public:
  explicit SemaphoreLock(int semid) : semid_(semid), held_(semop_p(semid)) {}
  ~SemaphoreLock() {
    if (held_) semop_v(semid_);
  }
  SemaphoreLock(const SemaphoreLock&) = delete;
  SemaphoreLock& operator=(const SemaphoreLock&) = delete;
  explicit operator bool() const { return held_; }

 private:
  int semid_;
  bool held_;
};

// The same for the parameter store, which other programs of the gateway lock too.
int ds_get_semaphore(int key);
int ds_acquire_semaphore(int semid);  // 0 or -1
int ds_release_semaphore(int semid);
int ds_del_semaphore(int semid);

// A lock is held while its file exists.
BOOL testlock(const char* szName);
BOOL justtest(const char* szName);
BOOL unlock(const char* szName);
