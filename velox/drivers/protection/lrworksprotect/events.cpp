// Time-stamped events become messages in the name of the device they come from.
#include <algorithm>
#include <string>
#include <vector>

#include "base/text/text.h"
#include "driverkit/points/shares.h"
#include "drivers/protection/hosttext.h"
#include "drivers/protection/lrworksprotect/protectport.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

int MasterOf(int commid) {
  return commid >= 0 && commid < GetMaxPort() ? SioParam[commid].MasterPort : -1;
}

// The digital points of one device on its collecting port.
struct SHARE {
  int port = -1;
  int device = 0;                       // in the port's own list
  std::vector<kit::StateShare> runs{};  // none: it has all of them
  int address = -1;                     // as hosts call it, where its driver says so
  bool has(int point) const {
    return runs.empty() || std::ranges::any_of(runs, [point](const kit::StateShare& run) {
             return point >= run.first && point - run.first < run.count;
           });
  }
  bool holds(const PROV_DI_PNT& point) const {
    return MasterOf(point.PortNo) == port && has(point.PntNo);
  }
};

bool Serves(const LRWORKSPROVDEVDEF& device, int port) {
  return MasterOf(device.m_iRealCommid) == port;
}

// Without a list of remote units, the port's driver knows its devices' points.
SHARE DriversShare(const LRWORKSPROTECTPORTPARAM& param, int port, int point) {
  const auto shares = kit::StateSharesOf(port);
  if (std::ranges::count(shares, false, &kit::StateShare::more) < 2) return {.port = port};
  const bool named = std::ranges::any_of(param.m_psProvDev, [&](const LRWORKSPROVDEVDEF& d) {
    return Serves(d, port) &&
           std::ranges::count(shares, d.m_iProvAddr, &kit::StateShare::address) != 0;
  });
  SHARE share{.port = port, .device = -1};
  for (const kit::StateShare& run : shares) {
    if (!run.more) {
      if (!share.runs.empty() && share.has(point)) break;
      share = {port, share.device + 1, {}, named ? run.address : -1};
    }
    share.runs.push_back(run);
  }
  return share.has(point) ? share : SHARE{.port = port};
}

// A port with one device, or one that doesn't tell its devices apart, belongs to it whole.
SHARE ShareOf(const LRWORKSPROTECTPORTPARAM& param, const PROV_DI_PNT& point) {
  SHARE share{.port = MasterOf(point.PortNo)};
  if (!IsVeloxPtr(share.port)) return {};
  const SIO_PARAM_VELOX_DEF& velox = *SioParam[share.port].m_psVelox;
  if (velox.rtumeasurePtr == nullptr) return DriversShare(param, share.port, point.PntNo);
  const auto devices = std::ranges::count_if(
      param.m_psProvDev, [&](const LRWORKSPROVDEVDEF& d) { return Serves(d, share.port); });
  if (devices < 2) return share;
  for (int device = 0, first = 0; device < velox.rtu_num; ++device) {
    const int end = first + velox.rtumeasurePtr[device].rtu_dinum;
    if (point.PntNo < end) return {share.port, device, {{.first = first, .count = end - first}}};
    first = end;
  }
  return share;
}

const PROV_DI_PNT* PointOf(const LRWORKSPROTECTPORTPARAM& param, int point) {
  const SIO_PARAM_VELOX_DEF& velox = param.tables();
  if (velox.DiPtr == nullptr || point < 0 || point >= velox.DiNum) return nullptr;
  return ProvDiTable(velox) + point;
}

// The device's points are numbered from 1 in the order in which this port serves them.
int NumberInDevice(const LRWORKSPROTECTPORTPARAM& param, int point) {
  const PROV_DI_PNT* table = ProvDiTable(param.tables());
  const SHARE share = ShareOf(param, table[point]);
  int first = 0;
  while (first < point && !share.holds(table[first])) ++first;
  return point - first + 1;
}

std::string StateText(const SOE_DEF& event) {
  using protection::HostText;
  std::string text = HostText(event.bStatus == 1 ? "动作" : "恢复");
  if (event.u8Type == 2)
    text += HostText(" <相对时间[" + std::to_string(event.wRelativeTime) + "],故障序号[" +
                     std::to_string(event.wFaultNo) + "]>");
  if (event.u8Type == 3) text += " <" + HostText(TextOf(event.szMsgEx)) + ">";
  return text;
}

}  // namespace

// A device is known by its port. Where a port has several, it is known by its address, or they
// stand in the port's own order.
int FindProtectDevFromPntNoScada(const LRWORKSPROTECTPORTPARAM& param, int iPntNo, int itype) {
  const PROV_DI_PNT* point = PointOf(param, iPntNo);
  if (itype != 1 || point == nullptr) return -1;
  const SHARE share = ShareOf(param, *point);
  if (share.port < 0) return -1;
  int before = share.device;
  for (std::size_t i = 0; i < param.m_psProvDev.size(); ++i) {
    const LRWORKSPROVDEVDEF& device = param.m_psProvDev[i];
    if (!Serves(device, share.port)) continue;
    if (share.address >= 0 ? device.m_iProvAddr == share.address : before-- == 0)
      return static_cast<int>(i);
  }
  return -1;
}

BOOL MakeSoeDataPacket(const LRWORKSPROTECTPORTPARAM& param, const SOE_DEF& event,
                       PROTECTMSG& msg) {
  const int index = FindProtectDevFromPntNoScada(param, event.iPntNo, 1);
  if (index < 0) return FALSE;
  const LRWORKSPROVDEVDEF& device = param.m_psProvDev[static_cast<std::size_t>(index)];
  const PROTECTCONTENTHEAD head{
      kNoProtectCommand, static_cast<DWORD>(device.m_iProvAddr), 0xFF, 0xFF, PROTECT_EVENT, 0};
  int number = event.u8ProvFun << 8 | event.u8ProvInf;
  if (number == 0) number = NumberInDevice(param, event.iPntNo);
  const DAY_TIME& t = event.SoeTime;
  const std::string text = StateText(event);

  ByteWriter data(msg.MsgData, sizeof msg.MsgData);
  data.bytes(&head, sizeof head);
  for (int part : {+t.Year, +t.Month, +t.Day, +t.Hour, +t.Min, +t.Sec})
    data.u16le(static_cast<WORD>(part));
  data.u32le(t.mSec).u16le(static_cast<WORD>(number));
  data.u8(static_cast<BYTE>(text.size())).bytes(text.data(), text.size());
  msg.MsgType = PROTECT_DATA;
  msg.PortNumber = static_cast<DWORD>(device.m_iRealCommid);
  msg.MsgLen = static_cast<DWORD>(data.size());
  return TRUE;
}
