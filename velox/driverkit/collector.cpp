#include "driverkit/collector.h"

#include "records/state.h"

namespace kit {

void CountGoodFrame(int commid, double now) {
  if (!IsVeloxPtr(commid)) return;
  const int current = SioParam[commid].CurrentPort;
  if (current < kMaxPorts) SioParam[current].dLineCommTime = now;
  SioParam[commid].Status = 1;
}

void CountBadFrame(int commid, int len) {
  if (!IsVeloxPtr(commid) || len < 0) return;
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + len;
  SioParam[commid].LostSyncCnt = SioParam[commid].LostSyncCnt + 1;
}

}  // namespace kit
