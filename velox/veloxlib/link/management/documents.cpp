// Documents about the gateway, its ports and their events.
#include "link/management/documents.h"

#include <cstdio>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "device/netcard.h"
#include "records/state.h"
#include "records/unitname.h"

namespace {
constexpr int kNetPorts = 128;
constexpr int kShownCards = 2;

template <class... Values>
std::string Text(const char* format, Values... values) {
  char text[64];
  std::snprintf(text, sizeof text, format, values...);
  return text;
}

std::string TimeText(const char* format, DAY_TIME t) {
  return Text(format, +t.Year, +t.Month, +t.Day, +t.Hour, +t.Min, +t.Sec, +t.mSec);
}

std::string Now() {
  const DAY_TIME now = LocalNow();
  return TimeText("%d-%02d-%02d %02d:%02d:%02d.%03d", now);
}

std::string EventTime(DAY_TIME time) { return TimeText("%d-%d-%d %d:%d:%d.%d", time); }

Json Document(MANAGEMENT_DOCUMENT code) { return DocumentOfGateway().add("msgType", +code); }

Json WithIdentity(Json document, const char* version, const char* date) {
  return std::move(document)
      .add("Name", ToUtf8(TextOf(DeviceName)))
      .add("KernelVersion", version)
      .add("KernelDate", date)
      .add("ComPortNum", MaxSerialPortNum)
      .add("NetPortNum", kNetPorts);
}

Json OfEachPort(Json (*describe)(int commid)) {
  Json ports = Json::Array();
  for (int i = 0; i < GetValidPortNum(); ++i) ports.push(describe(GetValidPort(i)));
  return ports;
}

// A port without units gets neither member.
void AddUnits(Json& port, int commid, const char* key,
              void (*describe)(Json&, const RTUMEASUREDEF&)) {
  const SIO_PARAM_VELOX_DEF* tables = SioParam[commid].m_psVelox;
  if (tables == nullptr || tables->rtu_num <= 0 || tables->rtumeasurePtr == nullptr) return;
  Json units = Json::Array();
  for (int i = 0; i < tables->rtu_num; ++i) {
    Json unit = Json::Object().add("seqNo", i + 1);
    describe(unit, tables->rtumeasurePtr[i]);
    units.push(std::move(unit));
  }
  port.add("rtu_num", tables->rtu_num).add(key, std::move(units));
}

bool IsSerial(int commid) { return SioParam[commid].NetType == NET_SERIAL; }

std::string LinkOf(int commid) {
  constexpr const char* kKinds[] = {"",        "udp", "tcp-s", "tcp-c", "udp-broadcast",
                                    "serial?", "auto"};
  const SIO_PARAM_DEF& port = SioParam[commid];
  if (IsSerial(commid))
    return Text("%d,8n1", port.m_psSerial ? static_cast<int>(port.m_psSerial->Baud) : 0);
  return port.NetType < std::size(kKinds) ? kKinds[port.NetType] : "";
}

Json PortStatus(int commid) {
  Json port = Json::Object().add("commid", commid + 1).add("status", SioParam[commid].Status);
  AddUnits(port, commid, "rtus",
           [](Json& unit, const RTUMEASUREDEF& rtu) { unit.add("status", rtu.rtu_status); });
  return port;
}

Json PortStatistics(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  return Json::Object()
      .add("commid", commid + 1)
      .add("MsgNum", port.MsgNum)
      .add("LostSyncCnt", port.LostSyncCnt)
      .add("ErrMsgNum", port.ErrMsgNum)
      .add("RecvCharNum", port.RecvCharNum)
      .add("SendCharNum", port.SendCharNum);
}
}  // namespace

Json DocumentOfGateway() { return Json::Object().add("guid", TextOf(DsDedurizuvu.m_szWgSn)); }

Json build_device_online(int dev_status) {
  return Document(dev_status == 1 ? MSG_ONLINE : MSG_OFFLINE).add("online", dev_status);
}

Json build_heartbeat_package() {
  return WithIdentity(Document(MSG_HEARTBEAT), Version, VersionDate);
}

