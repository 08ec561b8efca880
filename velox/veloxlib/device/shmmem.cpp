#include "device/shmmem.h"

#include <sys/ipc.h>
#include <sys/shm.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/log.h"
#include "device/semaphores.h"

namespace {

SHARE_MEMINFO_DEF privateBlock;

// The other processes change the block at any moment, so it is read afresh each time.
const volatile SHARE_MEMINFO_DEF& Live() { return *g_share_mem; }

bool Ready(const char* message) {
  if (Live().iCreateFlag == kShareReady) return true;
  ConsolePrint("TIP_(%04d): shm is not %s.\n", ProcessId(), message);
  return false;
}

// A count that another process wrote, within the table.
int Entries() {
  const int count = Live().sdata_map_num;
  return std::clamp(count, 0, MAX_DATA_MAP_NUM);
}

// The whole table, in either direction; a count that fills it is taken for a garbled one.
bool WholeMapFits(const char* what, int* count) {
  *count = Live().sdata_map_num;
  if (*count >= 0 && *count < MAX_DATA_MAP_NUM) return true;
  ConsolePrint("TIP_(%04d): shm %s buf is overflow. ptrShm->sdata_map_num = %d\n", ProcessId(),
               what, *count);
  return false;
}

int FindMapped(int commid, int pointid, char datatype) {
  const int entries = Entries();
  for (int i = 0; i < entries; ++i) {
    const SHM_DATA_MAP& map = g_share_mem->sdata_map[i];
    if (map.commid == commid && map.pointid == pointid && map.datatype == datatype) return i;
  }
  return -1;
}

}  // namespace

SHARE_MEMINFO_DEF* g_share_mem = &privateBlock;

SHARE_MEMINFO_DEF* get_share_meminfo_def_addr() {
  const int id = shmget(kShareMemoryKey, kShareMemoryBytes, IPC_CREAT | 0666);
  if (id < 0) return nullptr;
  void* block = shmat(id, nullptr, 0);
  return block == reinterpret_cast<void*>(-1) ? nullptr : static_cast<SHARE_MEMINFO_DEF*>(block);
}

void AttachShareMemory() {
  if (SHARE_MEMINFO_DEF* block = get_share_meminfo_def_addr()) {
    g_share_mem = block;
    return;
  }
  VLOG(
      "The shared memory can't be attached (%s): the gateway's other processes can't reach "
      "this one.\n",
      std::strerror(errno));
  std::memset(&privateBlock, 0, sizeof privateBlock);
  g_share_mem = &privateBlock;
}

void shmInitEx(const char*, char cSide, int) {
  ConsolePrint("shminitex0 share_base_addr:%lX\n", reinterpret_cast<unsigned long>(g_share_mem));
  // Without the lock the block is made ready all the same: through it this process is stopped.
  SemaphoreLock lock(sem_read);
  if (Live().iCreateFlag == kShareReady) return;
  std::memset(g_share_mem, 0, sizeof *g_share_mem);
  ConsolePrint("TIP_(%04d): shm(%c) is bulit.\n", ProcessId(), cSide);
  g_share_mem->iCreateFlag = kShareReady;
}

void shmUnInitEx(const char*, char cSide) {
  if (cSide != 'r' && cSide != 'w') return;
  SemaphoreLock lock(cSide == 'r' ? sem_read : sem_write);
  ConsolePrint("TIP_(%04d): Uninit %s share memory.\n", ProcessId(),
               cSide == 'r' ? "read" : "write");
  if (Live().iCreateFlag == kShareReady) g_share_mem->iShareNum = Live().iShareNum - 1;
  if (Live().iShareNum <= 0) std::memset(g_share_mem, 0, sizeof *g_share_mem);
}

