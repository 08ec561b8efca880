// The gateway with the energy-report uploader in the row of BUBANCDT, which has no driver.
#include <algorithm>
#include <cstdio>

#include "../support/energyrow.h"
#include "base/lock.h"
#include "functioncall.h"
#include "process/libmain.h"
#include "records/state.h"

int main() {
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  static FUNCTION_CALL table[kDriverRows];
  std::copy(FunctionCall, FunctionCall + kDriverRows, table);
  FunCallPtr = table;
  table[GetPortProtocolIdx(kEnergyRow.ProtocolName)] = kEnergyRow;
  InitVeloxMutex();
  LibMain(128);
}
