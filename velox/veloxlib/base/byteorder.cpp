#include "base/byteorder.h"

namespace {
BOOL Reorder(char* pData, int ilen, bool reverse) {
  if (ilen < 0 || ilen > 32) return FALSE;
  if (reverse) SwapByteSequence(pData, ilen);
  return TRUE;
}
}  // namespace

void SwapByteSequence(char* pData, int ilen) {
  if (ilen > 1) std::reverse(pData, pData + ilen);
}

BOOL SequenceHostToRtu(char* pData, int ilen) { return Reorder(pData, ilen, IsNetSequence()); }
BOOL SequenceRtuToHost(char* pData, int ilen) { return Reorder(pData, ilen, IsNetSequence()); }
BOOL SequenceHostToNet(char* pData, int ilen) { return Reorder(pData, ilen, !IsNetSequence()); }
BOOL SequenceNetToHost(char* pData, int ilen) { return Reorder(pData, ilen, !IsNetSequence()); }
