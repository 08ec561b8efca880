#include <sys/sem.h>
#include <sys/shm.h>
#include <sys/wait.h>

#include <memory>

#include "device/semaphores.h"
#include "device/shmmem.h"
#include "device_test.h"

namespace {

class Sharing : public Device {
 protected:
  void SetUp() override {
    Device::SetUp();
    if (!PrivateIpc()) GTEST_SKIP() << "no private semaphores here";
  }
};

int Value(int semid) { return semctl(semid, 0, GETVAL); }

TEST_F(Sharing, ANewLockIsFreeAndAHeldOneStaysHeld) {
  sem_install();
  for (const int semid : {sem_read, sem_write, sem_rewr}) EXPECT_EQ(Value(semid), 1);
  // Another process holds the write lock while this one starts again.
  int ready[2];
  int done[2];
  ASSERT_EQ(pipe(ready) + pipe(done), 0);
  const pid_t other = fork();
  if (other == 0) {
    char c = semop_p(sem_write) ? 'y' : 'n';
    (void)!write(ready[1], &c, 1);
    (void)!read(done[0], &c, 1);
    _exit(0);  // the lock comes back by itself
  }
  char c = 0;
  ASSERT_EQ(read(ready[0], &c, 1), 1);
  ASSERT_EQ(c, 'y');
  sem_install();
  EXPECT_FALSE(semop_try(sem_write));
  EXPECT_FALSE(semop_p(sem_write));  // waits, but not for ever
  ASSERT_EQ(write(done[1], &c, 1), 1);
  waitpid(other, nullptr, 0);
  EXPECT_TRUE(semop_try(sem_write));
  EXPECT_TRUE(semop_v(sem_write));
  EXPECT_EQ(Value(sem_write), 1);
}

// What the gateway's other programs do to the locks when they start.
TEST_F(Sharing, ALockThatOthersCreateOrResetStillLocks) {
  const int bare = semget(kSemWriteKey, 1, IPC_CREAT | 0660);
  ASSERT_EQ(Value(bare), 0);  // never given a value: nobody holds it
  sem_install();
  EXPECT_EQ(sem_write, bare);
  EXPECT_EQ(Value(sem_write), 1);

  ASSERT_TRUE(semop_p(sem_write));
  semctl(sem_write, 0, SETVAL, 1);
  EXPECT_TRUE(semop_v(sem_write));
  EXPECT_EQ(Value(sem_write), 1);
}

TEST_F(Sharing, ALockThatWasRemovedIsFoundAgain) {
  sem_install();
  semctl(sem_read, 0, IPC_RMID);
  EXPECT_FALSE(semop_p(sem_read));
  EXPECT_TRUE(semop_p(sem_read));
  EXPECT_TRUE(semop_v(sem_read));
}

TEST_F(Sharing, AnotherProcessCanStopThisOne) {
  sem_install();
  AttachShareMemory();
  g_share_mem->iCreateFlag = 0;
  g_share_mem->sExitConfig.iVeloxProcessExit = 1;  // left by an earlier run
  EXPECT_FALSE(IsExit(PROC_VELOX));
  shmInitEx("", 'r', 1);
  EXPECT_FALSE(IsExit(PROC_VELOX));

  // The layout is what the other processes know: six numbers from byte 8 on.
  const int id = shmget(305419896, 0, 0);
  auto* block = static_cast<char*>(shmat(id, nullptr, 0));
  ASSERT_NE(block, reinterpret_cast<char*>(-1));
  block[8] = 1;
  EXPECT_TRUE(IsExit(PROC_VELOX));
  EXPECT_FALSE(IsExit(PROC_READ));
  EXPECT_FALSE(IsExit(4));
  shmInitEx("", 'r', 1);
  EXPECT_TRUE(IsExit(PROC_VELOX));  // ready already: left as it is
  shmdt(block);
}

TEST_F(Sharing, MemoryThatCannotBeAttachedIsReplacedByAPrivateBlock) {
  sem_install();
  ASSERT_GE(shmget(kShareMemoryKey, 4096, IPC_CREAT | 0666), 0);  // too small for the block
  EXPECT_EQ(get_share_meminfo_def_addr(), nullptr);
  AttachShareMemory();
  g_share_mem->iCreateFlag = 0;
  shmInitEx("", 'r', 1);
  EXPECT_TRUE(ShmIsInit());
  EXPECT_FALSE(IsExit(PROC_VELOX));
}

TEST_F(Sharing, TheDataMapIsBounded) {
  sem_install();
  AttachShareMemory();
  SHM_DATA_MAP entry{};
  entry.commid = 3;
  entry.pointid = 4;
  entry.datatype = 'a';
  EXPECT_FALSE(PutDataMapToShm(0, &entry));  // not initialised
  shmInitEx("", 'r', 1);
  EXPECT_FALSE(PutDataMapToShm(-1, &entry));
  EXPECT_TRUE(PutDataMapToShm(1, &entry));
  EXPECT_TRUE(PutDataMapToShm(40479, &entry));
  EXPECT_FALSE(PutDataMapToShm(40480, &entry));

  EXPECT_TRUE(PutDataMapNumToShm(2));
  EXPECT_TRUE(GetDataMapFromShm(1, &entry));
  EXPECT_FALSE(GetDataMapFromShm(2, &entry));
  EXPECT_EQ(CheckIfMapped_Read(3, 4, 'a'), 1);
  EXPECT_EQ(CheckIfMapped_Write(3, 4, 'a'), -1);
  const auto all = std::make_unique<SHM_DATA_MAP[]>(MAX_DATA_MAP_NUM);
  EXPECT_TRUE(GetAllDataMapFromShm(all.get()));
  EXPECT_EQ(all[1].pointid, 4);
  // A count from another process that can't be true.
  for (const int count : {-1, 40480, INT32_MAX}) {
    g_share_mem->sdata_map_num = count;
    EXPECT_FALSE(GetAllDataMapFromShm(all.get()));
    EXPECT_FALSE(PutAllDataMapToShm(all.get()));
    EXPECT_EQ(CheckIfMapped_Read(9, 9, 'a'), -1);
  }
  EXPECT_EQ(Value(sem_read), 1);
}

}  // namespace
