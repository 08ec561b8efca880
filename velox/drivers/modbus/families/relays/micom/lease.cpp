#include "drivers/modbus/families/relays/micom/lease.h"

#include "base/time/xtime.h"
#include "drivers/modbus/families/relays/records.h"
#include "route/protection.h"

bool RecordLease::take() {
  if ((wavesendingflag != nullptr && !held()) || !bLinkLrworksprotect()) return false;
  wavesendingflag = this;
  moved_ = TimeEx2();
  return true;
}

bool RecordLease::broken(const MODBUSDEVDEF& relay, bool reading) const {
  if (!held() && !reading) return false;
  return !relay.watch.online() || !bLinkLrworksprotect() ||
         (held() && kit::Passed(TimeEx2(), moved_, kRecordPatience));
}

bool IsRecordRefused(const MODBUSPORTPARAM& port) {
  constexpr BYTE kTryAgain = 4;
  return port.pending.group == GROUP_WAVE && RelayReply(port).byte(2) != kTryAgain;
}

bool IsRecordStatus(const MODBUSPORTPARAM& port, int device) {
  const kit::Request* status = port.devices[device].map->groups[GROUP_WAVE].at(0);
  return status != nullptr && port.pending.function == status->function &&
         (port.pending.count == 0 || port.pending.address == status->address);
}
