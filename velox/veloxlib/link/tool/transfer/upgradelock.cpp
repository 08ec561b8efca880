// One transfer at a time, over all processes of the gateway: a flag in a memory block of
// their own, guarded by a semaphore.
#include <signal.h>
#include <sys/sem.h>
#include <sys/shm.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "base/log.h"
#include "device/semaphores.h"
#include "link/tool/transfer/upgrade.h"

namespace {

constexpr int kMemoryKey = 2012;
constexpr int kSemaphoreKey = 2050;

struct qm7480a_global_data_t {
  int is_handling_update;
  int holder;  // the process that set it; 0: a program that doesn't say
  char reserved[4088];
};
static_assert(sizeof(qm7480a_global_data_t) == 4096);

constexpr std::size_t kMemoryBytes = 16384;

// The block, attached for the length of a scope; only its first record is ours.
class UpdateMemory {
 public:
  UpdateMemory() {
    const int id = ::shmget(kMemoryKey, kMemoryBytes, IPC_CREAT | 0666);
    if (id < 0) {
      std::fprintf(stderr, "shmget failed(errno:%d(%s)) \n", errno, std::strerror(errno));
      return;
    }
    void* at = ::shmat(id, nullptr, 0);
    if (at == reinterpret_cast<void*>(-1))
      std::fprintf(stderr, "shmat failed(errno:%d(%s)) \n", errno, std::strerror(errno));
    else
      data_ = static_cast<qm7480a_global_data_t*>(at);
  }
  ~UpdateMemory() {
    if (data_) ::shmdt(data_);
  }
  UpdateMemory(const UpdateMemory&) = delete;
  UpdateMemory& operator=(const UpdateMemory&) = delete;
  qm7480a_global_data_t* operator->() const { return data_; }
  explicit operator bool() const { return data_ != nullptr; }

 private:
  qm7480a_global_data_t* data_ = nullptr;
};

bool IsGone(int process) { return process > 0 && ::kill(process, 0) != 0 && errno == ESRCH; }

}  // namespace

void init_sem_update() {
  const int id = ::semget(kSemaphoreKey, 1, 0666 | IPC_CREAT | IPC_EXCL);
  if (id < 0) {
    if (errno != EEXIST)
      ConsolePrint("semget(%d, 1, 0666 | IPC_CREAT | IPC_EXCL) failed, err: %d[%s]!\n",
                   kSemaphoreKey, errno, std::strerror(errno));
    return;
  }
  if (::semctl(id, 0, SETVAL, 1) != 0)
    ConsolePrint("failed to set initial value of semaphore(%d, 0) to 1, errno: %d[%s]!\n", id,
                 errno, std::strerror(errno));
  else
    ConsolePrint("initialize semaphoe (key: %d, nsem: 1, id: %d) succeeded.\n", kSemaphoreKey, id);
}

int check_set_shm_update_flag() {
  const UpdateMemory memory;
  const SemaphoreLock lock(::semget(kSemaphoreKey, 1, 0));
  if (!memory || !lock) return 1;
  if (memory->is_handling_update != 0 && !IsGone(memory->holder)) return 1;
  memory->holder = ProcessId();
  memory->is_handling_update = 1;
  return 0;
}

void clear_shm_update_flag() {
  const UpdateMemory memory;
  if (!memory || memory->is_handling_update == 0) return;
  const SemaphoreLock lock(::semget(kSemaphoreKey, 1, 0));
  if (!lock) return;
  memory->is_handling_update = 0;
  memory->holder = 0;
}