BOOL IsExit(int iProcess) {
  if (Live().iCreateFlag != kShareReady) return FALSE;
  switch (iProcess) {
    case PROC_VELOX:
      return Live().sExitConfig.iVeloxProcessExit != 0;
    case PROC_READ:
      return Live().sExitConfig.iReadProcessExit != 0;
    case PROC_WRITE:
      return Live().sExitConfig.iWriteProcessExit != 0;
    default:
      return FALSE;
  }
}

BOOL ShmIsInit() { return Ready("init"); }

int ShmGetDispYkYtFlag() { return 0; }

int GetDataMapNumFromShm() {
  SemaphoreLock lock(sem_read);
  return lock && Ready("bulit") ? Live().sdata_map_num : 0;
}

BOOL PutDataMapNumToShm(int iNum) {
  SemaphoreLock lock(sem_read);
  if (!lock || !Ready("bulit")) return FALSE;
  g_share_mem->sdata_map_num = iNum;
  ConsolePrint("TIP_(%04d): PutDataMapNumToShm: ptrShm->sdata_map_num = %d\n", ProcessId(), iNum);
  return TRUE;
}

BOOL PutDataMapFinishedFlagToShm(BYTE bFlag) {
  SemaphoreLock lock(sem_read);
  if (!lock || !Ready("bulit")) return FALSE;
  g_share_mem->sdata_map_finished_flag = bFlag;
  return TRUE;
}

BOOL GetDataMapFromShm(int data_map_no, SHM_DATA_MAP* pMap) {
  SemaphoreLock lock(sem_read);
  if (!lock || pMap == nullptr || !Ready("bulit")) return FALSE;
  if (data_map_no < 0 || data_map_no >= Entries()) {
    ConsolePrint(
        "TIP_(%04d): shm read buf is overflow. data_map_no = %d, ptrShm->sdata_map_num = %d\n",
        ProcessId(), data_map_no, static_cast<int>(Live().sdata_map_num));
    return FALSE;
  }
  *pMap = g_share_mem->sdata_map[data_map_no];
  return TRUE;
}

BOOL PutDataMapToShm(int data_map_no, const SHM_DATA_MAP* pMap) {
  SemaphoreLock lock(sem_read);
  if (!lock || pMap == nullptr || !Ready("bulit")) return FALSE;
  if (data_map_no < 0 || data_map_no >= MAX_DATA_MAP_NUM) {
    ConsolePrint("TIP_(%04d): shm write buf is overflow. data_map_no = %d, MAX_DATA_MAP_NUM = %d\n",
                 ProcessId(), data_map_no, MAX_DATA_MAP_NUM);
    return FALSE;
  }
  g_share_mem->sdata_map[data_map_no] = *pMap;
  return TRUE;
}

BOOL GetAllDataMapFromShm(SHM_DATA_MAP* pMaps) {
  SemaphoreLock lock(sem_read);
  int count;
  if (!lock || pMaps == nullptr || !Ready("bulit") || !WholeMapFits("read", &count)) return FALSE;
  std::copy_n(g_share_mem->sdata_map, count, pMaps);
  return TRUE;
}

BOOL PutAllDataMapToShm(const SHM_DATA_MAP* pMaps) {
  SemaphoreLock lock(sem_read);
  int count;
  if (!lock || pMaps == nullptr || !Ready("bulit") || !WholeMapFits("write", &count)) return FALSE;
  std::copy_n(pMaps, count, g_share_mem->sdata_map);
  return TRUE;
}

int CheckIfMapped_Read(int commid, int pointid, char datatype) {
  if (datatype == 'A' || datatype == 'D' || datatype == 'P') return -1;
  return FindMapped(commid, pointid, datatype);
}

int CheckIfMapped_Write(int commid, int pointid, char datatype) {
  if (datatype == 'a' || datatype == 'd' || datatype == 'p') return -1;
  return FindMapped(commid, pointid, datatype);
}

void shmInt(int) {}

void shmIntall(int iPortNum, const char* szName) {
  if (!testlock(szName)) return;
  for (int port = 0; port < std::min(iPortNum, 16); ++port) shmInt(port);
  unlock(szName);
}
