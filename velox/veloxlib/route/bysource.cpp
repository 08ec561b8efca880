/*
 * Turns a request about a collecting point into a control, a set point or an output command for
 * the driver that carries it out. Requests that name a point read its record first; Obstacle then
 * finds out whether a command would leave at all. Controls go on through GiveControl, set points
 * through PassSetPoint, outputs straight to DoCtrlProcess. A driver's refusal of the last two
 * comes back through refusedSetPoints, which is zeroed just before the driver is called and read
 * right after.
 */
#include "route/bysource.h"

#include <cmath>
#include <cstring>

#include "base/bytes.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "route/commands.h"
#include "route/executing.h"

namespace {
constexpr int kSelect = 1, kExecute = 2, kCancel = 3;
constexpr BYTE kFloat = 1;  // AoType

// One plain count for all ports and threads, so two of these calls mustn't overlap: that is what
// the VeloxLock of the worker threads is for.
int refusedSetPoints;

// The port is checked before its m_psVelox is read, and forwarding ports are turned away here.
template <class Record>
bool ReadSource(int port, int point, BYTE type, BYTE attr, Record& record) {
  return IsVeloxPtr(port) && SioParam[port].m_psVelox->PortType == PORT_COLLECTING &&
         GetPntMsg(port, point, &record, type, attr) != 0;
}

// Of the one or two ports that get a command for `port`.
template <class Test>
int CountChannels(int port, Test test) {
  // SecondPort never names the executing port again, so no channel counts twice; a missing one is
  // -1 and is left out.
  int count = 0;
  for (const int channel : {ExecutingPort(port), SecondPort(port)})
    if (channel >= 0 && test(channel)) ++count;
  return count;
}

// Why a command for this slot would not leave. Both units of a redundant pair hear the same
// cloud, so only the one with the send right obeys, even on a port that always sends.
template <class Slot>
SendResult Obstacle(int port, Slot FUNCTION_CALL::*slot) {
  // Each test includes the one before it, so the first count of 0 names the reason. One channel
  // that passes all three is enough. If one has the send right but a closed line, and the other an
  // open line but no send right, `can` counts 0 and the answer is kLineClosed. kSent only means
  // that nothing is in the way.
  const auto takes = [slot](int channel) { return DriverOf(channel).*slot != nullptr; };
  const auto may = [&](int channel) { return takes(channel) && IsSendDatatoPort(channel); };
  const auto can = [&](int channel) {
    return may(channel) && SioParam[channel].OpenFlag == kPortOpen;
  };
  if (CountChannels(port, takes) == 0) return SendResult::kNotControllable;
  if (GetFendTxdFlag() == 0 || CountChannels(port, may) == 0) return SendResult::kNoSendRight;
  return CountChannels(port, can) == 0 ? SendResult::kLineClosed : SendResult::kSent;
}

}  // namespace

const char* ReasonOf(SendResult result) {
  constexpr const char* kReasons[] = {
      "sent",
      "no such point",
      "the point can't be controlled",
      "the command is not valid",
      "this unit doesn't hold the send right",
      "the device's line is closed",
      "another control is selected",
      "the device's driver refuses the command",
  };
  // The result is the index, so the texts must stand in the order of SendResult. This checks their
  // number, not their order.
  static_assert(std::size(kReasons) == static_cast<std::size_t>(SendResult::kRefusedByDriver) + 1);
  return kReasons[static_cast<std::size_t>(result)];
}

std::optional<int> SourceControlNo(int port, int point) {
  static thread_local DI_DEF source;
  if (!ReadSource(port, point, PNT_DI, PNT_CTRL_NO, source) || source.CtrlEnable == 0)
    return std::nullopt;
  return DriverControlNo(port, source.ControlNo);
}

bool HasOpenLine(int port) {
  return CountChannels(port, [](int one) { return SioParam[one].OpenFlag == kPortOpen; }) > 0;
}

bool IsSelecting(int port) { return SelectionOn(port) != nullptr; }

// An asker without a port (commid -1) owns no selection. The origin is compared too, because a
// tool's session stands in the same field as a port and may be the same number.
bool IsSelectedBy(int port, ControlAsker asker) {
  const PROV_YKYT_DEF* selection = SelectionOn(port);
  return selection != nullptr && asker.commid >= 0 && selection->m_iCmdFrom == CMD_FROM_PROV_PORT &&
         selection->m_iProvPortIdx == asker.commid &&
         selection->m_iProvYkYtPointIdx == asker.number;
}

// With nobody to name, this is refused as long as any selection waits on the port.
SendResult ControlSourcePoint(int port, int point, bool close) {
  return ControlSourcePoint(port, point, close, kExecute, {-1, 0});
}

