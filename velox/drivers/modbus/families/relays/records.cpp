/*
 * Holds what the record code of several relay families shares: times in one form, record names,
 * message heads and the reading of a host's order. Times from replies and from clocks end up in
 * the same structure, so that names can be built from either.
 */
#include "drivers/modbus/families/relays/records.h"

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/modbus/master/bridge.h"
#include "drivers/modbus/master/requests.h"

RECORDTIME RECORDTIME::At(const RelayReply& reply, std::size_t at) {
  const DAY_TIME time = reply.time(at + 1);
  // The year and the milliseconds are taken as whole words: with at = 5 they stand at 5 and 11.
  return {reply.word(at), time.Month, time.Day, time.Hour, time.Min, reply.word(at + 6)};
}

RECORDTIME RECORDTIME::Of(const DAY_TIME& time) {
  // Seconds are folded in: 59 s and 999 ms make 59999, which still fits a WORD.
  const auto milliseconds = static_cast<WORD>(time.Sec * 1000 + time.mSec);
  return {time.Year, time.Month, time.Day, time.Hour, time.Min, milliseconds};
}

bool IsBusyForLong(double moved, double& since) {
  constexpr double kBusyPatience = 30;
  const double now = TimeEx2();
  // A mark from before the last progress is stale, so the wait starts anew.
  if (since <= moved) since = now;
  return kit::Passed(now, since, kBusyPatience);
}

std::string RecordName(int commid, int device, const RECORDTIME& time, int yearDigits) {
  // Port 1, device 5, 3 May of year 24, 14:07 and 12345 ms give "0105$240503_140712345".
  return Format("%02d%02d$%0*d%02d%02d_%02d%02d%05d", SioParam[commid].MasterPort + 1, device + 1,
                yearDigits, time.year, time.month, time.day, time.hour, time.minute,
                time.milliseconds);
}

RecordMessage::RecordMessage(int commid, const MODBUSDEVDEF& relay)
    : ProtectMessage(commid, kEveryLink, static_cast<DWORD>(relay.m_iProvAddr), PROTECT_RECORD) {
  head.cFixNo = relay.named.group;
  head.cCPUNo = relay.named.cpu;
}

RECORDORDER::RECORDORDER(const kit::ProtectCommand& command) {
  constexpr BYTE kContent = 1, kNames = 17, kShortestName = 18;
  ByteReader data(command.data);
  const BYTE what = data.u8();
  if (what == kNames) wants = kList;
  // The second byte is only held against a minimum; the name runs to the first zero byte or the
  // end.
  if (what != kContent || data.u8() < kShortestName) return;
  wants = kRecord;
  const kit::Bytes text = data.bytes(data.left());
  name.assign(text.begin(), std::ranges::find(text, 0));
}

bool AskRecordList(int commid, MODBUSPORTPARAM& port, int device) {
  port.protect.group = GROUP_RECORD;
  port.protect.index = 0;
  return AskModbus(commid, port, device, GROUP_RECORD, kit::kPoll, 0);
}

void RecordOrderMet(int commid, MODBUSPORTPARAM& port, int device) {
  if (IsExpected(port, device)) SettleProtectOrder(commid, port);
}
