// From the line's bytes to the handlers. A frame is 68 68, a length, four control bytes and one
// or more ASDUs; it has no check sum, and only its type tells how long an ASDU is.
#include "base/log.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/protection/tn103/tn103.h"
#include "drivers/protection/tn103/tn103port.h"

namespace tn103 {
namespace {

constexpr BYTE kStart = 0x68;
constexpr int kControlBytes = 4;
// Noise that looks like the head of a long frame would swallow the good ones behind it.
constexpr double kLongestFrameTime = 5;

// What a handler says in place of the bytes that it used.
constexpr int kUnknown = 0;
constexpr int kTooShort = -1;

int SizeOf(const Asdu& asdu) { return static_cast<int>(asdu.size()); }

Device* Sender(Port& port, const Asdu& asdu, const char* where) {
  Device* device = port.device(asdu.address());
  if (device == nullptr)
    ConsolePrint("调试信息%s: 端口%d 保护地址%d 不在数据处理范围之内,起始地址=%d, 装置数量=%zu\n",
                 where, port.commid + 1, asdu.address(), port.bStartProtectAddr,
                 port.sDeviceCfg.size());
  return device;
}

bool IsStartMessage(const Asdu& asdu) { return (asdu[0] <= 3 || asdu[0] == 9) && asdu[1] == 0x80; }

bool IsLinkTest(const Asdu& asdu) {
  constexpr BYTE kStartBlock[] = {2, 48, 1, 0, 0x80};  // its description, and how it begins
  return asdu.cot() == iec103::kSpontaneous && asdu.inf() == iec103::kReadEntry &&
         asdu.firstGroup() == kSystem2 && asdu.size() >= 16 &&
         std::ranges::equal(asdu.from(11).first(5), kStartBlock);
}

int ProcessUdpData(Port& port, const Asdu& asdu) {
  constexpr int kLength = 48;
  if (SizeOf(asdu) < kLength) return kTooShort;
  if (asdu[0] != 0) return SizeOf(asdu);
  port.DeviceStartFlag = true;
  return kLength;
}

int Tn103ProcessASDU5(Port& port, const Asdu& asdu) {
  constexpr int kLength = 19;
  if (SizeOf(asdu) < kLength || asdu.vsq() != 0x81) return kTooShort;
  if (Device* device = Sender(port, asdu, "(ASDU5)")) BeginAnew(port, *device);
  return kLength;
}

int Tn103ProcessASDU8(Port& port, const Asdu& asdu) {
  constexpr int kLength = 7;
  if (SizeOf(asdu) < kLength) return kTooShort;
  if (Device* device = Sender(port, asdu, "(ASDU8)")) EndInterrogation(*device);
  return kLength;
}

// The flags of the NGD count as sets here: such an ASDU ends with its frame.
int Tn103CalcWholeFrameLen(const Asdu& asdu) {
  constexpr std::size_t kLongest = 6000;
  const bool data = asdu.type() == iec103::kGenericData;
  std::size_t length = data ? iec103::SetWalk::kFirstSet : 10;
  if (asdu.size() < length) return kTooShort;
  if (asdu.vsq() != 0x81) return kUnknown;
  if (data) {
    iec103::SetWalk walk{asdu, kDialect};
    for (DataSet set; walk.end() != asdu.size() && walk.next(set);) length = walk.end();
    if (walk.cut() != iec103::SetWalk::kWhole) return kTooShort;
  } else {
    for (int left = asdu[9]; left > 0; --left)
      length += 4 + static_cast<std::size_t>(asdu[length + 2] * asdu[length + 3]);
    if (length > asdu.size()) return kTooShort;
  }
  return length > kLongest ? kUnknown : static_cast<int>(length);
}

int Tn103ProcessGeneralData(Port& port, const Asdu& rest) {
  constexpr BYTE kUsed[] = {0, 240, 241, 242, 244, 249, 250};
  const int length = Tn103CalcWholeFrameLen(rest);
  if (length <= 0 || !port.tcp()) return length;
  const Asdu asdu{rest.bytes().first(length)};
  if (IsLinkTest(asdu) && port.device(asdu.address()) == nullptr) return length;
  const bool cancelled = asdu.inf() == iec103::kWriteAbort && asdu.firstGroup() == kControls;
  Device* device = Sender(port, asdu, "");
  if (device != nullptr && (cancelled || std::ranges::count(kUsed, asdu.inf()) != 0))
    Tn103ProcessAllItemFormOneByOne(port, *device, asdu);
  return length;
}

int Dispatch(Port& port, const Asdu& asdu) {
  constexpr int kClockLength = 13;
  if (IsStartMessage(asdu)) return ProcessUdpData(port, asdu);
  switch (asdu.type()) {
    case iec103::kIdentification:
      return Tn103ProcessASDU5(port, asdu);
    case iec103::kClock:
      return SizeOf(asdu) < kClockLength ? kUnknown : kClockLength;
    case iec103::kInterrogationEnd:
      return Tn103ProcessASDU8(port, asdu);
    case iec103::kGenericData:
    case iec103::kGenericDirectory:
      return Tn103ProcessGeneralData(port, asdu);
    case iec103::kRecordList:
      return Tn103LRDprocess(port, asdu);
    case iec103::kRecordReady:
      return Tn103RTDprocess(port, asdu);
    case iec103::kSamples:
      return Tn103TOVprocess(port, asdu);
    case iec103::kTransferEnd:
      return Tn103EOTprocess(port, asdu);
    case 0xFF:
      return SizeOf(asdu);
    default:
      return kTooShort;
  }
}

// The first time and every thousandth, of all ports together.
void Complain(const Port& port, const Asdu& asdu, bool tooShort) {
  static unsigned times[2];
  if (times[tooShort]++ % 1000 != 0) return;
  const std::string head =
      Format("%02x %02x %02x %02x %02x %02x", asdu[0], asdu[1], asdu[2], asdu[3], asdu[4], asdu[5]);
  if (tooShort)
    ConsolePrint("调试信息: 端口%d %s 出现不完整的数据包, 需要拼包!\n", port.commid + 1,
                 head.c_str());
  else
    ConsolePrint(
        "RtuProtocolDataProcess[count = 0]: 调试信息: 端口%d 出现不认识的报文，这个数据帧被扔掉, "
        "hostrecvmsg.MsgLen = %zu, %s\n",
        port.commid + 1, asdu.size(), head.c_str());
}

// Whatever the relay that was asked says is its answer, unless somebody has to hear how the command
// ends: then only the answer to that command is.
void NoteAnswer(Port& port, const Asdu& asdu) {
  if (IsStartMessage(asdu) || asdu.size() < 4) return;
  Device* device = port.device(asdu.address());
  bool answered = true;
  if (device != nullptr) {
    port.roll.answered(TimeEx2(), device->index, device->watch);
    device->missed = 0;
    const bool asked = asdu.address() == port.askedAddress;
    if (!IsLinkTest(asdu) &&
        device->outage.ends(TimeEx2(), asdu, asked ? Asdu{port.askedAsdu}.firstGroup() : -1) &&
        device->bResetOk)
      BeginAnew(port, *device);
    answered = SettingsAnswered(port, *device, asdu);
  }
  if (asdu.address() != port.askedAddress && port.askedAddress != iec103::kEveryRelay) return;
  if (port.asked.kind == Tag::kControl) answered = ControlAnswered(port, asdu);
  if (answered) kit::Answered(port.commid);
}

void Tn103ProcessData(Port& port, kit::Bytes bytes) {
  if (!bytes.empty()) port.status.show(0, true);
  while (!bytes.empty()) {
    const Asdu asdu{bytes};
    const int used = Dispatch(port, asdu);
    NoteAnswer(port, used > 0 ? Asdu{bytes.first(used)} : asdu);
    if (used <= 0) return Complain(port, asdu, used == kTooShort);
    bytes = asdu.from(used);
  }
}

int FrameLength(kit::Bytes held) {
  if (held[0] != kStart || (held.size() > 1 && held[1] != kStart)) return kit::Collector::kNoStart;
  if (held.size() < 4) return kit::Collector::kMore;
  const int length = Asdu{held}.word(2);
  return length < kControlBytes ? kit::Collector::kNoStart : 4 + length;
}

}  // namespace
}  // namespace tn103

void Tn103RecvData(int commid, unsigned char* buf, int len) {
  using namespace tn103;
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  if (now - port->frameSince > kLongestFrameTime) port->collector.reset();
  if (port->collector.size() == 0) port->frameSince = now;
  port->collector.feed(buf, len, FrameLength, [&](kit::Bytes frame) {
    port->frameSince = now;
    Tn103ProcessData(*port, frame.subspan(kFrameHead));
    kit::CountGoodFrame(commid, frame.subspan(kFrameHead));
    return kit::Collector::kGood;
  });
}