SendResult ControlSourcePoint(int port, int point, bool close, int step, ControlAsker asker) {
  static thread_local DI_DEF source;
  // SourceControlNo reads the point again, but its empty result can't tell a missing point from
  // one without a control. This reading can.
  if (!ReadSource(port, point, PNT_DI, PNT_CTRL_NO, source)) return SendResult::kNoSuchPoint;
  const auto control = SourceControlNo(port, point);
  if (!control) return SendResult::kNotControllable;
  if (step < kSelect || step > kCancel) return SendResult::kBadCommand;
  // A selection can be given up without the line.
  const SendResult obstacle = Obstacle(port, &FUNCTION_CALL::YkYtProcess);
  if (obstacle != SendResult::kSent && (step != kCancel || obstacle != SendResult::kLineClosed))
    return obstacle;
  // Whoever made the selection may execute it, cancel it or select anew.
  if (IsSelecting(port) && !IsSelectedBy(port, asker)) return SendResult::kSelectedByAnother;
  const bool given = GiveControl(port, {.m_iProvPortIdx = asker.commid,
                                        .m_iProvPntIdx = asker.commid < 0 ? -1 : point,
                                        .m_iProvYkYtPointIdx = asker.number,
                                        .m_iYkYtPointIdx = *control,
                                        .m_iYkYtStep = step,
                                        .m_iYkYtOperate = close ? 1 : 2});
  return given ? SendResult::kSent : SendResult::kRefusedByDriver;
}

SendResult SetSourcePoint(int port, int point, float value) {
  static thread_local AI_DEF source;
  if (!ReadSource(port, point, PNT_AI, PNT_ALL, source)) return SendResult::kNoSuchPoint;
  if (source.AoCtrlEnable == 0) return SendResult::kNotControllable;
  return SetByNumber(port, source.AoCtrlNo, value);
}

// Without a point's record to look into, AoCtrlEnable isn't checked here; SetSourcePoint has done
// that before it calls.
SendResult SetByNumber(int port, int number, float value) {
  if (!IsVeloxPtr(port) || number < 0) return SendResult::kNoSuchPoint;
  if (!std::isfinite(value)) return SendResult::kBadCommand;
  const SendResult obstacle = Obstacle(port, &FUNCTION_CALL::AoCtrlProcess);
  if (obstacle != SendResult::kSent) return obstacle;
  AO_PARAM order{number, kFloat, kTowardsDevice, {}};
  // The four bytes of the float go in as they lie in memory, not converted to a whole number.
  std::memcpy(order.MsgData, &value, sizeof value);
  return PassSetPoint(port, order) ? SendResult::kSent : SendResult::kRefusedByDriver;
}

SendResult SetSourceOutput(int port, int point, bool on) {
  static thread_local DI_DEF source;
  if (!ReadSource(port, point, PNT_DI, PNT_CTRL_NO, source)) return SendResult::kNoSuchPoint;
  const SendResult obstacle = Obstacle(port, &FUNCTION_CALL::DoCtrlProcess);
  if (obstacle != SendResult::kSent) return obstacle;
  // Obstacle is content with either channel, but an output goes to the executing port alone, so
  // its driver and line are checked once more. If only the second channel is open, the result is
  // kLineClosed.
  const int line = ExecutingPort(port);
  if (line < 0 || DriverOf(line).DoCtrlProcess == nullptr) return SendResult::kNotControllable;
  if (SioParam[line].OpenFlag != kPortOpen) return SendResult::kLineClosed;
  BYTE message[5];
  // The driver counts the points from 1: point 5 switched on becomes 06 00 00 00 01.
  ByteWriter(message, sizeof message).u32le(static_cast<DWORD>(point + 1)).u8(on ? 1 : 0);
  refusedSetPoints = 0;
  DriverOf(line).DoCtrlProcess(line, message, sizeof message);
  return refusedSetPoints == 0 ? SendResult::kSent : SendResult::kRefusedByDriver;
}

// A set point counts as passed on unless every driver that takes set points refuses it: with two
// drivers and one refusal 1 < 2 holds, and with no driver 0 < 0 doesn't. Only refusals told before
// SendAoCtrlCommand2 returns are seen.
bool PassSetPoint(int port, AO_PARAM order) {
  const int drivers = CountChannels(port, [](int one) { return DriverOf(one).AoCtrlProcess; });
  refusedSetPoints = 0;
  SendAoCtrlCommand2(port, &order);
  return refusedSetPoints < drivers;
}

void RefuseSetPoint() { ++refusedSetPoints; }
