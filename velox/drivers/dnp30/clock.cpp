#include "drivers/dnp30/clock.h"

#include <ctime>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/dnp30/port.h"
#include "records/state.h"

namespace {

constexpr BYTE kClockFromPeer = 1;  // CheckTime of the port

}  // namespace

std::int64_t Dnp30SystemTimeConversion(int eightHours) {
  return TimeMillisconds() - eightHours * kEightHours;
}

bool Dnp30TimeConversion(DAY_TIME& local, std::int64_t time, int eightHours) {
  time += eightHours * kEightHours;
  if (time < 0) return false;
  const std::time_t seconds = time / 1000;
  std::tm date{};
  if (localtime_r(&seconds, &date) == nullptr) return false;
  local.Year = static_cast<WORD>(date.tm_year + 1900);
  local.Month = static_cast<BYTE>(date.tm_mon + 1);
  local.Day = static_cast<BYTE>(date.tm_mday);
  local.Hour = static_cast<BYTE>(date.tm_hour);
  local.Min = static_cast<BYTE>(date.tm_min);
  local.Sec = static_cast<BYTE>(date.tm_sec);
  local.mSec = static_cast<WORD>(time % 1000);
  return true;
}

void Dnp30Process_G50(int commid, int index, const dnp3::Object& object) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  if (device.sAskCheckTimeOfSlave.ticks != 0) {
    device.sAskCheckTimeOfSlave.restart();
    ConsolePrint("TIP_(%04d): commid_%d dnp30 clear check time count.\n", ProcessId(), commid);
  }
  // The second variation carries an interval in seconds.
  const std::int64_t time =
      static_cast<std::int64_t>(object.time) + std::int64_t{object.value} * 1000;
  DAY_TIME local{};
  if (!Dnp30TimeConversion(local, time, device.m_iOffset8Hour)) {
    ConsolePrint("TIP_(%04d): commid_%d dnp30 check time failed.\n", ProcessId(), commid);
    return;
  }
  if (SioParam[commid].m_psVelox->CheckTime != kClockFromPeer) return;
  SetLocalTimeEx(&local);
}
