// DEMO1 and DEMO2: Modbus RTU across a link on which the payload is enciphered. Each end is two
// neighbouring ports, the collecting one first:
//
//     master -- DEMO2 forwarding | DEMO2 collecting == link == DEMO1 forwarding | DEMO1 -- slaves
//
// Frames keep their shape on the link and get a new CRC there, so none is passed on before its own
// CRC was found good, or while no key is agreed: what came out would look like a good write.
// The master's end offers a key until one is agreed; the slaves' end asks for an offer when
// traffic finds it without one.
#include <algorithm>

#include "base/debugtext.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/finder.h"
#include "drivers/site/demo/bresklib/breskencrypt.h"
#include "drivers/site/siteport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

const char* const gpStrDEMO1ConfigInfo[7] = {" ; ***** Demo1规约参数定义 *****",
                                             " 指定透传端口号",
                                             " 工作方式",
                                             " 加密方式",
                                             " ",
                                             "*******Demo1规约结束*******",
                                             ""};
const char* const gpStrDEMO2ConfigInfo[6] = {" ; ***** Demo2规约参数定义 *****",
                                             " 指定透传端口号",
                                             " 工作方式",
                                             " 加密方式 ",
                                             "*******Demo2规约结束*******",
                                             ""};

namespace {

enum End { kSlavesEnd = 1, kMastersEnd = 2 };  // DEMO1, DEMO2

constexpr WORD kFromMaster = 0xFFFE, kFromSlaves = 0xFEFF;  // how negotiation frames begin
constexpr BYTE kRenegotiate[] = {0xFF, 0xFF, 0x02, 0xAA, 0xAA, 0x5F, 0x1F};
constexpr int kLongestRecord = 251;
constexpr std::size_t kMasterRing = 1024;
constexpr double kOfferEvery = 5, kQuiet = 0.1;  // seconds
constexpr kit::SenderRules kRules{.tag = 1, .shortest = 2, .countTimeouts = true};

struct Port {
  int commid = 0;
  End end = kSlavesEnd;
  bool due = false;  // an offer, or the request for one
  bool m_bShakeHandFlag = false;
  double m_dSendTime = 0;
  std::optional<double> heard;  // the last byte, until the line is quiet
  kit::FrameFinder finder{260};

