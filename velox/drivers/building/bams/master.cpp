// The collecting side: which cluster is asked for what, and how its reply becomes points.
#include <algorithm>

#include "driverkit/points/image.h"
#include "drivers/building/bams/bams.h"
#include "drivers/building/bams/battery.h"
#include "drivers/building/members.h"
#include "drivers/building/receive.h"
#include "port/portqueue.h"
#include "records/drivertable.h"
#include "records/state.h"

namespace bams {
namespace {

// Asks the clusters of the port's battery systems for their sections and writes what they reply
// into points. A timer tick runs the roll call, then lets the systems take turns until one queues
// a request. Received bytes are measured by ReplyLength or TcpLength, and UseSerial or UseTcp
// strips a whole frame to the bare reply. BAMSProcessData then finds the request again through
// port.pending and splits the data by the section's map. On a forwarding port, ticks and bytes go
// to the forwarding side instead.
constexpr BYTE kAnyAddress = 255;
constexpr int kCheck = kit::kModbusCheck;

// A reply repeats the register.
kit::Shown Shown(BYTE function, WORD address) { return {function & 0x7F, address}; }

// The clusters as the roll call wants them.
struct Clusters {
  BAMSPORTPARAM& port;

  int devices() const { return port.size(); }
  kit::DeviceWatch& watch(int i) { return port.devices[i].watch; }
  // A system is online while any of its clusters is.
  void silent(int i) {
    // A system's clusters stand side by side in port.devices: with firstCluster 4 and three
    // clusters, devices 4 to 6 are looked at.
    const int battery = port.clusters[i].battery;
    const auto first = port.devices.begin() + port.batteries[battery].firstCluster;
    if (std::none_of(first, first + port.batteries[battery].m_u8DevAddrNum,
                     [](const building::Device& cluster) { return cluster.watch.believed; }))
      port.status.show(battery, false);
  }
};

// One turn of a battery system.
class Turn {
 public:
  // The battery is held by reference because its letter and its current cluster must outlast the
  // turn; the next turn goes on from there.
  Turn(int commid, BAMSPORTPARAM& port, int battery, double now)
      : commid_(commid), port_(port), battery_(port.batteries[battery]), now_(now) {}

  // False: it has nothing to be asked.
  bool ask() {
    // One try for each letter of the sequence, so the turn ends even when no cluster may be asked.
    for (std::size_t left = port_.sequence.letters().size(); left > 0; --left) {
      int section = next(battery_.letter);
      if (section < 0) return false;
      // The cell voltages are the step that moves on to another cluster; the other sections are
      // asked of the one at hand.
      if (section == kCellVoltages ? !goOn() : !stays()) continue;
      // One that is tried again may refuse to tell of its cells, but not the rest.
      if (cluster().watch.gone) section = next(cluster().letter);
      if (queue(section)) return true;
    }
    return false;
  }

 private:
  int index() const { return battery_.firstCluster + battery_.m_u8DevAddrIdx; }
  building::Device& cluster() { return port_.devices[index()]; }
  bool mayAsk() { return port_.cycle.roll.mayAsk(now_, index(), cluster().watch); }

  int next(int& position) const {
    const auto has = [&](char letter) { return SectionAsked(letter, *battery_.map) >= 0; };
    const char letter = port_.sequence.next(position, has);
    return letter == 0 ? -1 : SectionAsked(letter, *battery_.map);
  }

  // To the next cluster that may be asked.
  bool goOn() {
    // Begins behind the current cluster and ends with it: of three clusters with 1 current, 2, 0
    // and 1 are tried. A lone cluster can thus follow itself, and a round without success leaves
    // the index where it was.
    for (int left = battery_.m_u8DevAddrNum; left > 0; --left) {
      battery_.m_u8DevAddrIdx = (battery_.m_u8DevAddrIdx + 1) % battery_.m_u8DevAddrNum;
      if (mayAsk()) return true;
    }
    return false;
  }

  // A silent one leaves the rest of its turn to the others.
  bool stays() {
    // A silent cluster is passed over only if the sequence reaches the cell voltages. Without them
    // nothing moves on to another cluster, and the system would never be asked again.
    const bool silent = cluster().watch.state == kit::DeviceWatch::kSilent;
    return !(silent && GoesOn(port_.sequence, *battery_.map)) && mayAsk();
  }

