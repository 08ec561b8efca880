#include "drivers/building/receive.h"

#include <algorithm>

#include "base/debugtext.h"
#include "base/text/format.h"
#include "driverkit/line/checksum.h"
#include "driverkit/points/image.h"
#include "drivers/building/members.h"
#include "records/state.h"

namespace building {
namespace {

WORD Computed(Bytes frame) { return kit::ModbusCRC(frame.first(frame.size() - 2)); }
WORD Received(Bytes frame) { return ByteReader(frame.last(2)).u16le(); }

}  // namespace

bool HoldsSendRight(int commid, Port& port) {
  if (GetFendTxdFlag() > 0) return true;
  SioParam[commid].Status = 0;
  port.exchange.drop();  // what it has asked is answered now, and nobody hears it
  return false;
}

bool HasAsked(int commid, const Port& port) {
  return !port.devices.empty() && SioParam[commid].CurrentPort == commid;
}

void Unheard(int commid, Port& port) {
  port.cycle.roll.missed(port.pending.device);
  kit::Answered(commid, false);
}

int LengthUpTo(Bytes held, BYTE end, std::size_t from) {
  for (std::size_t i = from; i < held.size(); ++i)
    if (held[i] == end) return static_cast<int>(i + 1);
  return Collector::kMore;
}

void Heard(int commid, Port& port, int device) {
  port.cycle.answered(TimeEx2(), device, port.devices[device].watch);
  if (device == port.pending.device) kit::Answered(commid);
}

void WriteStates(int commid, Share points, Bytes data) {
  const DAY_TIME now = LocalNow();
  for (int bit = 0; bit < std::min(points.count(), static_cast<int>(8 * data.size())); ++bit)
    kit::WriteState(commid, points.at(bit), data[bit / 8] >> bit % 8 & 1, now);
}

Share StatesOf(const Device& device, int index) {
  const kit::RequestList& list = device.map->groups[kStates];
  if (list.at(index) == nullptr) index = 0;
  const kit::Request *own = list.at(index), *next = list.at(index + 1);
  const int first = own != nullptr ? own->firstPoint : 0;
  const int end =
      next != nullptr ? std::min(next->firstPoint, device.di.count()) : device.di.count();
  return device.di.part(first, end - first);
}

void ReadInputFrame(int commid, const Port& port, Bytes frame) {
  if (frame.size() < 5 || frame[1] != 0xBB) return;
  const int index = port.pending.group == kControl ? 0 : port.pending.index;
  const Share points = StatesOf(port.asked(), index);
  ConsolePrint("%s DiData iDevNo:%d wStartNo:%d\n ", port.member.name, port.pending.device,
               points.at(0));
  if (frame[3] == 1) WriteStates(commid, points, frame.subspan(4, 1));
}

void ShowOnly(int commid, Port&, Bytes piece) {
  WatchDataPutDispBuf(commid, kWatchReceived, piece.data(), static_cast<int>(piece.size()));
}

void PutCRC(ByteWriter& frame) { frame.u16le(kit::ModbusCRC({frame.data(), frame.size()})); }

bool IsReplyFunction(BYTE function) {
  static constexpr BYTE kFunctions[] = {1, 2, 3, 4, 5, 6, 7, 11, 12, 15, 16, 17, 20, 21, 22, 113};
  return std::ranges::find(kFunctions, function & 0x7F) != std::end(kFunctions);
}

Check CheckReply(const Device& device, Bytes frame) {
  const int wrong = Computed(frame) ^ Received(frame);
  if (wrong == 0) return Check::kGood;
  if (device.m_szTemplateName.find("mh600") == std::string::npos) return Check::kWrong;
  return (wrong & 0xFF) == 0 ? Check::kGood : Check::kDropped;
}

void CountBadCheck(int commid, const Port& port, Bytes frame) {
  kit::CountBadFrame(commid, static_cast<int>(frame.size()));
  const std::string text =
      Format("commid=%d iDevNo=%d fun=%d %s %04X Check %04X Error.line ", commid + 1,
             port.pending.device + 1, frame[1], port.member.name, Computed(frame), Received(frame));
  Say(kConsole | kTool, text + "688");
  ConsolePrint("%sRecvData: %s690\n", port.member.name, text.c_str());
}

}  // namespace building

void BuildingRecvData(int commid, BYTE* buf, int len) {
  building::Port* port = building::PortOf(commid);
  if (port != nullptr && port->member.receive != nullptr && len > 0)
    port->member.receive(commid, *port, {buf, static_cast<std::size_t>(len)});
}
