#include "link/tool/toolviews.h"

#include <array>
#include <cstring>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "point/pointimage.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"
#include "route/commands.h"

namespace {

constexpr std::size_t kBlockBytes = 512;
constexpr int kTcpSession =
    kUdpSessions + 1;                       // UDP sessions count from 1 where controls are routed
constexpr std::size_t kLongestRecord = 32;  // state, value, factor and two texts of 9

// --- views ------------------------------------------------------------------------------

template <std::size_t N>
void PutText(ByteWriter& out, const char (&text)[N]) {
  const std::string_view t = TextOf(text);
  out.u8(static_cast<BYTE>(t.size())).bytes(t.data(), t.size());
}

template <class Point>
void PutAnalog(ByteWriter& out, BYTE state, const Point& p) {
  out.u8(state).f32be(p.EuValue).f32be(p.fFactor);
  PutText(out, p.Multiplier);
  PutText(out, p.Unit);
}

struct View {
  BYTE kind;
  int plainBlock;     // points from one plain block to the next
  int extendedBlock;  // the same of the extended form, whose blocks overlap
  void (*plain)(ByteWriter&, const SIO_PARAM_VELOX_DEF&, int point);
  void (*extended)(ByteWriter&, const SIO_PARAM_VELOX_DEF&, int point);
};
using V = const SIO_PARAM_VELOX_DEF&;

constexpr View kViews[] = {
    {PNT_AI, 128, 26, [](ByteWriter& out, V v, int i) { out.f32be(AiTable(v)[i].EuValue); },
     [](ByteWriter& out, V v, int i) { PutAnalog(out, AiTable(v)[i].AiState, AiTable(v)[i]); }},
    {PNT_DI, 512, 256, [](ByteWriter& out, V v, int i) { out.u8(DiTable(v)[i].Status); },
     [](ByteWriter& out, V v, int i) { out.u8(DiTable(v)[i].DiState).u8(DiTable(v)[i].Status); }},
    {PNT_PI, 128, 26, [](ByteWriter& out, V v, int i) { out.f32be(PiTable(v)[i].EuValue); },
     [](ByteWriter& out, V v, int i) { PutAnalog(out, PiTable(v)[i].PiState, PiTable(v)[i]); }},
    {PNT_FIX, 128, 26,
     [](ByteWriter& out, V v, int i) { out.f32be(FixTable(v)[i].fixdatavalue.fValue); },
     [](ByteWriter& out, V v, int i) {
       const FIX_DEF& p = FixTable(v)[i];
       out.u8(p.fixdatatype);
       if (IsStatusSetting(p.fixdatatype)) {
         out.u8(p.fixdatavalue.bStatus);
         return;
       }
       out.f32be(p.fixdatavalue.fValue);
       PutText(out, p.Multiplier);
       PutText(out, p.Unit);
     }},
    {PNT_SAM, 128, 26, [](ByteWriter& out, V v, int i) { out.f32be(SamTable(v)[i].EuValue); },
     [](ByteWriter& out, V v, int i) { PutAnalog(out, SamTable(v)[i].SamState, SamTable(v)[i]); }},
};

// --- setting by hand --------------------------------------------------------------------

void SayValue(int id, const char* format, int port, int point, float value, std::size_t len) {
  BYTE raw[4];
  std::memcpy(raw, &value, sizeof raw);
  UdpSendDebugF(id, format, port + 1, point + 1, static_cast<double>(value), raw[0], raw[1], raw[2],
                raw[3], static_cast<int>(len));
}

template <class Point>
void SetAnalogs(const ToolRequest& request, BYTE kind, BYTE Point::*state, const char* text) {
  ByteReader in(request.data);
  while (in.left() >= 6) {
    const int point = in.u16be();
    Point record{};
    record.*state = 1;
    SetPntMsg(request.port, point, &record, kind, PNT_STATE);
    const float value = in.f32be();
    record.EuValue = value;
    SetPntMsg(request.port, point, &record, kind, PNT_EU_VALUE);  // as it is to be shown
    SayValue(kDebugSystem, text, request.port, point, value, request.data.size());
  }
}

// The port that takes the tool's commands, or -1 when this unit may give none. The tool names a
// pair by the port that has its points, but the other line may be the one in use.
int LineOf(const ToolRequest& request) {
  return IsVeloxPtr(request.port) && IsSendDatatoPort(-1) ? SioParam[request.port].CurrentPort : -1;
}

}  // namespace