  bool queue(int section) {
    const kit::RequestList& list = battery_.map->sections[section].list;
    BAMSCLUSTER& own = port_.clusters[index()];
    int cursor = own.bCurAddrIdx[section];
    const int request = kit::NextRequest(list, cursor);
    const BYTE function = list.at(request)->function;
    // The list holds places within a section, and the section's block is set above them: block
    // 0x0800 and place 0x010 would make register 0x0810.
    const auto address = static_cast<WORD>(list.at(request)->address | kBlocks[section]);
    own.bCurAddrIdx[section] = static_cast<BYTE>(cursor);
    kit::ModbusEntry entry(static_cast<BYTE>(section), static_cast<BYTE>(request),
                           cluster().m_u8DevAddr);
    entry.u8(function).u16be(address).u16be(list.at(request)->count);
    // A refused entry must leave polled and the roll call as they were, since the cluster hasn't
    // been asked.
    if (!entry.queue(commid_, kit::kPoll)) return false;
    port_.polled = index();
    port_.cycle.roll.asked(now_, index(), cluster().watch);
    return true;
  }

  const int commid_;
  BAMSPORTPARAM& port_;
  BAMSDEVDEF& battery_;
  const double now_;
};

// Watches first and asks second: the roll call and the offline marks run on each tick, also when
// no request can be added.
void FindNextBAMSCommand(int commid, BAMSPORTPARAM& port) {
  const double now = TimeEx2();
  kit::RollCall& roll = port.cycle.roll;
  Clusters clusters{port};
  const bool asks = roll.call(commid, now, clusters);
  // Also a system that has been dead since the start.
  for (int i = 0; i < clusters.devices(); ++i)
    if (clusters.watch(i).silence > roll.offline && !port.status.isKnown(port.clusters[i].battery))
      clusters.silent(i);
  if (!asks || !CheckPollCmdBufEmpty(commid)) return;
  const auto ask = [&](int battery) { return Turn(commid, port, battery, now).ask(); };
  if (!port.cycle.turns.turn(static_cast<int>(port.batteries.size()), ask)) roll.nobodyWaits();
}

// --- values -----------------------------------------------------------------------------

void WriteValue(int commid, const BAMSPORTPARAM& port, const BAMSREGCFG& value, Bytes bytes) {
  const building::Device& device = port.asked();
  const kit::ByteOrder order = device.m_iHILOProcess;
  if (value.m_chDataType == 'a') {
    kit::WriteAnalog(commid, device.ai.at(value.point), bytes, order, value.m_chRegCfgType);
    return;
  }
  // The map keeps a value's width in one byte, 255 at most, so the value fits.
  BYTE bits[256];
  if (order == kit::ByteOrder::kHighFirst || order == kit::ByteOrder::kLowWordFirst)
    std::ranges::copy(bytes, bits);
  else
    std::ranges::reverse_copy(bytes, bits);
  building::WriteStates(commid, device.di.part(value.point, value.points()), {bits, bytes.size()});
}

// --- replies ----------------------------------------------------------------------------

bool IsAsked(const BAMSPORTPARAM& port, BYTE address) {
  // A device address has 16 bits, a reply's has 8. One above 255 therefore matches no reply, not
  // even one from kAnyAddress.
  const int asked = port.asked().m_u8DevAddr;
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
  // Bytes 4 and 5 tell the length of the data, high byte first: 01 04 means 260 bytes between head
  // and check sum.
  return held.size() < kReplyHead ? Collector::kMore : kHead + (held[4] << 8 | held[5]) + kCheck;
}

int TcpLength(const BAMSPORTPARAM& port, Bytes held) {
  constexpr int kHead = kit::kModbusTcpHead;
  if (held.size() < kHead) return Collector::kMore;
  const int framed = held[4] << 8 | held[5];
  if (framed < 3) return Collector::kDropAll;
  // ReplyLength reads the reply's first byte at once, so there must be one behind the TCP head.
  if (held.size() == kHead) return Collector::kMore;
  const int length = ReplyLength(port, held.subspan(kHead));
  if (length > static_cast<int>(kit::ModbusEntry::kLongest)) return Collector::kDropAll;
  if (length == Collector::kNoStart) return kHead + framed;  // another unit's is skipped whole
  // ReplyLength counts a check sum, which a TCP frame doesn't carry.
  return length == Collector::kMore ? length : kHead + length - kCheck;
}

Collector::Verdict UseTcp(int commid, BAMSPORTPARAM& port, Bytes whole) {
  const Bytes reply = whole.subspan(kit::kModbusTcpHead);
  const bool noData = reply.size() == kReplyHead && reply[1] != 7;
  // TcpLength lets another unit's frame through whole, so it has to be dropped here, uncounted. So
  // is a bare head, except for function 7, whose reply is no more than that.
  if (ReplyLength(port, reply) == Collector::kNoStart || noData) return Collector::kGood;
  kit::CountGoodFrame(commid, whole);
  building::UseReply(commid, port, reply, ByteReader(whole).u16be());
  return Collector::kGood;
}

Collector::Verdict UseSerial(int commid, BAMSPORTPARAM& port, Bytes frame) {
  kit::CountGoodFrame(commid, frame);
  const building::Check check = building::CheckReply(port.asked(), frame);
  if (check == building::Check::kWrong) building::CountBadCheck(commid, port, frame);
  if (check != building::Check::kGood) return Collector::kBad;
  const Bytes reply = frame.first(frame.size() - kCheck);
  building::UseReply(commid, port, reply);
  return Collector::kGood;
}

}  // namespace

// 'a' is section 0 and 'c' section 2; -1 stands for a letter outside the sections or a section
// without requests.
int SectionAsked(char letter, const BAMSTEMPLATE& map) {
  const int section = letter - 'a';
  return section >= 0 && section < kSections && !map.sections[section].list.empty() ? section : -1;
}

bool GoesOn(const kit::SendSequence& sequence, const BAMSTEMPLATE& map) {
  return std::ranges::any_of(
      sequence.letters(), [&](char letter) { return SectionAsked(letter, map) == kCellVoltages; });
}

kit::Shown BAMSShownBy(Bytes frame) {
  ByteReader in(frame);
  in.skip(1);
  const BYTE function = in.u8();
  const WORD address = in.u16be();
  // A refusal has no register behind its function, and a short frame may end before it; both are
  // shown by the function alone.
  return in.ok() && (function & 0x80) == 0 ? Shown(function, address) : kit::Shown{function & 0x7F};
}

void BAMSProcessData(int commid, building::Port& common, Bytes reply) {
  auto& port = static_cast<BAMSPORTPARAM&>(common);
  if (kit::IsFromGateway(reply)) return building::Unheard(commid, port);
  // A reply proves the cluster alive and its system online even if its data turns out to be of no
  // use below.
  building::Heard(commid, port, port.pending.device);
  const int battery = port.clusters[port.pending.device].battery;
  port.status.show(battery, true);
  if (port.pending.group >= kSections || reply.size() < kReplyHead) return;
  const BAMSCODE& code = port.batteries[battery].map->sections[port.pending.group];
  const kit::Request* request = code.list.at(port.pending.index);
  Bytes data = reply.subspan(kReplyHead);
  // The length must be two bytes for each register asked, 20 for 10 registers; otherwise values
  // would land on the wrong points.
  if (request == nullptr || reply[1] != request->function ||
      ByteReader(reply.subspan(4)).u16be() != 2 * request->count)
    return;
  // Starts at the request's first value and runs until the data is used up: widths 2 and 4 take
  // six bytes, and the third value finds nothing left.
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
    port->master.send(commid, port->bTcpHead, TimeEx2());
    return;
  }
  FindNextBAMSCommand(commid, *port);
  building::SendCmdFromPollCmdBuf(commid, *port);
}

