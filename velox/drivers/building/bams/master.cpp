// The collecting side: which cluster is asked for what, and how its reply becomes points.
#include <algorithm>

#include "driverkit/points/image.h"
#include "drivers/building/bams/bams.h"
#include "drivers/building/bams/battery.h"
#include "drivers/building/receive.h"

namespace bams {
namespace {

constexpr BYTE kAnyAddress = 255;
constexpr int kCheck = kit::kModbusCheck;

// A reply repeats the register.
kit::Shown Shown(BYTE function, WORD address) { return {function & 0x7F, address}; }

// What the kit's cycle asks of a port.
struct Batteries {
  int commid;
  BAMSPORTPARAM& port;

  int devices() const { return port.size(); }
  kit::DeviceWatch& watch(int i) { return port.devices[i].watch; }
  void silent(int i) { building::SetOneDeviceAllDataInvalid(commid, port.devices[i]); }
  bool askedAll(int i) const { return port.batteries[i].requestsToPass == 0; }
  static bool reread(kit::ReadBack&) { return false; }

  bool poll(int i) {
    building::Device& device = port.devices[i];
    BAMSDEVDEF& battery = port.batteries[i];
    const BAMSTEMPLATE& map = *battery.map;
    const char letter =
        port.sequence.next(device.letter, [&](char c) { return SectionAsked(c, map) >= 0; });
    if (letter == 0) return false;
    const int section = SectionAsked(letter, map);
    int& cluster = battery.m_u8DevAddrIdx;
    if (section == kCellVoltages) cluster = (cluster + 1) % battery.m_u8DevAddrNum;
    int cursor = battery.bCurAddrIdx[cluster][section];
    const int index = kit::NextRequest(map.sections[section].list, cursor);
    battery.bCurAddrIdx[cluster][section] = static_cast<BYTE>(cursor);
    if (battery.requestsToPass > 0) --battery.requestsToPass;

    const kit::Request& request = *map.sections[section].list.at(index);
    const auto address = static_cast<WORD>(request.address | kBlocks[section]);
    if (port.exchange.rests(i, Shown(request.function, address), TimeEx2())) return false;
    kit::ModbusEntry entry(static_cast<BYTE>(section), static_cast<BYTE>(index),
                           static_cast<WORD>(device.m_u8DevAddr + cluster));
    entry.u8(request.function).u16be(address).u16be(request.count);
    port.polled = i;
    return entry.queue(commid, kit::kPoll);
  }
};

void NoteRequest(building::Port& common) {
  auto& port = static_cast<BAMSPORTPARAM&>(common);
  port.cluster = port.pending.part = port.batteries[port.pending.device].m_u8DevAddrIdx;
  port.pending.shows = BAMSShownBy(port.pending.frame);
}

// --- values -----------------------------------------------------------------------------

void WriteValue(int commid, const BAMSPORTPARAM& port, const BAMSREGCFG& value, Bytes bytes) {
  const building::Device& device = port.asked();
  const BAMSTEMPLATE& map = *port.batteries[port.pending.device].map;
  const kit::Order order = device.m_iHILOProcess;
  // Only clusters up to address 255 are ever heard.
  if (value.m_chDataType == 'a') {
    const int point = device.ai.at(port.cluster * map.iDevCuAiNum + value.point);
    kit::WriteAnalog(commid, point, bytes, order, value.m_chRegCfgType);
    return;
  }
  BYTE bits[256];
  if (order == kit::Order::kHighFirst || order == kit::Order::kLowWordFirst)
    std::ranges::copy(bytes, bits);
  else
    std::ranges::reverse_copy(bytes, bits);
  const int place = port.cluster * map.iDevCuDiNum + value.point;
  building::WriteStates(commid, device.di.part(place, value.points()), {bits, bytes.size()});
}

// --- replies ----------------------------------------------------------------------------

bool IsAsked(const BAMSPORTPARAM& port, BYTE address) {
  const int asked = port.asked().m_u8DevAddr + port.cluster;
  return address == asked || (address == kAnyAddress && asked <= 0xFF);
}

// From the address to the check sum.
int ReplyLength(const BAMSPORTPARAM& port, Bytes held) {
  constexpr int kException = 5, kHead = kReplyHead;
  if (!IsAsked(port, held[0])) return Collector::kNoStart;
  if (held.size() < 2) return Collector::kMore;
  const BYTE function = held[1];
  if (!building::IsReplyFunction(function)) return Collector::kNoStart;
  if ((function & 0x80) != 0) return kException;
  if (function == 7) return kHead + kCheck;
  if (function > 4 && function != 12 && function != 17 && function != 20 && function != 21)
    return kHead + 3 + kCheck;
  return held.size() < kReplyHead ? Collector::kMore : kHead + (held[4] << 8 | held[5]) + kCheck;
}

int TcpLength(const BAMSPORTPARAM& port, Bytes held) {
  constexpr int kHead = kit::kModbusTcpHead;
  if (held.size() < kHead) return Collector::kMore;
  const int framed = held[4] << 8 | held[5];
  if (framed < 3) return Collector::kDropAll;
  if (held.size() == kHead) return Collector::kMore;
  const int length = ReplyLength(port, held.subspan(kHead));
  if (length > static_cast<int>(kit::ModbusEntry::kLongest)) return Collector::kDropAll;
  if (length == Collector::kNoStart) return kHead + framed;  // another unit's is skipped whole
  return length == Collector::kMore ? length : kHead + length - kCheck;
}

Collector::Verdict UseTcp(int commid, BAMSPORTPARAM& port, Bytes whole) {
  const Bytes reply = whole.subspan(kit::kModbusTcpHead);
  const bool overdue = port.exchange.isOverdue(ByteReader(whole).u16be(), BAMSShownBy(reply));
  const bool noData = reply.size() == kReplyHead && reply[1] != 7;
  if (ReplyLength(port, reply) == Collector::kNoStart || noData) return Collector::kGood;
  kit::CountGoodFrame(commid, whole);
  if (!overdue) building::UseReply(commid, port, reply);
  return Collector::kGood;
}

Collector::Verdict UseSerial(int commid, BAMSPORTPARAM& port, Bytes frame) {
  kit::CountGoodFrame(commid, frame);
  const building::Check check = building::CheckReply(port.asked(), frame);
  if (check == building::Check::kWrong) building::ReportBadCheck(commid, port, frame);
  if (check != building::Check::kGood) return Collector::kBad;
  const Bytes reply = frame.first(frame.size() - kCheck);
  building::UseReply(commid, port, reply);
  return Collector::kGood;
}

}  // namespace

int SectionAsked(char letter, const BAMSTEMPLATE& map) {
  const int section = letter - 'a';
  return section >= 0 && section < kSections && !map.sections[section].list.empty() ? section : -1;
}

kit::Shown BAMSShownBy(Bytes frame) {
  ByteReader in(frame);
  in.skip(1);
  const BYTE function = in.u8();
  const WORD address = in.u16be();
  return in.ok() && (function & 0x80) == 0 ? Shown(function, address) : kit::Shown{function & 0x7F};
}

void BAMSProcessData(int commid, building::Port& common, Bytes reply) {
  auto& port = static_cast<BAMSPORTPARAM&>(common);
  if (kit::IsFromGateway(reply)) return building::Unheard(commid, port);
  building::Heard(commid, port, port.pending.device);
  if (port.pending.group >= kSections || reply.size() < kReplyHead) return;
  const BAMSCODE& code = port.batteries[port.pending.device].map->sections[port.pending.group];
  const kit::Request* request = code.list.at(port.pending.index);
  Bytes data = reply.subspan(kReplyHead);
  if (request == nullptr || reply[1] != request->function ||
      ByteReader(reply.subspan(4)).u16be() != 2 * request->count)
    return;
  for (std::size_t i = code.firstValue[port.pending.index]; i < code.map.size(); ++i) {
    const std::size_t size = code.map[i].m_u8RegCfgArray;
    if (size == 0 || size > data.size()) return;
    WriteValue(commid, port, code.map[i], data.first(size));
    data = data.subspan(size);
  }
}

}  // namespace bams

