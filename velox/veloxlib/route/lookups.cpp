// Which point a control number or a set-point number belongs to.
#include "base/log.h"
#include "point/tables.h"
#include "records/state.h"
#include "route/commands.h"

namespace {
enum TABLE { TABLE_AI, TABLE_DI };

// A number that is no port gives -1, which TableOwner then turns away.
int MasterPortOf(int commid) { return IsPort(commid) ? SioParam[commid].MasterPort : -1; }

// The protocol block of port `master`, when it is of the wanted type and has the table.
const SIO_PARAM_VELOX_DEF* TableOwner(int master, PORT_TYPE type, TABLE table, const char* caller) {
  // The log counts ports from 1, the code from 0.
  if (!IsVeloxPtr(master)) {
    ConsolePrint("TIP_(%04d): %s: commid=%d psVelox is NULL.\n", ProcessId(), caller, master + 1);
    return nullptr;
  }
  const SIO_PARAM_VELOX_DEF* velox = SioParam[master].m_psVelox;
  if ((table == TABLE_DI ? velox->DiPtr : velox->AiPtr) == nullptr) {
    ConsolePrint("TIP_(%04d): commid=%d %s is NULL.\n", ProcessId(), master + 1,
                 table == TABLE_DI ? "DiPtr" : "AiPtr");
    return nullptr;
  }
  // The table's layout depends on the port's type, so a port of the other type must not get
  // through: its points would be read as the wrong record. This case isn't logged.
  return velox->PortType == type ? velox : nullptr;
}

// When several points match, the lowest index wins. An empty table gives -1.
template <class Point, class Match>
int FirstPoint(const Point* table, int count, Match match) {
  for (int i = 0; i < count; ++i)
    if (match(table[i])) return i;
  return -1;
}

// The number is compared with ControlNo as it stands in the table, without the driver's
// ControlBase. A point whose CtrlEnable isn't 1 is passed over even if its number fits. A null
// block is allowed, so callers can hand on TableOwner's result unchecked.
int FindControl(const SIO_PARAM_VELOX_DEF* velox, int ykytpnt) {
  if (velox == nullptr) return -1;
  return FirstPoint(DiTable(*velox), velox->DiNum, [=](const DI_DEF& di) {
    return di.CtrlEnable == 1 && di.ControlNo == ykytpnt;
  });
}
}  // namespace

int ProvControlPort(int commid) {
  if (!IsPort(commid) || !SioParam[commid].DoubleChannelFlag) return MasterPortOf(commid);
  // The station's number less the front end's first one is a port's index again.
  return SioParam[commid].SendHostPort - DsDedurizuvu.FendMsg.iPortOffset;
}

int FindDiPntFromYkYtPnt(int commid, int ykytpnt) {
  return FindControl(TableOwner(MasterPortOf(commid), PORT_COLLECTING, TABLE_DI, __func__),
                     ykytpnt);
}

int FindDiIsDpiFromYkYtPnt(int commid, int ykytpnt) {
  const SIO_PARAM_VELOX_DEF* velox =
      TableOwner(MasterPortOf(commid), PORT_COLLECTING, TABLE_DI, __func__);
  const int point = FindControl(velox, ykytpnt);
  // A point that was found proves that `velox` isn't null, for FindControl gives -1 otherwise. So
  // -1 means no such control, and other values are the point's own flag.
  return point < 0 ? -1 : DiTable(*velox)[point].IsDpiDi;
}

int FindProvPntFromYkYtPnt(int commid, int ykytpnt) {
  // Controls go by ProvControlPort, which for two channels leads to the first one's port. The set
  // points below go by the master port alone.
  const SIO_PARAM_VELOX_DEF* velox =
      TableOwner(ProvControlPort(commid), PORT_FORWARDING, TABLE_DI, __func__);
  if (velox == nullptr) return -1;
  return FirstPoint(ProvDiTable(*velox), velox->DiNum, [=](const PROV_DI_PNT& di) {
    return di.CtrlEnable == 1 && di.ControlNo == ykytpnt;
  });
}

// Gives the index of the analog point on the collecting side; FindProvPntFromAoPnt does the same
// in a forwarding port's table, whose records are of another type.
int FindYcPntFromAoPnt(int commid, int aopnt) {
  const SIO_PARAM_VELOX_DEF* velox =
      TableOwner(MasterPortOf(commid), PORT_COLLECTING, TABLE_AI, __func__);
  if (velox == nullptr) return -1;
  return FirstPoint(AiTable(*velox), velox->AiNum,
                    [=](const AI_DEF& ai) { return ai.AoCtrlEnable == 1 && ai.AoCtrlNo == aopnt; });
}

int FindProvPntFromAoPnt(int commid, int aopnt) {
  const SIO_PARAM_VELOX_DEF* velox =
      TableOwner(MasterPortOf(commid), PORT_FORWARDING, TABLE_AI, __func__);
  // Covers a missing port, a missing table and a port that doesn't forward; all give -1, just like
  // a number that no point has.
  if (velox == nullptr) return -1;
  return FirstPoint(ProvAiTable(*velox), velox->AiNum, [=](const PROV_AI_PNT& ai) {
    return ai.AoCtrlEnable == 1 && ai.AoCtrlNo == aopnt;
  });
}
