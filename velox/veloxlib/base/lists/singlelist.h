// A bounded queue of whole messages. The list keeps its own copies; whoever holds the
// list calls it from one thread and empties it before letting it go.
#pragma once

#include "base/types.h"

struct tagSINGLELISTUNIT {
  int iLen;
  BYTE* pBuf;
  tagSINGLELISTUNIT* pNext;
};

struct tagSINGLELIST {
  int iDevId;  // shown in warnings only
  int iNum;
  int iMaxNum;
  tagSINGLELISTUNIT* pHead;
  tagSINGLELISTUNIT* pTail;
};
using SINGLELIST = tagSINGLELIST;

void SingleListInit(SINGLELIST* psSingleList, int iMaxNum);
void SingleListInitEx(SINGLELIST* psSingleList, int iMaxNum, int iDevId);
BOOL SingleListAddData(SINGLELIST* psSingleList, const void* pu8Data, int iDataLen);
// Takes the oldest message out whole, but copies no more than iMaxLen bytes of it.
int SingleListGetAndDelData(SINGLELIST* psSingleList, void* pu8Data, int iMaxLen);
BOOL SingleListDelData(SINGLELIST* psSingleList);
BOOL SingleListDelAllData(SINGLELIST* psSingleList);
int SingleListHaveData(const SINGLELIST* psSingleList);
// Two thirds count as full, so that a sender stops while answers still find room.
BOOL SingleListIsFull(const SINGLELIST* psSingleList);
