// ASDUs on the line. Under version 3 a packet head tells where each one ends and who has sent it;
// the other versions send them bare, and their own layout must tell.
#include <algorithm>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/protection/brought103.h"
#include "drivers/protection/net103/net103.h"
#include "drivers/protection/net103/port.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace net103 {
namespace {

constexpr WORD kFlag = 0xEB90;
constexpr std::size_t kUncounted = 8;  // of a packet: both flags and the length itself
constexpr WORD kEveryMaster = 0xFFFF;
constexpr BYTE kLinkTest = 255;
constexpr BYTE kOneObject = 0x81;
constexpr std::size_t kIdentificationBytes = 19;
// Seconds. Noise that looks like the start of a long frame would swallow the good ones behind it.
constexpr double kLongestFrameTime = 10;

// What the held bytes begin with. Without a length, more of them must come to tell.
struct Piece {
  std::size_t length = 0;
  bool noise = false;
};

void PrintUnknownType() { DebugPrint("没有判断的数据类型,356"); }

// What it was interrogated for. That may look like the answer to a read.
bool TellsStates(const NET103PORTPARAM& port, const Asdu& asdu, bool asked) {
  const bool read = asdu.type() == iec103::kGenericData && asdu.cot() == iec103::kRead;
  return protection::TellsStates(asdu) ||
         (asked && port.askedForAll && read && (asdu.ngd() & port.dialect.setsMask) != 0);
}

void Heard(NET103PORTPARAM& port, DEVICEDEF& device, const Asdu& asdu) {
  port.donlinetime = TimeEx2();
  // A link test may be answered by the relay's station.
  const int asked = port.wAskedAddr == device.bStartProtectAddr ? port.askedGroup : -1;
  if (TellsStates(port, asdu, asked >= 0)) {
    device.brought = true;
    device.states.hears(true, port.donlinetime);
  }
  if (asdu.size() != 0 && device.outage.ends(port.donlinetime, asdu, asked))
    device.extraPolls = kEveryPoll;
  port.roll.answered(port.donlinetime, device.index, device.watch);
  device.missed = 0;
  if (!port.resetsFirst()) device.bResetOk = true;
}

// Somebody has to hear how the command on the line ends, and its own answer is yet to come.
bool AnswerIsDue(const NET103PORTPARAM& port, const DEVICEDEF& device) {
  switch (port.asked.purpose) {
    case TAG::kControl:
      return port.orders.sent(port.asked.mark);
    case TAG::kSettings:
      return device.write.awaits(Asdu{port.askedAsdu});
    case TAG::kReading:
      return port.hostReading.asked && port.asked.mark == port.hostReading.number;
    default:
      return false;
  }
}

// After the relay's words have been used. Any of them answers an ordinary command.
void EndWait(NET103PORTPARAM& port, DEVICEDEF& device) {
  if (device.bStartProtectAddr != port.wAskedAddr || AnswerIsDue(port, device)) return;
  kit::Answered(port.commid);
  EndInterrogation(port, device);
}

void ProcessASDU5(DEVICEDEF& device, const Asdu& asdu) {
  if (asdu.size() < kIdentificationBytes || asdu.vsq() != kOneObject) return;
  device.bResetOk = true;
  device.extraPolls = kEveryPoll;  // it has started
}

// --- behind a packet head

std::size_t NextPacket(kit::Bytes held) {
  return static_cast<std::size_t>(std::find(held.begin() + 1, held.end(), 0x90) - held.begin());
}

Piece MeasurePacket(kit::Bytes held) {
  ByteReader in(held);
  const bool starts = held[0] == 0x90 && (held.size() < 2 || in.u16le() == kFlag);
  if (starts && held.size() < kUncounted) return {};
  const std::size_t length = kUncounted + in.u32le();
  if (starts && in.u16le() == kFlag && length >= kHeadBytes && length <= kLongestFrame)
    return {held.size() < length ? 0 : length};
  return {NextPacket(held), true};
}

void UseAsdu(NET103PORTPARAM& port, DEVICEDEF& device, const Asdu& asdu) {
  if (asdu.size() == 0) return;
  if (asdu.type() == iec103::kIdentification)
    ProcessASDU5(device, asdu);
  else if (asdu.type() == iec103::kGenericData)
    ProcessGeneralData(port, device, asdu);
  else if (asdu.type() == iec103::kRecordList)
    Net103Asdu23process(port, device, asdu);
  else if (asdu.type() >= iec103::kRecordReady && asdu.type() <= iec103::kTransferEnd)
    Net103TransferProcess(port, device, asdu);
  else
    PrintUnknownType();
}

void Net103ProcessData(NET103PORTPARAM& port, kit::Bytes packet) {
  ByteReader head(packet);
  head.skip(kUncounted + 2);
  const WORD source = head.u16le(), factory = head.u16le(), destination = head.u16le();
  const bool ours = factory == port.wSourceFactoryId && destination == port.wSourceAddr;
  if (port.si && !ours && destination != kEveryMaster) return;
  DEVICEDEF* device = port.device(source);
  if (device == nullptr) return PrintStranger(port, static_cast<BYTE>(source));
  const Asdu asdu{packet.subspan(kHeadBytes)};
  Heard(port, *device, asdu);
  UseAsdu(port, *device, asdu);
  EndWait(port, *device);
}

// --- bare

// As far as the bytes go, they are the start of an ASDU from one of the port's relays.
bool MayStart(NET103PORTPARAM& port, kit::Bytes bytes) {
  const Asdu asdu{bytes};
  return (asdu.type() == iec103::kIdentification || asdu.type() == iec103::kInterrogationEnd ||
          asdu.type() == iec103::kGenericData) &&
         (asdu.size() < 2 || asdu.vsq() == kOneObject) &&
         (asdu.size() < 4 || port.device(asdu.address()) != nullptr);
}

std::size_t NextStart(NET103PORTPARAM& port, kit::Bytes held) {
  std::size_t at = 1;
  while (at < held.size() && !MayStart(port, held.subspan(at))) ++at;
  return at;
}

// 0 while a data set is missing.
std::size_t CalcWholeFrameLen(NET103PORTPARAM& port, const Asdu& held) {
  // A refused read may end behind the number of its group and entry.
  constexpr std::size_t kShortRefusal = 10;
  if (held.cot() == iec103::kReadRefused &&
      (held.size() == kShortRefusal ||
       (held.size() > kShortRefusal + 1 && MayStart(port, held.from(kShortRefusal)))))
    return kShortRefusal;
  iec103::SetWalk walk{held, port.dialect};
  for (iec103::DataSet set; walk.next(set);) {
  }
  return walk.cut() == iec103::SetWalk::kWhole ? walk.end() : 0;
}

Piece MeasureBare(NET103PORTPARAM& port, kit::Bytes held) {
  constexpr std::size_t kUpToAddress = 4, kInterrogationEndBytes = 7;
  const Asdu asdu{held};
  if (held.size() < kUpToAddress) return {};
  const auto noise = [&] { return Piece{NextStart(port, held), true}; };
  if (port.device(asdu.address()) == nullptr) {
    PrintStranger(port, asdu.address());
    return noise();
  }
  std::size_t length = 0;
  switch (asdu.type()) {
    case kLinkTest:  // its length is the relay's own matter
      return {NextStart(port, held)};
    case iec103::kInterrogationEnd:
      length = MayStart(port, held) ? kInterrogationEndBytes : NextStart(port, held);
      break;
    case iec103::kIdentification:
      if (asdu.vsq() != kOneObject) return noise();
      length = kIdentificationBytes;
      break;
    case iec103::kGenericData:
      if (asdu.vsq() != kOneObject) {
        DebugPrint("接收数据长度错误!");
        return noise();
      }
      length = CalcWholeFrameLen(port, asdu);
      if (length != 0 || held.size() < kLongestFrame) break;
      DebugPrint("结构体中的缓存区长度不足!");
      return noise();
    default:
      PrintUnknownType();
      return noise();
  }
  return {held.size() < length ? 0 : length};
}

void ProcessBare(NET103PORTPARAM& port, const Asdu& asdu) {
  DEVICEDEF* device = port.device(asdu.address());
  if (device == nullptr) return;
  const BYTE cause = asdu.cot();
  Heard(port, *device, asdu);
  if (asdu.type() == iec103::kIdentification) ProcessASDU5(*device, asdu);
  if (asdu.type() == iec103::kGenericData) ProcessGeneralData(port, *device, asdu);
  if (cause != iec103::kSpontaneous && cause != iec103::kCyclic && cause != iec103::kInterrogated)
    EndWait(port, *device);
}

void Use(NET103PORTPARAM& port, kit::Bytes bytes, bool noise) {
  WatchDataPutDispBuf(port.commid, kWatchReceived, bytes.data(), static_cast<int>(bytes.size()));
  if (!noise)
    port.headed() ? Net103ProcessData(port, bytes) : ProcessBare(port, Asdu{bytes});
  else if (port.headed())
    SioParam[port.commid].ErrMsgNum = SioParam[port.commid].ErrMsgNum + bytes.size();
  else
    ConsolePrint("调试信息: 端口%d 出现无法识别的数据包, 该帧数据被扔掉!\n", port.commid + 1);
}

}  // namespace

