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
  // The relay is busy, or the serial server in front of it has had no answer.
  constexpr BYTE kTryAgain[] = {4, 5, 6, 0x0A, 0x0B};
  return port.pending.group == GROUP_WAVE &&
         std::ranges::count(kTryAgain, RelayReply(port).byte(2)) == 0;
}

bool IsRecordStatus(const MODBUSPORTPARAM& port, int device) {
  const kit::Request* status = port.devices[device].map->groups[GROUP_WAVE].at(0);
  return status != nullptr && port.pending.function == status->function &&
         (port.pending.count == 0 || port.pending.address == status->address);
}