void BAMSTimer(int commid) {
  using namespace bams;
  BAMSPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  if (building::Forwards(commid)) {
    port->master.tend(commid, port->collector);
    kit::ModbusSlaveLine::Send(commid, port->bTcpHead, TimeEx2());
    return;
  }
  port->cycle.tick(commid, TimeEx2(), Batteries{commid, *port});
  building::SendCmdFromPollCmdBuf(commid, *port, NoteRequest);
}

void BAMSRecvData(int commid, BYTE* buf, int len) {
  using namespace bams;
  BAMSPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return ConsolePrint("BamsRecvData: IsExtInfoPtr(%d) = %d\n", commid + 1, 0);
  if (len <= 0 || !building::HoldsSendRight(commid)) return;
  const Bytes piece{buf, static_cast<std::size_t>(len)};
  if (building::Forwards(commid)) return ProvBamsRecvDataToBuf(commid, *port, piece);
  if (!building::HasAsked(commid, *port)) return;
  const bool tcp = port->bTcpHead;
  building::Collect(
      commid, *port, piece, "Bams ReceData",
      [&](Bytes held) { return tcp ? TcpLength(*port, held) : ReplyLength(*port, held); },
      [&](Bytes frame) { return (tcp ? UseTcp : UseSerial)(commid, *port, frame); });
}
