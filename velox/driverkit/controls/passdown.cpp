#include "driverkit/controls/passdown.h"

#include "point/pointimage.h"
#include "records/state.h"
#include "route/commands.h"

namespace kit {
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
  return GiveControl(port, {.m_iProvPortIdx = commid,
                            .m_iProvPntIdx = provPoint,
                            .m_iProvYkYtPointIdx = number,
                            .m_iYkYtPointIdx = control,
                            .m_iYkYtStep = phase,
                            .m_iYkYtOperate = operation});
}

void ControlWay::giveUp(int commid) const {
  if (IsSelectedBy(port, {commid, number}))
    pass(commid, Control::kCancel, SelectionOn(port)->m_iYkYtOperate);
}

}  // namespace kit
