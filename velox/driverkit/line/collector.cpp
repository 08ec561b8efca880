/*
 * Drops what is left of an ended connection, and keeps a port's counts of good and bad frames.
 */
#include "driverkit/line/collector.h"

#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace kit {

bool Connection::forgetEnded(int commid, Collector& bytes) {
  const unsigned ended = EndedConnections(commid);
  // While the port is closed this goes on at every call, so commands queued meanwhile don't wait
  // for the next connection.
  if (SioParam[commid].OpenFlag == kPortOpen && ended == ended_) return false;
  ended_ = ended;
  bytes.reset();
  ClearAllCmdFromPollCmdBuf(commid);
  return true;
}

void CountGoodFrame(int commid, Bytes shown) {
  if (!IsVeloxPtr(commid)) return;
  const int current = SioParam[commid].CurrentPort;
  if (current < kMaxPorts) SioParam[current].dLineCommTime = TimeEx2();
  SioParam[commid].Status = 1;
  SioParam[commid].MsgNum = SioParam[commid].MsgNum + 1;
  if (!shown.empty())
    WatchDataPutDispBuf(commid, kWatchReceived, shown.data(), static_cast<int>(shown.size()));
}

void CountBadFrame(int commid, int len) {
  // A len of 0 counts a lost sync but no bytes, for callers that count those themselves.
  if (!IsVeloxPtr(commid) || len < 0) return;
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + len;
  SioParam[commid].LostSyncCnt = SioParam[commid].LostSyncCnt + 1;
}

}  // namespace kit
