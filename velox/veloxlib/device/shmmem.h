// The memory block that this process shares with the gateway's read and write processes:
// through it each can be told to stop, and the point data map is exchanged.
#pragma once

#include "base/types.h"

inline constexpr int kShareMemoryKey = 305419896;
inline constexpr int kShareMemoryBytes = 1331200;
inline constexpr std::int32_t kShareReady = 23456;  // iCreateFlag of an initialised block
inline constexpr int MAX_DATA_MAP_NUM = 40480;

// Asked of IsExit.
enum SHARE_PROCESS { PROC_VELOX = 1, PROC_READ = 2, PROC_WRITE = 3 };

struct __attribute__((packed)) SHM_COMM_DATA {
  std::int32_t iVeloxProcessExit;  // not 0: please stop
  std::int32_t iReadProcessExit;
  std::int32_t iWriteProcessExit;
  std::int32_t iVeloxPsRunFlag;
  std::int32_t iReadPsRunFlag;
  std::int32_t iWritePsRunFlag;
};
static_assert(sizeof(SHM_COMM_DATA) == 24);

union __attribute__((packed)) tagDatavalue {
  float fValue;
  BYTE bStatus;
};

struct __attribute__((packed)) SHM_DATA_MAP {
  std::int16_t commid;
  std::int16_t pointid;
  char datatype;
  BYTE fixdatatype;
  BYTE fixgroupno;
  std::int32_t m_iYkYtStep;
  std::int32_t m_iYkYtPnt;
  std::int32_t m_iYkYtOperate;
  std::int32_t m_iYkYtUpDown;
  BYTE ykdatachanged;
  BYTE datachanged;
  BYTE datastate;
  BYTE reserved[2];
  tagDatavalue datavalue;
};
static_assert(sizeof(SHM_DATA_MAP) == 32);

struct __attribute__((packed)) SHARE_MEMINFO_DEF {
  std::int32_t iCreateFlag;
  std::int32_t iShareNum;
  SHM_COMM_DATA sExitConfig;
  BYTE sdata_map_finished_flag;
  std::int32_t sdata_map_num;
  SHM_DATA_MAP sdata_map[MAX_DATA_MAP_NUM];
};
static_assert(sizeof(SHARE_MEMINFO_DEF) == 1295397 &&
              sizeof(SHARE_MEMINFO_DEF) <= kShareMemoryBytes);

struct __attribute__((packed)) SHM_DATA_BUF {
  std::int32_t iBufSize;
  std::int32_t iCount;
  BYTE bBuf[16384];
};

// Never null: a private block of zeros until the shared one is attached.
extern SHARE_MEMINFO_DEF* g_share_mem;

SHARE_MEMINFO_DEF* get_share_meminfo_def_addr();  // null when it can't be attached
// Points g_share_mem at the shared block, or says why not and leaves it at a private one.
void AttachShareMemory();
void shmInitEx(const char* szLockFile, char cSide, int iPortNum);
void shmUnInitEx(const char* szLockFile, char cSide);
BOOL IsExit(int iProcess);
BOOL ShmIsInit();
int ShmGetDispYkYtFlag();

int GetDataMapNumFromShm();
BOOL PutDataMapNumToShm(int iNum);
BOOL PutDataMapFinishedFlagToShm(BYTE bFlag);
BOOL GetDataMapFromShm(int data_map_no, SHM_DATA_MAP* pMap);
BOOL PutDataMapToShm(int data_map_no, const SHM_DATA_MAP* pMap);
BOOL GetAllDataMapFromShm(SHM_DATA_MAP* pMaps);  // room for MAX_DATA_MAP_NUM entries
BOOL PutAllDataMapToShm(const SHM_DATA_MAP* pMaps);
int CheckIfMapped_Read(int commid, int pointid, char datatype);
int CheckIfMapped_Write(int commid, int pointid, char datatype);

void shmInt(int iPort);
void shmIntall(int iPortNum, const char* szName);