void BAMSRecvData(int commid, BYTE* buf, int len) {
  using namespace bams;
  BAMSPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return ConsolePrint("BamsRecvData: IsExtInfoPtr(%d) = %d\n", commid + 1, 0);
  if (len <= 0 || !building::HoldsSendRight(commid, *port)) return;
  const Bytes piece{buf, static_cast<std::size_t>(len)};
  if (building::Forwards(commid)) return ProvBamsRecvDataToBuf(commid, *port, piece);
  if (!building::HasAsked(commid, *port)) return;
  const bool tcp = port->bTcpHead;
  building::Collect(
      commid, *port, piece, "Bams ReceData",
      [&](Bytes held) { return tcp ? TcpLength(*port, held) : ReplyLength(*port, held); },
      [&](Bytes frame) { return (tcp ? UseTcp : UseSerial)(commid, *port, frame); });
}

// A const at namespace level is private to its translation unit unless it is extern; constinit
// fills the table before any dynamic initializer could read it.
extern constinit const FUNCTION_CALL BAMSDriver = {
    .Account = "Bams Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrBAMSConfigInfo,
    .ReadProtocolConfig = BAMSReadProtocolConfig,
    .ReadConfig = BAMSReadConfig,
    .RecvData = BAMSRecvData,
    .Timer = BAMSTimer,
    .YkYtProcess = BuildingYkYtProcess,
    .ProtocolExit = BuildingExit,
    .AoCtrlProcess = BuildingAoCtrlProcess,
};
