// The main() of a gateway in which rows of a test's own take the places of those of their names.
// A row with a new name takes that of BUBANCDT, which has no driver.
#pragma once

#include <algorithm>
#include <cstdio>
#include <initializer_list>

#include "base/lock.h"
#include "functioncall.h"
#include "process/libmain.h"
#include "records/state.h"

inline void RunGateway(std::initializer_list<FUNCTION_CALL> rows) {
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  static FUNCTION_CALL table[kDriverRows];
  std::copy(FunctionCall, FunctionCall + kDriverRows, table);
  FunCallPtr = table;
  for (const FUNCTION_CALL& row : rows) {
    const int place = GetPortProtocolIdx(row.ProtocolName);
    table[place > 0 ? place : GetPortProtocolIdx("BUBANCDT")] = row;
  }
  InitVeloxMutex();
  LibMain(128);
}