void PrintStranger(const NET103PORTPARAM& port, BYTE address) {
  ConsolePrint("端口%d 保护地址%d不在数据处理范围之内,装置数量=%d\n", port.commid + 1, address,
               port.bDeviceNum());
}

Octets PacketHead(NET103PORTPARAM& port, WORD destination) {
  if (!port.headed()) return {};
  Octets head(kHeadBytes);
  ByteWriter out(head);
  out.u16le(kFlag).u32le(0).u16le(kFlag);
  for (const WORD field : {port.wSourceFactoryId, port.wSourceAddr, port.wDestinationFactoryId,
                           destination, port.wDataNo++, port.wDeviceType, WORD{0x1000},
                           port.wFirstRouterAddr, port.wLastRouterAddr, WORD{0xFFFF}})
    out.u16le(field);
  return head;
}

bool Queue(NET103PORTPARAM& port, kit::Buffer buffer, const Octets& head, const Octets& asdu,
           TAG tag) {
  Octets entry(2 + head.size() + asdu.size());
  ByteWriter(entry).u8(tag.purpose).u8(tag.mark).bytes(head).bytes(asdu);
  if (!head.empty())
    ByteWriter(&entry[4], 4).u32le(static_cast<DWORD>(head.size() + asdu.size() - kUncounted));
  return PutPollCmdToBuf(port.commid, buffer, 0, entry.data(), static_cast<int>(entry.size()),
                         port.commid) != 0;
}

