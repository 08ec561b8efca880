#include "link/host/hostdata.h"

#include <array>
#include <cstring>
#include <vector>

#include "base/bytes.h"
#include "link/host/hostdatalog.h"
#include "link/tool/toolviews.h"
#include "point/untold.h"
#include "records/state.h"

namespace {

std::array<HOSTMSG, BATCHES> gRtuChangeMsg;

// A batch that holds this much leaves before the next entry.
constexpr std::size_t kFullOfSmall = 16381;  // entries of 3 and 4 bytes
constexpr std::size_t kFull = 16377;
constexpr std::size_t kFullOfEvents = 16329;

void Send(HOSTMSG& msg) {
  if (msg.MsgLen != 0) SendDataToAllHostSendBuf(&msg, msg.MsgLen);
  msg.MsgLen = 0;
}

// Events have their own time, so those that a unit hasn't told when it loses the right to send are
// told when it has it again.
bool Keeps(HOST_BATCH batch) {
  return batch == BATCH_SOE || batch == BATCH_SOE_DATED || batch == BATCH_SOA;
}

void Gather(HOST_BATCH batch, WORD type, int hostport, const auto& entry, std::size_t full) {
  HOSTMSG& msg = gRtuChangeMsg[batch];
  const auto port = static_cast<WORD>(hostport);
  if (msg.PortNumber != port || msg.MsgType != type || msg.MsgLen >= full) Send(msg);
  msg.MsgType = type;
  msg.PortNumber = port;
  std::memcpy(msg.MsgData + msg.MsgLen, entry.data(), entry.size());
  msg.MsgLen = static_cast<WORD>(msg.MsgLen + entry.size());
}

// What happens in between is the twin's to tell, which it does twice a second.
constexpr double kSecondsToTell = 1;
struct EVENT {
  HOST_BATCH batch;
  WORD type;
  int hostport;
  std::vector<BYTE> entry;
};
Untold<EVENT> untold;

void GatherUntold() {
  for (; const EVENT* event = untold.next(IsSendDatatoPort(-1)); untold.drop())
    Gather(event->batch, event->type, event->hostport, event->entry, kFullOfEvents);
}

void GatherEvent(HOST_BATCH batch, WORD type, int hostport, const ByteWriter& entry) {
  untold.keep({batch, type, hostport, {entry.data(), entry.data() + entry.size()}}, kSecondsToTell);
  GatherUntold();
}

struct SOE_FORM {
  HOST_LOG log;
  const char* line;
  HOST_BATCH batch;
  WORD type;
  bool dated;
};
constexpr SOE_FORM kShortSoe{HOST_LOG_SOE,
                             "SOE[%03d D %03d] %04d-%02d-%02d %02d:%02d:%02d.%03d [%d %s]\n",
                             BATCH_SOE, MSG_SOE, false};
constexpr SOE_FORM kDatedSoe{HOST_LOG_SOE_EXT,
                             "SOEEXT[%03d D %03d] %04d-%02d-%02d %02d:%02d:%02d.%03d [%d %s]\n",
                             BATCH_SOE_DATED, MSG_SOE_DATED, true};

void LogSoe(const SOE_FORM& form, int hostport, const SOE_DEF& event) {
  const DAY_TIME t = event.SoeTime;
  char line[128];
  const int length = std::snprintf(line, sizeof line, form.line, hostport + 1, event.iPntNo + 1,
                                   t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec,
                                   event.bStatus, event.bStatus != 0 ? "合" : "分");
  AddToHostLog(form.log, hostport, {line, static_cast<std::size_t>(length)});
}

void PutTime(ByteWriter& entry, const DAY_TIME& t, bool dated) {
  entry.u16le(t.mSec).u8(t.Sec).u8(t.Min).u8(t.Hour).u8(t.Day);
  if (dated) entry.u8(t.Month).u8(static_cast<BYTE>(t.Year % 100));
}

void ReportSoe(const SOE_FORM& form, int commid, const SOE_DEF& event) {
  if (!IsPort(commid)) return;
  const int hostport = SioParam[commid].SendHostPort;
  LogSoe(form, hostport, event);
  BYTE bytes[11];
  ByteWriter entry(bytes, sizeof bytes);
  entry.u16le(static_cast<WORD>(event.iPntNo)).u8(event.bStatus);
  PutTime(entry, event.SoeTime, form.dated);
  GatherEvent(form.batch, form.type, hostport, entry);
  ForEachToolClient([&](ToolClient client, const UDP_SET_DEF& session) {
    if (session.bSoeDataFlag == 1) UdpSendSoe(commid, &event, client.idx, client.typeflag);
  });
}

}  // namespace

