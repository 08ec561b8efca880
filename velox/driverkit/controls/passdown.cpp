#include "driverkit/controls/passdown.h"

#include "point/pointimage.h"
#include "records/state.h"
#include "route/commands.h"

namespace kit {
namespace {

struct {
  int port = -1;  // of the master
  int number = 0;
} refusedControl;

}  // namespace

std::optional<ControlWay> FindWay(int commid, int number) {
  ControlWay way{.number = number, .provPoint = FindProvPntFromYkYtPnt(commid, number)};
  if (way.provPoint < 0) return std::nullopt;
  static thread_local PROV_DI_PNT served;
  if (!GetPorvPntMsg(ProvControlPort(commid), way.provPoint, &served, PNT_DI)) return std::nullopt;

  way.port = served.PortNo;
  way.point = served.PntNo;
  const auto control = SourceControlNo(way.port, way.point);
  if (!control) return std::nullopt;
  way.control = *control;
  return way;
}

bool ControlWay::open() const { return HasOpenLine(port); }

bool ControlWay::selecting() const { return IsSelecting(port); }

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
  return refusedControl.port != commid || refusedControl.number != number;
}

void HearResult(int commid, const Control& result) {
  if (!result.confirmation && result.operation > 2) refusedControl = {commid, result.point};
}

bool TellWaitingPort(int commid, const Control& given, bool done) {
  const PROV_YKYT_DEF& pending = AskerOf(commid, given.point);
  if (pending.m_iCmdFrom != CMD_FROM_PROV_PORT || pending.m_iProvPntIdx < 0 ||
      pending.m_iYkYtStep != given.phase() || pending.m_iYkYtPointIdx != given.point ||
      (pending.m_iYkYtOperate == 1) != given.close())
    return false;
  AnswerControl(commid, given.phase(), given.point, (given.close() ? 1 : 2) + (done ? 0 : 2));
  return true;
}

}  // namespace kit
