#include "base/lists/singlelist.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "base/log.h"

namespace {
template <class... Args>
BOOL Refuse(const char* format, Args... args) {
  char text[128];
  std::snprintf(text, sizeof text, format, ProcessId(), args...);
  DebugPrint(text);
  return FALSE;
}

tagSINGLELISTUNIT* Unlink(SINGLELIST& list) {
  tagSINGLELISTUNIT* unit = list.pHead;
  if (unit == nullptr) return nullptr;
  list.pHead = unit->pNext;
  if (--list.iNum <= 0) {
    list.iNum = 0;
    list.pTail = nullptr;
  }
  return unit;
}

void Free(tagSINGLELISTUNIT* unit) {
  std::free(unit->pBuf);
  std::free(unit);
}
}  // namespace

void SingleListInit(SINGLELIST* psSingleList, int iMaxNum) {
  SingleListInitEx(psSingleList, iMaxNum, 0);
}

void SingleListInitEx(SINGLELIST* psSingleList, int iMaxNum, int iDevId) {
  *psSingleList = {iDevId, 0, iMaxNum, nullptr, nullptr};
}

BOOL SingleListAddData(SINGLELIST* psSingleList, const void* pu8Data, int iDataLen) {
  SINGLELIST& list = *psSingleList;
  if (iDataLen < 0 || (pu8Data == nullptr && iDataLen > 0)) return FALSE;
  if (list.iNum >= list.iMaxNum)
    return Refuse("WARN(%04d): DevId=%08x SingleListAddData is Overflow.\n", list.iDevId);
  auto* unit = static_cast<tagSINGLELISTUNIT*>(std::malloc(sizeof(tagSINGLELISTUNIT)));
  if (unit == nullptr)
    return Refuse("WARN(%04d): DevId=%08x SingleListAddData malloc(%d) is failed in unit.\n",
                  list.iDevId, static_cast<int>(sizeof *unit));
  const std::size_t length = static_cast<std::size_t>(iDataLen);
  *unit = {iDataLen, static_cast<BYTE*>(std::malloc(length + 1)), nullptr};
  if (unit->pBuf == nullptr) {
    std::free(unit);
    return Refuse("WARN(%04d): DevId=%08x SingleListAddData malloc(%d) is failed in content.\n",
                  list.iDevId, iDataLen + 1);
  }
  if (length != 0) std::memcpy(unit->pBuf, pu8Data, length);
  unit->pBuf[length] = 0;
  (list.pTail != nullptr ? list.pTail->pNext : list.pHead) = unit;
  list.pTail = unit;
  ++list.iNum;
  return TRUE;
}

int SingleListGetAndDelData(SINGLELIST* psSingleList, void* pu8Data, int iMaxLen) {
  tagSINGLELISTUNIT* unit = Unlink(*psSingleList);
  if (unit == nullptr) return 0;
  const int copied = std::clamp(iMaxLen, 0, unit->iLen);
  if (copied > 0) std::memcpy(pu8Data, unit->pBuf, static_cast<std::size_t>(copied));
  Free(unit);
  return copied;
}

BOOL SingleListDelData(SINGLELIST* psSingleList) {
  tagSINGLELISTUNIT* unit = Unlink(*psSingleList);
  if (unit == nullptr) return FALSE;
  Free(unit);
  return TRUE;
}

BOOL SingleListDelAllData(SINGLELIST* psSingleList) {
  while (SingleListDelData(psSingleList)) {
  }
  return TRUE;
}

int SingleListHaveData(const SINGLELIST* psSingleList) { return psSingleList->iNum; }

BOOL SingleListIsFull(const SINGLELIST* psSingleList) {
  return psSingleList->iNum >= 2 * psSingleList->iMaxNum / 3;
}