Json build_device_runinfo() {
  Json addresses = Json::Array(), macs = Json::Array();
  for (int i = 0; i < kShownCards; ++i) {
    const DWORD ip = HostIpAddr.AllIpAddr[i];
    const char* mac = NetCardMacCode[i];
    addresses.push(Json::Object().add(
        Text("IPAddr%d", i + 1),
        Text("%d.%d.%d.%d", ip >> 24, ip >> 16 & 0xFF, ip >> 8 & 0xFF, ip & 0xFF)));
    macs.push(Json::Object().add(
        Text("MacAddr%d", i + 1),
        Text("%02x-%02x-%02x-%02x-%02x-%02x", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5])));
  }
  const DEDURIZUVU_DEF& own = DsDedurizuvu;
  return WithIdentity(Document(MSG_RUN_INFORMATION).add("time", Now()), "V2.07",
                      "2021-12-28 16:58:00")
      .add("ipaddr", std::move(addresses))
      .add("macaddr", std::move(macs))
      .add("uptime", TextOf(own.uptimestr))
      .add("cpu", own.cpu_use)
      .add("memory", own.memory.total)
      .add("mem_use_rate", own.memory.used_rate)
      .add("disk", own.disk_total)
      .add("disk_use_rate", own.disk_use_rate)
      .add("route", TextOf(own.route));
}

Json build_allportconfigdata() {
  return Document(MSG_CONFIGURATION).add("portConfig", OfEachPort(build_port_config));
}

Json build_port_config(int commid) {
  if (!IsVeloxPtr(commid)) return {};
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  Json port = Json::Object()
                  .add("commid", commid + 1)
                  .add("protocolName", GetPortProtocolName(SioParam[commid].ProtocolIdx))
                  .add("master", tables.PortType == PORT_COLLECTING ? 1 : 0)
                  .add("portType", IsSerial(commid) ? 0 : 1)
                  .add("link_param", LinkOf(commid))
                  .add("aiNum", tables.AiNum)
                  .add("diNum", tables.DiNum)
                  .add("piNum", tables.PiNum);
  AddUnits(port, commid, "rtuinfo", [](Json& unit, const RTUMEASUREDEF& rtu) {
    unit.add("rtu_name", UnitName(rtu))
        .add("ai_num", rtu.rtu_ainum)
        .add("di_num", rtu.rtu_dinum)
        .add("pi_num", rtu.rtu_pinum);
  });
  return port;
}

Json build_port_and_rtu_status() {
  return Document(MSG_STATUS).add("portstatus", OfEachPort(PortStatus));
}

Json build_StatInfo() { return Json::Object().add("portstat", OfEachPort(PortStatistics)); }

Json build_watchdata_package(int port, WORD type, const BYTE* buf, int len) {
  std::string content;
  for (int i = 0; i < len; ++i) content += Text(i == 0 ? "%02X" : " %02X", buf[i]);
  return DocumentOfGateway()
      .add("port", port + 1)
      .add("msgType", +MSG_WATCH)
      .add("type", type == kWatchSent ? "S" : "R")
      .add("content", content)
      .add("len", len)
      .add("timestamp", Now());
}

Json build_ykytack_data(const BYTE* buf) {
  if (buf == nullptr) return {};
  return Json::Object()
      .add("port", buf[0] + 1)
      .add("point", buf[1] | buf[2] << 8)
      .add("ack", buf[3]);
}

Json build_soedata(int port, const SOE_DEF* soeData) {
  if (soeData == nullptr) return {};
  return Json::Object()
      .add("port", port + 1)
      .add("point", soeData->iPntNo + 1)
      .add("status", soeData->bStatus)
      .add("soetime", EventTime(soeData->SoeTime));
}

Json build_soadata(int port, const SOA_DEF* soaData) {
  if (soaData == nullptr) return {};
  return Json::Object()
      .add("port", port + 1)
      .add("point", soaData->iPntNo + 1)
      .add("value", soaData->fValue)
      .add("soatime", EventTime(soaData->SoaTime));
}