  bool hearsRequests() const { return kit::Forwards(commid); }
  bool isLink() const { return hearsRequests() == (end == kSlavesEnd); }
  int neighbour() const { return hearsRequests() ? commid - 1 : commid + 1; }
};

// The other port of the same end, if the configuration has one.
Port* PartnerOf(const Port& port) {
  const int other = port.neighbour();
  if (!IsPort(other) || SioParam[other].ProtocolIdx != SioParam[port.commid].ProtocolIdx)
    return nullptr;
  Port* partner = kit::BlockOf<Port>(other);
  return partner != nullptr && partner->isLink() != port.isLink() ? partner : nullptr;
}

void Trace(const std::string& text) {
  DebugPrint(text.c_str());
  UdpSendDebug(text.c_str(), kDebugProtocol);
  UdpSendDebug(text.c_str(), kDebugAll);
}

bool IsNegotiation(const Port& port, kit::Bytes held) {
  return port.isLink() &&
         ByteReader(held).u16be() == (port.end == kSlavesEnd ? kFromMaster : kFromSlaves);
}

bool IsRenegotiation(const Port& port, kit::Bytes held) {
  return port.isLink() && port.end == kMastersEnd && ByteReader(held).u16be() == 0xFFFF;
}

int FrameLength(const Port& port, kit::Bytes held) {
  if (held.size() < 3) return kit::kMore;
  if (IsNegotiation(port, held) || IsRenegotiation(port, held)) return held[2] + 5;
  const BYTE function = held[1];
  // Requests have eight bytes: those of function 16 are longer and never pass.
  if (port.hearsRequests())
    return port.isLink() || (function >= 1 && function <= 6) || function == 16 ? 8 : kit::kNoStart;
  if ((function & 0x80) != 0) return 5;
  return function == 5 || function == 6 || function == 15 || function == 16 ? 8 : held[2] + 5;
}

// Gives the record back to the cipher.
void QueueRecord(const Port& port, void* record, int length, bool awaitsAnswer) {
  if (record == nullptr || length < 0 || length > kLongestRecord) length = 0;
  kit::Frame frame;
  frame.u16be(port.end == kMastersEnd ? kFromMaster : kFromSlaves);
  frame.u8(static_cast<BYTE>(length)).bytes(record, length);
  kit::Queue(port.commid, kit::kPoll, {awaitsAnswer}, frame.seal().all());
  bresk_cipher_free(record);
}

void MakeDemo2InitDataPacket(Port& port, double now) {
  Trace(Format("commid=%d MakeDemo2InitDataPacket  %d", port.commid + 1, __LINE__));
  void* record = nullptr;
  int length = 0;
  const int result = bresk_cipher_get_negotiate_data(port.commid, &record, &length);
  ClearAllCmdFromPollCmdBuf(port.commid);  // an earlier offer is void now
  QueueRecord(port, record, length, true);
  port.m_dSendTime = now;
  Trace(Format("MakeDemo2InitDataPacket bresk_cipher_get_negotiate_data  doutlen = %d ,res = %d",
               length, result));
}

void ProcessShakeHandData(Port& port, kit::Bytes frame) {
  Trace(Format("commid=%d process %s shake hand data  %d", port.commid + 1,
               port.end == kSlavesEnd ? "Demo1" : "demo2", __LINE__));
  Trace(Format("commid=%d Demo%dProcessShakeHandData  %d", port.commid + 1, port.end, __LINE__));
  void* record = nullptr;
  int length = 0;
  const int result =
      bresk_cipher_set_negotiate_data(port.commid, &frame[3], frame[2], &record, &length);
  // Nobody answers a confirmation, and a second one would undo the key.
  if (length > 0)
    QueueRecord(port, record, length, result != kCipherDone);
  else
    bresk_cipher_free(record);
  if (result == kCipherDone || result == kCipherAnswered || result == kCipherMismatch)
    port.m_bShakeHandFlag = result == kCipherDone;
  Trace(Format("Demo%dProcessShakeHandData doutlen = %d, res=%d, pPortParam->m_bShakeHandFlag=%d",
               port.end, length, result, port.m_bShakeHandFlag));
}

void TraceRelayed(const Port& port, bool agreed) {
  const bool slaves = port.end == kSlavesEnd;
  if (!port.isLink()) {
    const char* gap = slaves ? "" : " ";
    return Trace(Format(
        "Demo%dDataEncrypt:commid=%d  transport=%d %stranPortParm->m_bShakeHandFlag = %d %sLine:%d",
        port.end, port.commid, port.neighbour(), gap, agreed, gap, __LINE__));
  }
  Trace(Format("commid=%d process %s data  %d", port.commid + 1,
               slaves ? "Demo1 Decrypt" : "demo2 decrypt", __LINE__));
  Trace(
      Format("Demo%dDataDecrypt:commid=%d  transport=%d pPortParam->m_bShakeHandFlag%s= %d Line:%d",
             port.end, port.commid, port.neighbour(), slaves ? "" : " ", agreed, __LINE__));
}

void Relay(Port& port, kit::Bytes frame) {
  Port* partner = PartnerOf(port);
  if (partner == nullptr) return;
  Port& link = port.isLink() ? port : *partner;
  TraceRelayed(port, link.m_bShakeHandFlag);
  if (!link.m_bShakeHandFlag) {
    if (link.end == kSlavesEnd) link.due = true;
    return;
  }
  if (!kit::IsOpen(partner->commid)) return;  // it would leave when nobody expects it any more
  const auto cipher = port.isLink() ? bresk_cipher_decode : bresk_cipher_encode;
  const std::size_t clear = port.hearsRequests() ? 2 : 3;
  kit::Frame out;
  out.bytes(frame.first(clear));
  for (const BYTE byte : frame.first(frame.size() - 2).subspan(clear))
    out.u8(cipher(link.commid, byte));
  out.seal();
  SendDataToPort(partner->commid, out.data(), static_cast<int>(out.size()));
}

void Take(Port& port, kit::Bytes frame) {
  kit::CountGoodFrame(port.commid, frame);
  kit::Answered(port.commid);
  if (IsNegotiation(port, frame)) return ProcessShakeHandData(port, frame);
  if (!IsRenegotiation(port, frame)) return Relay(port, frame);
  port.m_bShakeHandFlag = false;
  port.due = true;
}

void Feed(Port& port, kit::Bytes bytes, bool quiet) {
  port.finder.lookInside(quiet);
  port.finder.feed(
      bytes.data(), static_cast<int>(bytes.size()),
      [&](kit::Bytes held) { return FrameLength(port, held); },
      [](kit::Bytes frame) {
        return kit::Judged(kit::IsSealed(frame) || std::ranges::equal(frame, kRenegotiate));
      },
      [&](kit::Bytes frame) { Take(port, frame); },
      [&](kit::Bytes frame) { kit::CountBadFrame(port.commid, static_cast<int>(frame.size())); });
}

// The three items of the port's line mean nothing: its partner is always its neighbour.
void Create(int commid, End end) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  port->commid = commid;
  port->end = end;
  port->due = end == kMastersEnd;
}

}  // namespace

