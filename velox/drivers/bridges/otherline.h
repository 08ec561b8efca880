// Both lines of a pair have their own connection to the peer, and read it at a time. What one loses
// is invalid only when the other one hasn't got it either:
//
//     const Port* other = PortOf(bridges::OtherLineOf(commid));
//     if (other == nullptr || !other->connected) kit::MarkInvalid(...);
#pragma once

#include "records/state.h"

namespace bridges {

inline int OtherLineOf(int commid) {  // -1: there is none
  const SIO_PARAM_DEF& port = SioParam[commid];
  const int other = port.MasterPort == commid ? port.SlavePort : port.MasterPort;
  const bool pair =
      other != commid && IsPort(other) && SioParam[other].ProtocolIdx == port.ProtocolIdx;
  return pair ? other : -1;
}

}  // namespace bridges