void ShowRealData(const ToolRequest& request, BYTE kind) {
  if (!IsVeloxPtr(request.port)) return;
  const SIO_PARAM_VELOX_DEF& v = *SioParam[request.port].m_psVelox;
  const View* view = nullptr;
  for (const View& candidate : kViews)
    if (candidate.kind == kind) view = &candidate;
  if (view == nullptr || v.PortType != PORT_COLLECTING) return;
  const POINT_KIND& tables = *KindOf(kind);
  if (LoadAt<const void*>(&v, tables.tableAt) == nullptr) return;

  ByteReader in(request.data);
  const int block = in.u16be();
  if (!in.ok()) return;
  const bool extended = request.data.size() == 4 && request.data[3] == 0xCC;
  int count = LoadAt<WORD>(&v, tables.countAt);
  if (extended && kind == PNT_FIX) count *= v.FixGroupNum;
  std::array<BYTE, 2 + kBlockBytes + kLongestRecord> reply{};
  ByteWriter out(reply);
  out.u16be(static_cast<WORD>(block));
  for (int i = block * (extended ? view->extendedBlock : view->plainBlock);
       i < count && out.size() < 2 + kBlockBytes; ++i)
    (extended ? view->extended : view->plain)(out, v, i);
  Reply(request, std::span(reply).first(std::min(out.size(), 2 + kBlockBytes)));
}

void ManualSetAiData(const ToolRequest& request) {
  SetAnalogs(request, PNT_AI, &AI_DEF::AiState,
             "遥测人工置数:设置端口%d, %d点 遥测值 %f %02X %02X %02X %02X, len = %d\n");
}
void ManualSetPiData(const ToolRequest& request) {
  SetAnalogs(request, PNT_PI, &PI_DEF::PiState,
             "电度人工置数:设置端口%d, %d点 电度值 %f %02X %02X %02X %02X, len = %d\n");
}
void ManualSetSamData(const ToolRequest& request) {
  SetAnalogs(request, PNT_SAM, &SAM_DEF::SamState,
             "采样值人工置数:设置端口%d, %d点 采样值 %f %02X %02X %02X %02X, len = %d\n");
}

void ManualSetDiData(const ToolRequest& request) {
  ByteReader in(request.data);
  while (in.left() >= 3) {
    const int point = in.u16be();
    DI_DEF record{};
    record.DiState = 1;
    SetPntMsg(request.port, point, &record, PNT_DI, PNT_STATE);
    const int status = in.u8() & 3;
    record.Status = ShownStatus(request.port, point, static_cast<BYTE>(status));
    SetPntMsg(request.port, point, &record, PNT_DI, PNT_STATUS);
    UdpSendDebugF(kDebugSystem, "遥信人工置数:设置端口%d, %d点 遥信值 %d\n", request.port + 1,
                  point + 1, status);
  }
}

void ManualSetFixData(const ToolRequest& request) {
  if (!IsVeloxPtr(request.port)) return;
  const int perGroup = SioParam[request.port].m_psVelox->FixNum;
  ByteReader in(request.data);
  while (in.left() >= 4) {
    int point = in.u16be();
    FIX_DEF record{};
    record.fixdatatype = in.u8();
    const bool status = IsStatusSetting(record.fixdatatype);
    if (status)
      record.fixdatavalue.bStatus = in.u8();
    else
      record.fixdatavalue.fValue = in.f32be();
    if (!in.ok()) return;
    int group = 0;
    if (perGroup != 0) {
      group = point / perGroup;
      point %= perGroup;
    }
    if (group > 255) continue;
    record.fixgroupno = static_cast<BYTE>(group);
    const tagFixDatavalue value = record.fixdatavalue;
    SetPntMsg(request.port, point, &record, PNT_FIX, PNT_SECOND_VALUE);
    char text[200];
    const int len = static_cast<int>(request.data.size());
    BYTE raw[4];
    std::memcpy(raw, &value, sizeof raw);
    if (status)
      std::snprintf(text, sizeof text,
                    "定值人工置数:设置端口%d, %d点 %d组 定值 %d %02X , len = %d\n",
                    request.port + 1, point + 1, group, value.bStatus, raw[0], len);
    else
      std::snprintf(text, sizeof text,
                    "定值人工置数:设置端口%d, %d点 %d组 定值 %f %02X %02X %02X %02X, len = %d\n",
                    request.port + 1, point + 1, group, static_cast<double>(value.fValue), raw[0],
                    raw[1], raw[2], raw[3], len);
    ConsolePrint("%s", text);
    UdpSendDebug(text, kDebugSystem);
  }
}

void ManualSetSoeData(const ToolRequest& request) {
  ByteReader in(request.data);
  while (in.left() >= 12) {
    const int point = in.u16be();
    DI_DEF record{};
    record.DiState = 1;
    record.Status = in.u8() & 3;
    DAY_TIME t{};
    t.mSec = in.u16be();
    t.Sec = in.u8();
    t.Min = in.u8();
    t.Hour = in.u8();
    t.Day = in.u8();
    t.Month = in.u8();
    t.Year = in.u16be();
    const int status = record.Status;
    record.SoeTime[status != 0] = t;
    SetPntMsg(request.port, point, &record, PNT_DI, PNT_SOE_TIME);
    UdpSendDebugF(
        kDebugControl, "ManualSetSoe:设置端口%dSoe, %d点 %d %04d-%02d-%02d %02d:%02d:%02d.%03d\n",
        request.port + 1, point + 1, status, t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec);
  }
}

