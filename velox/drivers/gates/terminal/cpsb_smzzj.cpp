// CPSBANDSMZZJ has three routes. Version 0 passes requests to the platform, as CPSB does. The other
// versions hand out keys themselves and upload the records of registered gates through their peer,
// an MQTT port; without a peer they only take note.
#include <algorithm>

#include "base/log.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/messages/packets.h"
#include "drivers/gates/packettypes.h"
#include "drivers/gates/terminal/answers.h"
#include "drivers/gates/terminal/dispatch.h"
#include "drivers/gates/terminal/history.h"
#include "drivers/gates/terminal/keys.h"
#include "drivers/gates/terminal/learning.h"
#include "drivers/gates/terminal/registry.h"
#include "drivers/gates/terminal/relay.h"
#include "drivers/gates/terminal/status.h"
#include "drivers/gates/texts.h"
#include "records/offlinedata.h"
#include "records/state.h"

namespace gates {
namespace {

using namespace smzzj;

constexpr char kNote[] = "CPSBSMZZJPortDataProcess";

// A request with its packet type.
struct TypedRequest {
  Port& port;
  const http::Message& request;
  int type = kUnknown;
  const char* suffix = "";

  Lane lane() const { return static_cast<Lane>(type - (type < kKey ? kRegistration : kKey)); }
  PlatformCall& passage() const { return port.gates.front().sent[TopicOf(type)]; }
};

// --- what kind of request it is ---

// Nineteen eights for the entry and nines for the exit match any turnstile, until one is learned.
Lane PlatformLane(const Gate& gate, const http::Message& request, bool registration) {
  const auto type = QueryNumber(request, "GateType");
  for (const Lane lane : {kEntry, kExit})
    if (!registration && type == gate.type[lane]) return lane;
  for (const Lane lane : {kPersonEntry, kPersonExit}) {
    const std::string& number = gate.number[lane];
    if (type == gate.type[lane] &&
        (Contains(number, std::string(19, lane == kPersonEntry ? '8' : '9')) ||
         Contains(registration ? request.raw : request.head, number)))
      return lane;
  }
  return kPersonBoth;
}

struct Pair {
  Topic record, image;
  Type imageType;
};
constexpr Pair kPairs[] = {{kInPerson, kInPersonImage, kEntryPhoto},
                           {kOutPerson, kOutPersonImage, kExitPhoto},
                           {kIncome, kIncomeImage, kEntryImage},
                           {kOutcome, kOutcomeImage, kExitImage}};

// A picture belongs to a record that hasn't been passed on.
int ImageType(Gate& gate) {
  const auto* pair =
      std::ranges::find_if(kPairs, [&gate](const Pair& p) { return gate.sent[p.record].received; });
  if (pair == std::end(kPairs)) pair = kPairs;
  gate.sent[pair->record].received = false;
  gate.sent[pair->image].received = true;
  return pair->imageType;
}

int PassageType(Port& port, const http::Message& request, int type) {
  Gate& gate = port.gates.front();
  if (type == kEntryImage) return ImageType(gate);
  if (type == kEntryPass && port.m_iVersion != 0) {
    const auto record = Get_Smzzj_GateNo_cJson_to_struct(port, request);
    if (record && record->direction != 0) type = kExitPass;
  }
  for (const Pair& pair : kPairs) {
    if (pair.record != TopicOf(type)) continue;
    gate.sent[pair.record].received = true;
    gate.sent[pair.image].received = false;
  }
  return type;
}

TypedRequest Classify(Port& port, const http::Message& request) {
  constexpr Service kStatus[] = {{"/msgsts", kMessageStatus}, {"/ugs", kDeviceStatus}};
  const Service* service = smzzj::ServiceOf(request.path, kSmzzjPath);
  if (service == nullptr) service = DownlinkServiceOf(port, request.path);
  if (service == nullptr) service = gates::ServiceOf(kStatus, request.path, kSmzzjPath);
  if (service == nullptr) return {port, request};
  int type = service->type;
  if (type <= kKey && port.m_iVersion != 0) {
    const auto lane = LaneOf(request);
    type = lane ? type + *lane : kUnknown;
  } else if (type <= kKey) {
    type += port.gates.empty() ? kPersonBoth
                               : PlatformLane(port.gates.front(), request, type == kRegistration);
  } else if (type <= kExitPhoto && !port.gates.empty()) {
    type = PassageType(port, request, type);
  }
  return {port, request, type, service->suffix};
}

// --- the three routes ---

void Registration(const TypedRequest& a, Port* peer) {
  if (a.lane() >= kPersonEntry && !a.port.gates.empty()) {
    a.port.registration[a.lane() == kPersonEntry ? kEntry : kExit].received = false;
    Learn(a.port, peer, a.request, Occasion::kRegistration, a.lane());
  }
  CpsbSmzzjGetRegCmdProcess(a.port, a.request);
}

void KeyToPlatform(const TypedRequest& a, Port& peer) {
  Port& port = a.port;
  port.secret[std::min(a.lane(), kPersonExit)].received = false;
  Learn(port, &peer, a.request, Occasion::kKeyRequest, a.lane());
  if (a.lane() == kEntry) {
    const std::string line = Format(
        "%s[commid = %d, peercommid = %d]: RegionNo = %s, InGateNo = %s\n", kNote, port.commid + 1,
        peer.commid + 1, port.m_szRegionNo.c_str(), port.gates.front().number[kEntry].c_str());
    ConsolePrint("%s", line.c_str());
    VLOG("%s", line.c_str());
  }
  RelayKeyRequest(port, peer, a.request, a.lane() >= kPersonEntry, a.type + kRelayed);
  if (a.lane() < kPersonEntry) CpsbSmzzjSubRegProcess(port, a.request);
}

void PlatformRoute(const TypedRequest& a, Port& peer) {
  if (a.type < kKey) return Registration(a, &peer);
  if (a.type < kEntryRecord) return KeyToPlatform(a, peer);
  a.passage().received = false;
  if (a.type == kEntryPass) CheckPersonDirection(a.port, a.request);
  if (!RelayPost(a.port, peer, a.request, a.suffix, a.type + kRelayed)) return;
  if (a.type == kEntryRecord) VLOG("终端发送车牌识别进场数据\n");
  if (a.type == kEntryRecord || a.type == kExitRecord)
    CpsbSzzzjSubPlateDataStorage(a.port, a.request, a.type == kEntryRecord ? "1" : "2");
  if (a.type == kEntryImage) CpsbSzzzjSubPlateImageStorage(a.request);
}

REG_PARAM_CTRL* CheckRegistered(const TypedRequest& a) {
  std::optional<std::string> number;
  if (a.type < kEntryRecord || a.type == kEntryImage || a.type == kSuppledPicture)
    number = QueryText(a.request, "GateNo");
  else if (const auto record = Get_Smzzj_GateNo_cJson_to_struct(a.port, a.request))
    number = record->gateNo;
  if (!number) return nullptr;
  if (REG_PARAM_CTRL* gate = RegisteredGate(a.port, *number)) return gate;
  const bool second = a.type == kEntryRecordV2 || a.type == kExitRecordV2;
  Note(a.port.commid,
       second                    ? "CPSBSMZZJPortDataV2Process"
       : a.type == kManualRecord ? "CpsbSmzzjArtiVpdisDataV2Process"
                                 : kNote,
       Format("端口%d收到的报文使用的闸机号%s没有注册", a.port.commid + 1, number->c_str()));
  return nullptr;
}

bool Upload(const TypedRequest& a, int kind, const REG_PARAM_CTRL* gate) {
  const std::string_view body = JsonText(a.request);
  return SetOfflineCpsbSmzzjMqttPacketData(
      a.port.commid, a.port.m_iPeerPortNo, 1, kind, gate != nullptr ? gate->GatePort : 0,
      gate != nullptr ? gate->GateChannel : 0, "", body.data(), static_cast<int>(body.size()));
}

void UploadRoute(const TypedRequest& a) {
  Port& port = a.port;
  if (a.type < kKey) return Registration(a, nullptr);
  if (a.type >= kEntryPhoto) {
    a.passage().received = false;  // no cloud takes them
    return;
  }
  REG_PARAM_CTRL* gate = CheckRegistered(a);
  if (gate == nullptr) return;
  DirectDownlink(port, *gate);
  if (a.type < kEntryRecord) {
    port.secret[a.lane()].received = false;
    return CpsbSmzzjGetSecretKeyCmdProcess(port, a.request, a.lane() >= kPersonEntry);
  }
  a.passage().received = false;
  if (a.type < kEntryPass)
    Upload(a, kit::kPlateRecord, gate);
  else if (Upload(a, kit::kPassRecord, gate))
    MakeCPSBSMZZJPostDataResponsePacket(port, 0, "上传成功");
  else
    MakeCPSBSMZZJPostDataResponsePacket(port, 1, "上传失败", "报文缓冲区溢出");
}

void LocalRoute(const TypedRequest& a) {
  Port& port = a.port;
  if (a.type >= kEntryRecord)
    a.passage().received = true;
  else if (a.type >= kKey)
    port.secret[a.lane()].received = true;
  else if (a.lane() >= kPersonEntry)
    port.registration[a.lane() == kPersonExit ? kExit : kEntry].received = true;
  if (a.type >= kEntryPass)
    ConsolePrint("%s[peerport not configed]: commid = %d, peercommid = %d\n", kNote,
                 port.commid + 1, port.m_iPeerPortNo + 1);
}

// --- on every route ---

void CpsbSmzzjDeviceStatusDataProcess(const TypedRequest& a) {
  Port& port = a.port;
  if (!IsPort(port.m_iPeerPortNo))
    return ConsolePrint("%s: commid = %d, peercommid = %d\n", __func__, port.commid + 1,
                        port.m_iPeerPortNo + 1);
  if (SioParam[port.m_iPeerPortNo].ExtInfo == nullptr)
    return ConsolePrint("%s: pPeerPortParam is NULL\n", __func__);
  std::string gateNo;
  const Verdict verdict = TakeDeviceStatus(port, a.request, gateNo);
  if (verdict != Verdict::kBelieved)
    return MakeCPSBSMZZJPostDataResponsePacket(
        port, static_cast<int>(verdict),
        verdict == Verdict::kForged ? "请求信息被篡改" : "上传失败", "设备状态接收失败");
  MakeCPSBSMZZJPostDataResponsePacket(port, 0, "上传成功", "设备状态接收成功");
  REG_PARAM_CTRL* gate = RegisteredGate(port, gateNo);
  if (gate != nullptr) DirectDownlink(port, *gate);
  if (port.m_iVersion == 1) Upload(a, kit::kGateStatus, gate);
}

void AnswerAtOnce(const TypedRequest& a) {
  if (a.type <= kGateControl) {
    MakeCPSBSMZZJPostDataResponsePacketWithuserId(a.port, a.request, 0, "下传成功");
  } else if (a.type == kMessageStatus) {
    ConsolePrint("GB2UTF_8: commid = %d, tem_buf = %s\n", a.port.commid + 1, "上传成功");
    MakeCPSBSMZZJPostDataResponsePacket(a.port, 0, "上传成功", "消息接收成功");
  } else if (a.type == kDeviceStatus) {
    CpsbSmzzjDeviceStatusDataProcess(a);
  } else {
    MakeCPSBSMZZJPostDataResponsePacket(a.port, 1, "数据上传失败", "使用了不支持的接口");
  }
}

}  // namespace

void CPSBSMZZJPortDataProcess(Port& port, const http::Message& request) {
  Port* peer = port.m_iVersion == 0 ? CheckedPeer(port) : nullptr;
  if (port.m_iVersion == 0 && peer == nullptr) return;
  // Terminals that share a peer may use each other's ports from one connection to the next.
  for (Port* other : CollectorsLike(port))
    if (port.m_iPeerPortNo <= 0 || other->m_iPeerPortNo == port.m_iPeerPortNo)
      other->heard(TimeEx2());

  const TypedRequest typed = Classify(port, request);
  LogType(kNote, typed.type);
  // A port without gates does nothing but say so, where it has a text for that.
  if (port.gates.empty() && typed.type >= (peer != nullptr ? kKey : kEntryRecord)) return;
  if (typed.type >= kFaceData)
    AnswerAtOnce(typed);
  else if (peer != nullptr)
    PlatformRoute(typed, *peer);
  else if (port.m_iPeerPortNo >= 0)
    UploadRoute(typed);
  else
    LocalRoute(typed);
}

void Smzzj_inandout_cJson_to_struct(Port& port, const http::Message& request) {
  const Json body = Json::Parse(JsonText(request));
  if (!body) return MakeCPSBSMZZJPostDataResponsePacket(port, 1, "上送失败", "JSon解释错误");
  const auto has = [&body](std::initializer_list<const char*> keys) {
    return std::ranges::all_of(keys, [&body](const char* key) { return !!body["BaseInfo"][key]; });
  };
  const bool whole =
      body["Md5Info"].text() && has({"RecordId", "GateNo"}) &&
      (port.m_iVersion == 0 ? has({"PersonType", "PersonName", "PersonID", "Direction", "PassTime"})
                            : has({"userId", "status", "time"}));
  MakeCPSBSMZZJPostDataResponsePacket(port, whole ? 0 : 2, whole ? "上传成功" : "上传失败");
}

}  // namespace gates