void WriteChangeData(int commid, int point, const void* record, BYTE kind) {
  if (!IsPort(commid) || record == nullptr) return;
  const FEND_DEF& fend = DsDedurizuvu.FendMsg;
  const int hostport = SioParam[commid].SendHostPort;
  BYTE bytes[6];
  ByteWriter entry(bytes, sizeof bytes);
  entry.u16le(static_cast<WORD>(point));
  if (kind == PNT_DI) {
    entry.u8(static_cast<const DI_DEF*>(record)->Status & 1);
    Gather(BATCH_DI, MSG_DI_CHANGE, hostport, entry, kFullOfSmall);
  } else if (kind == PNT_AI) {
    const auto& ai = *static_cast<const AI_DEF*>(record);
    if (fend.iSendAiMode == 1)
      Gather(BATCH_AI, MSG_AI_CHANGE_WORD, hostport, entry.u16le(static_cast<WORD>(ai.RawValue)),
             kFullOfSmall);
    else if (fend.iSendAiMode == 2)
      Gather(BATCH_AI, MSG_AI_CHANGE, hostport, entry.u32le(ai.RawValue), kFull);
    else
      SendToHosts(MSG_AI_VALUE, hostport, entry.f32le(ai.EuValue));
  } else if (kind == PNT_PI) {
    const auto& pi = *static_cast<const PI_DEF*>(record);
    if (fend.iSendPiMode != 2)
      Gather(BATCH_PI, MSG_PI_CHANGE, hostport, entry.u32le(pi.RawValue), kFull);
    else
      SendToHosts(MSG_PI_VALUE, hostport, entry.f32le(pi.EuValue));
  }
}

void SetSoeData(int commid, const SOE_DEF* event) { ReportSoe(kShortSoe, commid, *event); }
void SetSoeData_EX(int commid, const SOE_DEF* event) { ReportSoe(kDatedSoe, commid, *event); }

void SetSoaData_EX(int commid, const SOA_DEF* event) {
  BYTE bytes[16];
  ByteWriter entry(bytes, sizeof bytes);
  entry.u32le(static_cast<DWORD>(event->iPntNo)).f32le(event->fValue);
  PutTime(entry, event->SoaTime, true);
  SetSoaData(commid, bytes);
}

void SetSoaData(int commid, const BYTE* entry16) {
  if (!IsPort(commid)) return;
  BYTE bytes[16];
  ByteWriter entry(bytes, sizeof bytes);
  entry.bytes(entry16, sizeof bytes);
  GatherEvent(BATCH_SOA, MSG_SOA, SioParam[commid].SendHostPort, entry);

  // The tool reads point, value and millisecond big-endian.
  ByteReader in(entry16, sizeof bytes);
  ByteWriter out(bytes, sizeof bytes);
  out.u32be(in.u32le()).u32be(in.u32le()).u16be(in.u16le()).bytes(in.bytes(6));
  ForEachToolClient([&](ToolClient client, const UDP_SET_DEF& session) {
    if (session.bSoaDataFlag == 1)
      UdpSendSoa(commid, bytes, sizeof bytes, client.idx, client.typeflag);
  });
}

void SetYkYtAckData(int hostport, const BYTE* ack3) {
  BYTE bytes[3];
  ByteWriter entry(bytes, sizeof bytes);
  SendToHosts(MSG_CONTROL, hostport, entry.bytes(ack3, sizeof bytes));
}

void SendWuFangDataToHost(int hostport, const BYTE* data8) {
  BYTE bytes[8];
  ByteWriter entry(bytes, sizeof bytes);
  Gather(BATCH_INTERLOCK, MSG_INTERLOCK_REPLY, hostport, entry.bytes(data8, sizeof bytes), kFull);
}

HOSTMSG* GetRtuChangeMsgPtr() { return gRtuChangeMsg.data(); }

void SendRtuChangeDataToHost() {
  const bool sends = IsSendDatatoPort(-1);
  GatherUntold();
  for (int batch = 0; batch < BATCHES; ++batch) {
    HOSTMSG& msg = gRtuChangeMsg[batch];
    if (sends)
      Send(msg);
    else if (!Keeps(static_cast<HOST_BATCH>(batch)))
      msg.MsgLen = 0;  // out of date when this unit takes over
  }
}