void Demo1ReadProtocolConfig(int commid, char*, int) { Create(commid, kSlavesEnd); }
void Demo2ReadProtocolConfig(int commid, char*, int) { Create(commid, kMastersEnd); }
void DemoReadConfig(int commid) { ClearAllCmdFromPollCmdBuf(commid); }

void DemoRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->finder.forgetEnded(commid);
  if (port->hearsRequests() && !port->isLink() && port->finder.size() + len >= kMasterRing)
    return ConsolePrint("demo2 port%d recvbuf overflow!!!\n", commid);
  port->heard = TimeEx2();
  Feed(*port, {buf, buf + len}, false);
}

void DemoTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->finder.forgetEnded(commid);
  const double now = TimeEx2();
  if (port->heard && kit::Passed(now, *port->heard, kQuiet)) {
    port->heard.reset();
    Feed(*port, port->finder.takeHeld(), true);
  }
  if (!port->isLink() || !kit::IsOpen(commid)) return;
  const bool due = std::exchange(port->due, false);
  if (port->end == kSlavesEnd) {
    // While one is under way, requests without a key go on coming.
    if (due && CheckPollCmdBufEmpty(commid)) kit::Queue(commid, kit::kPoll, {true}, kRenegotiate);
  } else if (due || (!port->m_bShakeHandFlag && kit::Passed(now, port->m_dSendTime, kOfferEvery))) {
    MakeDemo2InitDataPacket(*port, now);
  }
  kit::SendNext(commid, now, kRules, [](kit::Command& command, ByteWriter& line) {
    command.awaitsAnswer = command.tag[0] != 0;
    command.once = true;  // a second copy undoes the key that the first one agrees
    line.bytes(command.frame);
  });
}

void DemoYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void DemoExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL Demo1Driver = {
    .Account = "Demo1 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrDEMO1ConfigInfo,
    .ReadProtocolConfig = Demo1ReadProtocolConfig,
    .ReadConfig = DemoReadConfig,
    .RecvData = DemoRecvData,
    .Timer = DemoTimer,
    .YkYtProcess = DemoYkYtProcess,
    .ProtocolExit = DemoExit,
    .Listens = true,
};

extern constinit const FUNCTION_CALL Demo2Driver = {
    .Account = "Demo2 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrDEMO2ConfigInfo,
    .ReadProtocolConfig = Demo2ReadProtocolConfig,
    .ReadConfig = DemoReadConfig,
    .RecvData = DemoRecvData,
    .Timer = DemoTimer,
    .YkYtProcess = DemoYkYtProcess,
    .ProtocolExit = DemoExit,
    .Listens = true,
};
