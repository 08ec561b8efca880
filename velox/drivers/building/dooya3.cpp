// DOOYA3: curtain motors. Frames are 55h, two addresses, a function code, and a Modbus check sum
// at the end:
//
//     request  55 A1 A2 F register count CRC
//     control  55 A1 A2 F register CRC
//     reply    55 A1 A2 F N, N bytes, CRC
#include <algorithm>

#include "driverkit/line/checksum.h"
#include "driverkit/points/image.h"
#include "drivers/building/members.h"
#include "drivers/building/receive.h"
#include "records/drivertable.h"

namespace building {
namespace {

constexpr BYTE kStart = 0x55;
constexpr std::size_t kHead = 5;
constexpr BYTE kFunctions[] = {1, 2, 3, 4, 5, 6, 7, 11, 12, 16, 17, 20, 21, 22};  // of replies

void PutHead(const Device& device, BYTE function, ByteWriter& frame) {
  frame.u8(kStart).u8(device.address()).u8(static_cast<BYTE>(device.m_iProvAddr)).u8(function);
}

void MakeDOOYA3Command5(const Device& device, const kit::Request& request, ByteWriter& frame) {
  if (!device.reachable()) return;
  PutHead(device, request.function, frame);
  frame.u8(static_cast<BYTE>(request.address)).u8(static_cast<BYTE>(request.count));
  PutCRC(frame);
}

void MakeDOOYA3YkYtCommand(const Order& order, ByteWriter& frame) {
  if (!order.device.reachable()) return;
  PutHead(order.device, order.function, frame);
  frame.u8(order.reg());
  PutCRC(frame);
}

int ReplyLength(const Port& port, Bytes held) {
  const Device& device = port.asked();
  const int head[] = {kStart, device.m_u8DevAddr, device.m_iProvAddr};
  for (std::size_t i = 0; i < std::min(held.size(), std::size(head)); ++i)
    if (held[i] != head[i]) return Collector::kNoStart;
  if (held.size() < kHead) return Collector::kMore;
  if (std::ranges::count(kFunctions, held[3] & 0x7F) == 0) return Collector::kNoStart;
  // A motor may answer a control by repeating it, and that has a register in place of the count.
  const Bytes sent = port.pending.frame;
  if (port.pending.group == kControl) {
    const std::size_t part = std::min(held.size(), sent.size());
    if (std::ranges::equal(held.first(part), sent.first(part)))
      return part < sent.size() ? Collector::kMore : static_cast<int>(sent.size());
  }
  return static_cast<int>(kHead) + held[4] + 2;
}

// Only values of one byte are read.
void StandardDataProcess(int commid, const Port& port, Bytes frame) {
  const BYTE group = port.pending.group;
  if (group != kAnalogs && group != kStates) return;
  const Device& device = port.asked();
  const kit::Request* request = device.map->groups[group].at(port.pending.index);
  if (request == nullptr || frame[3] != request->function || frame[4] != request->count) return;
  const int point = (group == kAnalogs ? device.ai : device.di).at(request->firstPoint);
  ConsolePrint("%s %s iDevNo:%d wStartNo:%d\n ", port.member.name,
               group == kAnalogs ? "AiData" : "DiData", port.pending.device, point);
  if (frame[4] != 1) return;
  if (group == kStates)
    WriteStates(commid, StatesOf(device, port.pending.index), frame.subspan(kHead, 1));
  else if (point >= 0)
    kit::WriteRaw(commid, PNT_AI, point, frame[kHead]);
}

Collector::Verdict Use(int commid, Port& port, Bytes frame) {
  kit::CountGoodFrame(commid, frame);
  const WORD computed = kit::ModbusCRC(frame.first(frame.size() - 2));
  const WORD received = ByteReader(frame.last(2)).u16le();
  if (computed != received) {
    kit::CountBadFrame(commid, static_cast<int>(frame.size()));
    ConsolePrint("commid=%d iDevNo=%d fun=%d %s %04X Check %04X Error.line 509\n", commid + 1,
                 port.pending.device + 1, frame[3], port.member.name, computed, received);
    return Collector::kBad;
  }
  HearReply(commid, port, frame);
  return Collector::kGood;
}

constexpr ControlKind kControls{.frame = MakeDOOYA3YkYtCommand,
                                .answered = true,
                                .readsBack = true,
                                .texts = {.prefix = "DOOYA3--commid={port},",
                                          .builder = "MakeDOOYA3YkYkcommand",
                                          .to = kConsole | kProtocol,
                                          .successTo = kConsole | kProtocol,
                                          .noDevice = "DOOYA3--commid={port}, iDevNo=-1\n",
                                          .quietWithPause = true}};
constexpr Model gDevType[] = {{"standard", 0, &kControls}};
constexpr Member kMember{.name = "DOOYA3",
                         .models = gDevType,
                         .request = MakeDOOYA3Command5,
                         .receive = DOOYA3RecvData,
                         .reply = DOOYA3Reply,
                         .shows = DOOYA3Shown,
                         .shownBy = DOOYA3ShownBy,
                         .repeatsControls = false};

}  // namespace

kit::Shown DOOYA3Shown(BYTE function, WORD, WORD count) { return {function & 0x7F, count}; }

// A control has a register in place of the count, and its echo has no data.
kit::Shown DOOYA3ShownBy(Bytes frame) {
  constexpr int kControl = 0x100;
  if (frame.size() < kHead || frame[0] != kStart) return {};
  if ((frame[3] & 0x80) != 0) return {frame[3] & 0x7F};
  return {frame[3], frame.size() == kHead + 2 ? kControl | frame[4] : frame[4]};
}

void DOOYA3Reply(int commid, Port& port, Bytes frame) {
  Heard(commid, port, port.pending.device);
  if (port.pending.group == kControl && (frame[3] & 0x7F) == port.pending.shows.kind)
    FrameAnswered(port, (frame[3] & 0x80) == 0);
  StandardDataProcess(commid, port, frame);
}

void DOOYA3RecvData(int commid, Port& port, Bytes piece) {
  if (!HoldsSendRight(commid, port)) return;
  ShowOnly(commid, port, piece);
  if (Forwards(commid) || !HasAsked(commid, port)) return;
  Collect(
      commid, port, piece, (port.member.name + std::string(" ReceData")).c_str(),
      [&](Bytes held) { return ReplyLength(port, held); },
      [&](Bytes frame) { return Use(commid, port, frame); });
}

}  // namespace building

void DOOYA3ReadProtocolConfig(int commid, char* configbuf, int len) {
  building::ReadProtocolConfig(commid, configbuf, len, building::kMember);
}

extern constinit const FUNCTION_CALL DOOYA3Driver =
    building::DriverOfMember("DOOYA A3 Protocol", gpStrDOOYA3ConfigInfo, DOOYA3ReadProtocolConfig);