void ManualSetAoData(const ToolRequest& request) {
  ByteReader in(request.data);
  const int line = LineOf(request);
  const auto handler = DriverOf(line).AoCtrlProcess;
  if (in.left() >= 6 && handler != nullptr) {
    BYTE message[8];
    const DWORD point = in.u16be();
    ByteWriter(message, sizeof message).u32le(point).f32le(in.f32be());
    handler(line, message, sizeof message);
  }
  in = ByteReader(request.data);
  while (in.left() >= 6) {
    const int point = in.u16be();  // counts from 1 already
    SayValue(kDebugSystem,
             "遥设人工置数:设置端口%d, %d点 遥设值 %f %02X %02X %02X %02X, len = %d\n",
             request.port, point - 1, in.f32be(), request.data.size());
  }
}

void ManualSetDoData(const ToolRequest& request) {
  ByteReader in(request.data);
  const int line = LineOf(request);
  const auto handler = DriverOf(line).DoCtrlProcess;
  const DWORD point = in.u16be();
  const BYTE value = in.u8();
  if (!in.ok() || handler == nullptr) return;
  BYTE message[5];
  ByteWriter(message, sizeof message).u32le(point).u8(value);
  handler(line, message, sizeof message);
}

void ManualYkYtCmd(const ToolRequest& request) {
  enum {
    NONE,
    BAD_LENGTH = 1,
    BAD_STEP = 2,
    BAD_OPERATION = 4,
    NOT_CURRENT = 5,
    NO_DRIVER = 6,
    NO_BLOCK = 7
  };
  const int port = request.port;
  if (port >= MaxPortNum) return;
  const std::span<const BYTE> data = request.data;
  int refusal = NONE;
  if (SioParam[port].ProtocolIdx < 2)
    refusal = NO_DRIVER;
  else if (!IsVeloxPtr(port))
    refusal = NO_BLOCK;
  else if (SioParam[port].CurrentPort != port)
    refusal = NOT_CURRENT;
  else if (data.size() != 4)
    refusal = BAD_LENGTH;
  else if (data[2] < 1 || data[2] > 10)
    refusal = BAD_STEP;
  else if (data[3] != 1 && data[3] != 2)
    refusal = BAD_OPERATION;
  if (refusal != NONE) {
    // The request without its last byte, the reason in byte 2.
    std::array<BYTE, kToolDataBytes> reply{};
    const std::size_t size = std::max<std::size_t>(data.empty() ? 0 : data.size() - 1, 3);
    std::copy_n(data.begin(), std::min(data.size(), size), reply.begin());
    reply[2] = static_cast<BYTE>(refusal);
    Reply(request, std::span(reply).first(size));
    return;
  }
  if (DriverOf(port).YkYtProcess == nullptr) return;
  BYTE message[10];
  ByteWriter(message, sizeof message)
      .u32le(static_cast<DWORD>(port))
      .u32le(data[1])
      .u8(data[2])
      .u8(data[3]);
  ToolSession(request.client).bYkYtFlag = 1;  // a driver may answer at once
  SendYkYtCommand(port, message, sizeof message,
                  request.client.typeflag == 1 ? kTcpSession : request.client.idx + 1);
}

void ToolControlResult(int commid, int point, BYTE result, int session) {
  if (session == 0) return;
  const ToolClient client = session == kTcpSession ? ToolClient{0, 1} : ToolClient{session - 1, 0};
  const UDP_SET_DEF& waiting = ToolSession(client);
  // Another tool may have the session by now, which has given nothing.
  if (waiting.bYkYtFlag != 1 || (client.typeflag == 1 && DsDedurizuvu.SocketTcp <= 0)) return;
  ConsolePrint("发送返校值到vtconfig(%08X) %d\n", waiting.CommIp, result);
  UdpSetYkYtAckCmd(commid, point, result, client.idx, client.typeflag);
}

void UdpSetYkYtAckCmd(int port, int point, BYTE result, int idx, int typeflag) {
  BYTE data[3];
  ByteWriter(data, sizeof data).u16be(static_cast<WORD>(point)).u8(result);
  SendToolMessage(static_cast<BYTE>(port), 0x8306, data, {idx, typeflag});
}

void UdpSendSoe(int port, const SOE_DEF* event, int idx, int typeflag) {
  const DAY_TIME t = event->SoeTime;
  BYTE data[12];
  ByteWriter(data, sizeof data)
      .u16be(static_cast<WORD>(event->iPntNo))
      .u8(event->bStatus)
      .u16be(t.mSec)
      .u8(t.Sec)
      .u8(t.Min)
      .u8(t.Hour)
      .u8(t.Day)
      .u8(t.Month)
      .u16be(t.Year);
  SendToolMessage(static_cast<BYTE>(port), 0x8312, data, {idx, typeflag});
  UdpSendDebug("上传Soe！", kDebugSystem);
}

void UdpSendSoa(int port, const BYTE* entry, int len, int idx, int typeflag) {
  if (len <= 0) return;
  SendToolMessage(static_cast<BYTE>(port), 0x8315, {entry, static_cast<std::size_t>(len)},
                  {idx, typeflag});
  UdpSendDebug("上传Soa！", kDebugSystem);
}
