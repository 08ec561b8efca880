#include "device/semaphores.h"

#include <fcntl.h>
#include <sys/ipc.h>
#include <sys/sem.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "base/log.h"

int sem_read = -1;
int sem_write = -1;
int sem_rewr = -1;

namespace {

constexpr int kMode = 0660;
constexpr int kStoreMode = 0666;
constexpr timespec kLongestWait{1, 0};

bool Take(int semid, bool wait) {
  sembuf take{0, -1, SEM_UNDO};
  if (!wait) take.sem_flg |= IPC_NOWAIT;
  // A signal cuts the wait short; a stream of them must not make it endless.
  for (int tries = 0; tries < 10; ++tries)
    if (semtimedop(semid, &take, 1, &kLongestWait) == 0)
      return true;
    else if (errno != EINTR)
      break;
  return false;
}

// Another program that starts sets the lock to 1, also while it is held here. Giving it back
// then would make it 2, and it would never keep anybody out again.
bool Give(int semid) {
  sembuf give[] = {{0, 0, IPC_NOWAIT}, {0, 1, SEM_UNDO}};
  return semop(semid, give, 2) == 0 || errno == EAGAIN;
}

BOOL Told(int semid, bool done) {
  if (done) return TRUE;
  const int error = errno;
  ConsolePrint("ERR_(%04d): semop_p is error(=%d)(%s).\n", ProcessId(), error,
               std::strerror(error));
  if (error == EIDRM || error == EINVAL) {  // another process has removed it
    if (semid == sem_read)
      sem_read = OpenSemaphore(kSemReadKey, kMode);
    else if (semid == sem_write)
      sem_write = OpenSemaphore(kSemWriteKey, kMode);
  }
  errno = error;
  return FALSE;
}

BOOL Install(int* semid, int key, const char* name, const char* failure) {
  *semid = OpenSemaphore(key, kMode);
  if (*semid < 0) {
    ConsolePrint("ERR_(%04d): %s failed(errno=%d).\n", ProcessId(), failure, errno);
    return FALSE;
  }
  ConsolePrint("TIP_(%04d): %s install is ok.\n", ProcessId(), name);
  return TRUE;
}

BOOL InstallWrite() { return Install(&sem_write, kSemWriteKey, "sem_write", "init write sem"); }
BOOL InstallReadWrite() {
  return Install(&sem_rewr, kSemRewrKey, "sem_read_write", "init sem_read_write");
}

// Opens the file as soon as the error that means "not yet" is gone.
BOOL OpenWhen(int notYet, const char* name, int flags) {
  if (name == nullptr) return FALSE;
  int fd;
  while ((fd = open(name, flags | O_CLOEXEC, 0600)) < 0) {
    if (errno != notYet && errno != EINTR) return FALSE;
    usleep(1000);
  }
  close(fd);
  return TRUE;
}

}  // namespace

int OpenSemaphore(int key, int mode) {
  int semid = semget(key, 1, mode | IPC_CREAT | IPC_EXCL);
  if (semid >= 0) return sem_set(semid) ? semid : -1;
  if (errno != EEXIST) return -1;
  semid = semget(key, 1, mode);
  // Other programs may create it and leave it at 0. Nobody holds a lock that was never taken.
  semid_ds state;
  if (semid >= 0 && semctl(semid, 0, GETVAL) == 0 && semctl(semid, 0, IPC_STAT, &state) == 0 &&
      state.sem_otime == 0)
    sem_set(semid);
  return semid;
}

void sem_install() {
  const BOOL ok = Install(&sem_read, kSemReadKey, "sem_read", "init read sem");
  if (ok) ConsolePrint("sem_read=%d\n", sem_read);
  InstallWrite();
  InstallReadWrite();
}

BOOL sem_installread() {
  return Install(&sem_read, kSemReadKey, "sem_read", "init sem_read") && (InstallReadWrite(), TRUE);
}

BOOL sem_installwrite() { return InstallWrite() && (InstallReadWrite(), TRUE); }

BOOL sem_set(int semid) { return semctl(semid, 0, SETVAL, 1) == 0; }

BOOL semop_p(int semid) { return Told(semid, Take(semid, true)); }
BOOL semop_try(int semid) { return Take(semid, false); }
BOOL semop_v(int semid) { return Told(semid, Give(semid)); }

void sem_del(int semid) {
  if (semctl(semid, 0, IPC_RMID) == 0)
    ConsolePrint("TIP_(%04d): sem(%d) is deleted.\n", ProcessId(), semid);
  else
    ConsolePrint("ERR_(%04d): delete semphore is error(=%d).\n", ProcessId(), errno);
}

void sem_uninstall() {
  sem_del(sem_read);
  sem_del(sem_write);
  ConsolePrint("TIP_(%04d): Uninstall all semphore.\n", ProcessId());
}

void sem_uninstallread() {
  sem_del(sem_read);
  ConsolePrint("TIP_(%04d): Uninstall read semphore.\n", ProcessId());
}

void sem_uninstallwrite() {
  sem_del(sem_write);
  ConsolePrint("TIP_(%04d): Uninstall write semphore.\n", ProcessId());
}

int ds_get_semaphore(int key) { return OpenSemaphore(key, kStoreMode); }

int ds_acquire_semaphore(int semid) { return Take(semid, true) ? 0 : -1; }

int ds_release_semaphore(int semid) {
  if (Give(semid)) return 0;
  std::fputs("semaphore do V() failed!\n", stderr);
  return -1;
}

int ds_del_semaphore(int semid) {
  if (semctl(semid, 0, IPC_RMID) == 0) return 0;
  std::fputs("Failed to delete semaphore\n", stderr);
  return -1;
}

BOOL testlock(const char* szName) { return OpenWhen(EEXIST, szName, O_CREAT | O_EXCL | O_WRONLY); }
BOOL justtest(const char* szName) { return OpenWhen(ENOENT, szName, O_RDONLY); }
BOOL unlock(const char* szName) { return szName != nullptr && unlink(szName) == 0; }
