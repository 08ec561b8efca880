// Time-stamped events become messages in the name of the device they come from.
#include <algorithm>
#include <string>

#include "base/text.h"
#include "lrworksprotect/protectport.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

int MasterOf(int commid) {
  return commid >= 0 && commid < GetMaxPort() ? SioParam[commid].MasterPort : -1;
}

// Which of its port's devices a collecting digital point belongs to; their points follow one
// another. 0 for a port that doesn't tell its devices apart.
int DeviceOnPort(int commid, int point) {
  if (!IsVeloxPtr(commid)) return 0;
  const SIO_PARAM_VELOX_DEF& velox = *SioParam[commid].m_psVelox;
  if (velox.rtumeasurePtr == nullptr) return 0;
  for (int device = 0, end = 0; device < velox.rtu_num; ++device) {
    end += velox.rtumeasurePtr[device].rtu_dinum;
    if (point < end) return device;
  }
  return 0;
}

const PROV_DI_PNT* PointOf(const LRWORKSPROTECTPORTPARAM& param, int point) {
  const SIO_PARAM_VELOX_DEF& velox = *param.m_psVelox;
  return velox.DiPtr != nullptr && point >= 0 && point < velox.DiNum ? ProvDiTable(velox) + point
                                                                     : nullptr;
}

// The device's points are numbered from 1 in the order in which this port serves them.
int NumberInDevice(const LRWORKSPROTECTPORTPARAM& param, int device, int point) {
  int first = 0;
  while (first < point && FindProtectDevFromPntNoScada(param, first, 1) != device) ++first;
  return point - first + 1;
}

std::string ToGb(const std::string& text) {
  char gb[256];
  u2g(text.c_str(), static_cast<int>(text.size()), gb, sizeof gb);
  return gb;
}

std::string StateText(const SOE_DEF& event) {
  std::string text = ToGb(event.bStatus == 1 ? "动作" : "恢复");
  if (event.u8Type == 2)
    text += ToGb(" <相对时间[" + std::to_string(event.wRelativeTime) + "],故障序号[" +
                 std::to_string(event.wFaultNo) + "]>");
  if (event.u8Type == 3) {
    const std::string more(TextOf(event.szMsgEx));
    text += " <" + (isStrUtf8(more.c_str()) ? ToGb(more) : more) + ">";
  }
  return text;
}

}  // namespace

// A device is known by its port. Where a port has several, they stand in the port's own order.
int FindProtectDevFromPntNoScada(const LRWORKSPROTECTPORTPARAM& param, int iPntNo, int itype) {
  const PROV_DI_PNT* point = PointOf(param, iPntNo);
  if (itype != 1 || point == nullptr) return -1;
  const int master = MasterOf(point->PortNo);
  if (master < 0) return -1;
  const auto& devices = param.m_psProvDev;
  const auto here = [master](const LRWORKSPROVDEVDEF& device) {
    return MasterOf(device.m_iRealCommid) == master;
  };
  const auto count = std::ranges::count_if(devices, here);
  int skip = count > 1 ? DeviceOnPort(master, point->PntNo) : 0;
  for (std::size_t i = 0; i < devices.size(); ++i)
    if (here(devices[i]) && skip-- == 0) return static_cast<int>(i);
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
  if (number == 0) number = NumberInDevice(param, index, event.iPntNo);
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
