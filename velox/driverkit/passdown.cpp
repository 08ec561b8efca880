/*
 * Leads a control from the port that serves it down to the collecting port behind it, and tells
 * the caller whether it was refused. FindWay resolves the point, open() and selecting() tell how
 * that way stands, and pass() sends the command. Refusals come back through two file-wide
 * variables, reset just before sending and read just after, so only what HearResult or
 * RefuseSetPoint notes in between counts.
 */
#include "driverkit/passdown.h"

#include "point/pointimage.h"
#include "records/state.h"
#include "route/commands.h"
#include "route/executing.h"

namespace kit {
namespace {

struct {
  int port = -1;  // of the master
  int number = 0;
} refusedControl;
int refusedSetPoints;

}  // namespace

std::optional<ControlWay> FindWay(int commid, int number) {
  ControlWay way{.number = number, .provPoint = FindProvPntFromYkYtPnt(commid, number)};
  if (way.provPoint < 0) return std::nullopt;
  static thread_local PROV_DI_PNT served;
  if (!GetPorvPntMsg(ProvControlPort(commid), way.provPoint, &served, PNT_DI)) return std::nullopt;

  way.port = served.PortNo;
  way.point = served.PntNo;
  // The port number comes out of a stored record, so it is checked before it leads to m_psVelox.
  if (!IsVeloxPtr(way.port) || SioParam[way.port].m_psVelox->PortType != PORT_COLLECTING)
    return std::nullopt;
  static thread_local DI_DEF source;
  if (!GetPntMsg(way.port, way.point, &source, PNT_DI, PNT_CTRL_NO) || source.CtrlEnable == 0)
    return std::nullopt;
  way.control = DriverControlNo(way.port, source.ControlNo);
  return way;
}

bool ControlWay::open() const {
  for (const int channel : {ExecutingPort(port), SecondPort(port)})
    if (channel >= 0 && SioParam[channel].OpenFlag == kPortOpen) return true;
  return false;
}

bool ControlWay::selecting() const {
  PROV_YKYT_DEF& pending = SioParam[port].m_psVelox->ProvYkYtMsg;
  return pending.m_iYkYtStep == Control::kSelect && !ProvPortYkYtIsTimeOut(port, &pending);
}

bool ControlWay::pass(int commid, Control::Phase phase, int operation) const {
  PROV_YKYT_DEF& pending = SioParam[port].m_psVelox->ProvYkYtMsg;
  pending.m_iProvPortIdx = commid;
  pending.m_iProvPntIdx = provPoint;
  pending.m_iProvYkYtPointIdx = number;
  pending.m_iYkYtPointIdx = control;
  pending.m_iYkYtOperate = operation;
  YKYT_PARAM command{phase, control, operation, kTowardsDevice};
  refusedControl = {};
  SendYkYtCommand2(port, &command);
  // Silence counts as passed: the reset leaves port -1, and a refusal of another port's or another
  // point's control doesn't match either.
  return refusedControl.port != commid || refusedControl.number != number;
}

void HearResult(int commid, const Control& result) {
  if (!result.confirmation && result.operation > 2) refusedControl = {commid, result.point};
}

bool PassSetPoint(int port, AO_PARAM order) {
  int drivers = 0;
  for (const int channel : {ExecutingPort(port), SecondPort(port)})
    if (channel >= 0 && DriverOf(channel).AoCtrlProcess != nullptr) ++drivers;
  refusedSetPoints = 0;
  SendAoCtrlCommand2(port, &order);
  // One driver's consent is enough: of two drivers, one refusal gives 1 < 2 and succeeds, two
  // fail. Without a driver 0 < 0 fails as well.
  return refusedSetPoints < drivers;
}

void RefuseSetPoint() { ++refusedSetPoints; }

}  // namespace kit
