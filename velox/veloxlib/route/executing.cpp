#include "route/executing.h"

#include "records/state.h"

namespace {
// The pair's port in use, for a port number that comes out of a record. A port that was never
// set up has none, though its record says 0.
int CurrentOf(int port) {
  if (!IsVeloxPtr(port)) return -1;
  const int current = SioParam[port].CurrentPort;
  return current < MaxPortNum ? current : -1;
}
}  // namespace

int ExecutingPort(int commid) {
  if (!IsPort(commid)) return -1;
  const SIO_PARAM_DEF& port = SioParam[commid];
  return CurrentOf(port.DoubleChannelFlag ? port.CurrentChannel : commid);
}

int SecondPort(int commid) {
  if (!IsPort(commid)) return -1;
  const SIO_PARAM_DEF& port = SioParam[commid];
  if (!port.YkDoubleChannelFlag || port.CurrentChannel >= MaxPortNum) return -1;
  const int second = CurrentOf(SioParam[port.CurrentChannel].InterChannel);
  return second == ExecutingPort(commid) ? -1 : second;  // never the same command twice
}
