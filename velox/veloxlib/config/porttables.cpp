// The memory behind a port's points, by the counts of its port line.
#include <algorithm>
#include <cstdlib>

#include "base/log.h"
#include "config/config.h"
#include "config/pointline.h"
#include "point/pointimage.h"
#include "point/pointimage_kinds.h"
#include "records/state.h"

namespace {

constexpr int kMostForwardingPorts = kProvLinks;  // a point has one link for each

struct POINT_TABLE {
  const char* name;  // in console lines
  PNT_KIND kind;
  LINE_KIND mark[2];  // on a collecting and on a forwarding port
};
constexpr POINT_TABLE kTables[] = {
    {"aiptr", PNT_AI, {LINE_AI, LINE_PROV_AI}},
    {"diptr", PNT_DI, {LINE_CONTROLS, LINE_PROV_DI}},
    {"piptr", PNT_PI, {LINE_PI, LINE_PROV_PI}},
    {"samptr", PNT_SAM, {LINE_SAM, LINE_PROV_SAM}},
    {"fixptr", PNT_FIX, {LINE_FIX, LINE_PROV_FIX}},
};

void* Allocate(int commid, const char* name, std::size_t count, std::size_t size) {
  void* table = std::calloc(count, size);
  if (table == nullptr)
    ConsolePrint("ERR_(%04d): commid_%02d %s=malloc(%zu) is failed.\n", ProcessId(), commid + 1,
                 name, count * size);
  return table;
}

// Settings lie in groups, with one group more than the port line names.
std::size_t RecordsOf(const POINT_KIND& kind, const SIO_PARAM_VELOX_DEF& velox) {
  const std::size_t count = LoadAt<WORD>(&velox, kind.countAt);
  return kind.kind == PNT_FIX ? count * (velox.FixGroupNum + std::size_t{1}) : count;
}

// A point that its line doesn't describe shows what its device tells, and not 0.
void SetFactors(const POINT_KIND& kind, void* table, std::size_t records) {
  if (kind.factorAt == 0) return;
  for (std::size_t i = 0; i < records; ++i)
    for (const std::size_t at : {kind.factorAt, kind.secondAt})
      StoreAt(table, i * kind.recordSize + at, 1.0F);
}

bool HasTables(const SIO_PARAM_VELOX_DEF& velox) {
  return velox.AiPtr || velox.DiPtr || velox.PiPtr || velox.SamPtr || velox.FixPtr;
}

int ForwardingPorts() {
  return static_cast<int>(std::count_if(SioParam, SioParam + kMaxPorts, [](const auto& port) {
    return port.m_psVelox != nullptr && port.m_psVelox->PortType == PORT_FORWARDING &&
           HasTables(*port.m_psVelox);
  }));
}

void FreePoints(int commid, SIO_PARAM_VELOX_DEF& velox) {
  ForgetPointLinks(commid);
  for (const POINT_TABLE& row : kTables) {
    const std::size_t at = KindOf(row.kind)->tableAt;
    std::free(LoadAt<void*>(&velox, at));
    StoreAt<void*>(&velox, at, nullptr);
  }
  std::free(velox.ProvSoeBuf.ptrProvSoe);
  std::free(velox.ProvSoaBuf.ptrProvSoa);
  velox.ProvSoeBuf = {};
  velox.ProvSoaBuf = {};
  std::free(velox.AiExpPtr);
  std::free(velox.DiExpPtr);
  velox.AiExpPtr = nullptr;
  velox.DiExpPtr = nullptr;
}

void AllocateQueuesAndExpressions(int commid, SIO_PARAM_VELOX_DEF& velox) {
  if (velox.AiPtr)
    velox.ProvSoaBuf.ptrProvSoa =
        static_cast<SOA_DEF*>(Allocate(commid, "soaptr", kProvQueueEvents, sizeof(SOA_DEF)));
  if (velox.DiPtr)
    velox.ProvSoeBuf.ptrProvSoe =
        static_cast<SOE_DEF*>(Allocate(commid, "soeptr", kProvQueueSoes, sizeof(SOE_DEF)));
  if (velox.AiExpNum > 0) {
    ConsolePrint("pVeloxParam->AiExpNum=%d\n", velox.AiExpNum);
    velox.AiExpPtr = static_cast<PROV_AI_EXP*>(
        Allocate(commid, "AiExpptr", velox.AiExpNum, sizeof(PROV_AI_EXP)));
    if (velox.AiExpPtr == nullptr) velox.AiExpNum = 0;
  }
  if (velox.DiExpNum > 0) {
    velox.DiExpPtr = static_cast<PROV_DI_EXP*>(
        Allocate(commid, "DiExpptr", velox.DiExpNum, sizeof(PROV_DI_EXP)));
    if (velox.DiExpPtr == nullptr) velox.DiExpNum = 0;
  }
}

}  // namespace

int PortMemoryMalloc(int commid, int type, int* pntflag) {
  if (!IsVeloxPtr(commid)) return -1;
  SIO_PARAM_VELOX_DEF& velox = *SioParam[commid].m_psVelox;
  FreePoints(commid, velox);
  // The standby port of a pair works on the tables of its master port.
  if (SioParam[commid].MasterPort != commid) return -1;
  if (type != PORT_COLLECTING && type != PORT_FORWARDING) {
    velox.AiNum = velox.DiNum = velox.PiNum = velox.SamNum = velox.FixNum = velox.FixGroupNum = 0;
    return -1;
  }
  if (type == PORT_FORWARDING && ForwardingPorts() >= kMostForwardingPorts) {
    ConsolePrint("WARN(%04d): commid_%02d is error, the Prov Port is over !!!\n", ProcessId(),
                 commid + 1);
    return -1;
  }
  // A device's settings come in at least one group; a forwarding port may do without.
  if (type == PORT_COLLECTING && velox.FixGroupNum == 0) velox.FixNum = 0;
  if (velox.FixNum == 0) velox.FixGroupNum = 0;

  int first = -1;
  for (const POINT_TABLE& row : kTables) {
    const POINT_KIND& kind = *KindOf(row.kind);
    const std::size_t records = RecordsOf(kind, velox);
    if (records == 0 || LoadAt<WORD>(&velox, kind.countAt) == 0) continue;
    void* table = Allocate(commid, row.name, records,
                           type == PORT_COLLECTING ? kind.recordSize : kind.provSize);
    StoreAt(&velox, kind.tableAt, table);
    if (table == nullptr) {
      StoreAt(&velox, kind.countAt, WORD{0});
      if (row.kind == PNT_FIX) velox.FixGroupNum = 0;
      continue;
    }
    if (type == PORT_COLLECTING) SetFactors(kind, table, records);
    pntflag[row.mark[type]] = 1;
    if (first < 0) first = row.mark[type];
  }
  if (type == PORT_FORWARDING) {
    if (velox.DiPtr != nullptr && velox.YkYtNum > 0) pntflag[LINE_PROV_CONTROLS] = 1;
    AllocateQueuesAndExpressions(commid, velox);
  }
  return first;
}

void FreePortTables(int commid) {
  if (!IsVeloxPtr(commid)) return;
  SIO_PARAM_VELOX_DEF& velox = *SioParam[commid].m_psVelox;
  FreePoints(commid, velox);
  std::free(velox.rtumeasurePtr);
  velox.rtumeasurePtr = nullptr;
  velox.rtu_num = 0;
}