void QueueNextRead(NET103PORTPARAM& port, const DEVICEDEF& device, BYTE address, BYTE group,
                   BYTE entry, BYTE kod, TAG tag) {
  const Octets head = PacketHead(port, device.bStartProtectAddr);
  const BYTE inf = entry != 0 ? iec103::kReadEntry : iec103::kReadGroup;
  Queue(port, kit::kCommand, head,
        iec103::GenericRead(address, inf, static_cast<BYTE>(port.wDataNo++), group, entry, kod),
        tag);
}

}  // namespace net103

void Net103RecvData(int commid, unsigned char* buf, int len) {
  using namespace net103;
  NET103PORTPARAM* port = MasterPortOf(commid);
  if (port == nullptr || (!port->headed() && SioParam[commid].NetType == NET_UDP)) return;
  const double now = TimeEx2();
  if (port->m_au8RecvBuf.size() == 0) port->frameSince = now;
  Piece piece;
  port->m_au8RecvBuf.feed(
      buf, len,
      [&](kit::Bytes held) {
        held = held.first(std::min(held.size(), kLongestFrame));
        piece = port->headed() ? MeasurePacket(held) : MeasureBare(*port, held);
        if (piece.length == 0 && kit::Passed(now, port->frameSince, kLongestFrameTime))
          piece = {port->headed() ? NextPacket(held) : NextStart(*port, held), true};
        return static_cast<int>(piece.length);
      },
      [&](kit::Bytes bytes) {
        port->frameSince = now;
        Use(*port, bytes, piece.noise);
        return kit::Collector::kGood;
      });
  if (!port->headed() && port->m_au8RecvBuf.size() != 0)
    ConsolePrint("调试信息: 端口%d 出现不完整的数据包, 进行拼包!\n", commid + 1);
}
