/*
 * Keeps the receive state of a port: good frames refresh its time and status, bad ones raise its
 * error counters.
 */
#include "driverkit/collector.h"

#include "base/debugtext.h"
#include "base/xtime.h"
#include "records/state.h"

namespace kit {

void CountGoodFrame(int commid, Bytes shown) {
  if (!IsVeloxPtr(commid)) return;
  const int current = SioParam[commid].CurrentPort;
  // The time goes to the port named by CurrentPort, while the status stays with commid.
  if (current < kMaxPorts) SioParam[current].dLineCommTime = TimeEx2();
  SioParam[commid].Status = 1;
  if (!shown.empty())
    WatchDataPutDispBuf(commid, kWatchReceived, shown.data(), static_cast<int>(shown.size()));
}

void CountBadFrame(int commid, int len) {
  if (!IsVeloxPtr(commid) || len < 0) return;
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + len;
  SioParam[commid].LostSyncCnt = SioParam[commid].LostSyncCnt + 1;
}

}  // namespace kit
