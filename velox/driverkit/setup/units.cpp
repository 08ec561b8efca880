/*
 * Looks for the unit table with the port's master, or with the port itself when that master has no
 * velox record; the span views it without copying.
 */
#include "driverkit/setup/units.h"

#include "point/pointimage_writes.h"
#include "records/state.h"

namespace kit {

std::span<const RTUMEASUREDEF> UnitsOf(int commid) {
  if (!IsVeloxPtr(commid)) return {};
  const int owner = IsCollecting(commid) ? MasterOf(commid) : +SioParam[commid].MasterPort;
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[IsVeloxPtr(owner) ? owner : commid].m_psVelox;
  if (tables.rtumeasurePtr == nullptr) return {};
  return {tables.rtumeasurePtr, static_cast<std::size_t>(tables.rtu_num)};
}

}  // namespace kit
