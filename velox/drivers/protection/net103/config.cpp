// The port's protocol line, and the life of its block.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>

#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "device/archive.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/protection/hosttext.h"
#include "drivers/protection/net103/net103.h"
#include "drivers/protection/net103/port.h"
#include "drivers/protection/net103/settings.h"
#include "records/state.h"

namespace net103 {
namespace {

// An entry is one byte, so a map can name 256 different ones. With a greater count map() takes no
// entries, and the next field is read directly behind the count.
constexpr int kMostEntries = 256;
constexpr BYTE kGroups = 15, kSiGroups = 17;
constexpr std::size_t kName = 127, kStation = 30, kModel = 62;

// Judges the characters, not their order: "1.2.3" and "-" pass. An empty text passes too, so an
// omitted item is not reported as misplaced.
bool IsNumber(std::string_view text) {
  text = kit::Trimmed(text);
  if (text.starts_with("0x") || text.starts_with("0X")) return true;
  return text.find_first_not_of("0123456789+-. ") == text.npos;
}

// The items up to the first empty one. What lies behind it leaves its field as it is, but has its
// place, so that the whole line can be judged.
class Reader {
 public:
  Reader(const char* text, int len) : items_(kit::Items::Protocol(text, len)) {}

  kit::Item next() {
    // item_ keeps what stands on the line even behind the end, while the caller gets an empty
    // item. With the items 5, nothing, 7 the calls return 5, empty, empty, and item_ is 7 at last.
    item_ = items_.next();
    ended_ = ended_ || item_.empty();
    return ended_ ? kit::Item{} : item_;
  }
  kit::Item numeric() {
    const kit::Item item = next();
    // Looks at item_ and not at item, so a text behind the end is found as well. The first one is
    // kept, as it lies nearest to the slip.
    if (misplaced_.empty() && !IsNumber(item_.text)) misplaced_ = item_.text;
    return item;
  }
  int number() { return numeric().number(); }
  WORD word() { return static_cast<WORD>(number()); }
  double decimal() { return next().decimal(); }
  std::string text(std::size_t most) { return std::string(next().cut(most)); }

  // Points count from 1 here, and 0 says that there are none. Without an item they begin at 1.
  kit::Share points() {
    const kit::Item item = numeric();
    return kit::Share::From(item ? item.number() : 1);
  }
  // The items are the first point, the number of entries, then the entries: 101, 3, 5, 6, 9 gives
  // points from 101 on for the entries 5, 6, 9. pointOf() relies on their order.
  ENTRYMAP map() {
    ENTRYMAP map{points(), {}};
    numeric();
    const bool read = !ended_;  // behind an empty item, the entries are only passed over
    // Taken from item_, because numeric() returns an empty item behind the end, and yet as many
    // places have to be passed over as the line announces.
    const int count = item_.number();
    for (int i = 0; i < count && count <= kMostEntries; ++i) {
      const auto entry = static_cast<BYTE>(number());
      if (read) map.entries.push_back(entry);
    }
    return map;
  }
  // GroupDef must have its size already. An absent item leaves the place as it was. The table
  // keeps the low byte, the caller gets the whole number: 300 is stored as 44 and returned as 300.
  int group(DEVICEDEF& device, int place, BYTE type) {
    const kit::Item item = numeric();
    if (item) device.GroupDef[place] = {static_cast<BYTE>(item.number()), type};
    return item.number();
  }

  // What has moved to another's place reads as something else, or as 0.
  void logSlips(int commid, std::size_t relays) const {
    if (misplaced_.empty()) return kit::LogUncounted(commid, items_, relays);
    VLOG("port %d: \"%s\" stands where a number belongs: count the items of its line before it\n",
         commid + 1, std::string(misplaced_).c_str());
  }

 private:
  kit::Items items_;
  kit::Item item_;  // the last one, as it stands
  bool ended_ = false;
  // A view, so the text of the line has to outlive the reader.
  std::string_view misplaced_;  // the first text in the place of a number
};

NET103PORTPARAM* NewPort(int commid, bool si) {
  auto* port = kit::NewBlock<NET103PORTPARAM>(commid, Net103Exit, commid, si);
  if (port != nullptr) {
    port->roll.offline = 120;
    port->roll.rest = 0;  // behind each try the others have the line for as long
  }
  return port;
}

void ReadHeadItems(Reader& in, NET103PORTPARAM& port) {
  for (WORD* field : {&port.wSourceFactoryId, &port.wDestinationFactoryId, &port.wSourceAddr,
                      &port.wDeviceType, &port.wFirstRouterAddr, &port.wLastRouterAddr})
    *field = in.word();
}

void ReadOptions(Reader& in, NET103PORTPARAM& port, int periods) {
  port.bSoeStatusEqualChangeDi = in.number() != 0;
  port.iProAddrOffset = in.number();
  for (int k = 0; k < periods; ++k) port.CmdTime[k].CmdTimerConst = in.decimal();
}

void ReadRecorder(Reader& in, RECORDERDEF& recorder) {
  recorder.StationName = protection::HostText(in.next().text, kStation);
  recorder.ComtradeYear = in.word();
  recorder.FileType = in.number() != 0 ? 1 : 0;
  recorder.uDisTransDataProc = static_cast<BYTE>(in.number());
  recorder.RecDevId = protection::HostText(in.next().text, kStation);
  recorder.Nrates = in.word();
  recorder.frequency = static_cast<float>(in.decimal());
}

// device.index has to be set before, as it picks the relay's place in iGroupNo. The position of an
// item is its meaning, so each one is read even where its value is dropped.
void ReadDevice(Reader& in, NET103PORTPARAM& port, DEVICEDEF& device) {
  device.GroupDef.resize(kGroups);
  device.bStartProtectAddr = in.word();
  for (ENTRYMAP* map : {&device.iFaultInf, &device.iAlarmInf, &device.iDiInf}) *map = in.map();
  NET103YKDEF& controls = device.sYkGroup;
  for (kit::Share* run : {&controls.switches, &controls.taps, &controls.straps}) {
    *run = in.points();
    run->limit(in.number());
  }
  // These two have a beginning but no length; EndShares() finds their ends from what the other
  // relays have.
  device.protectionBinaries = in.points();
  device.measurands = in.points();
  device.szName = in.text(kName);

  NET103PROTECTGROUPDEF& groups = device.sProtectGroup;
  for (int board = 0; board < kBoards; ++board) {
    groups.iFixNum[board] = std::max(in.number(), 0);
    groups.iFixGroupNo[board] = in.number();
  }
  // Each poll has a group and a first point. Outside POLL_AI and POLL_PI the point is not used,
  // but its item still has to be taken from the line.
  for (int poll = POLL_AI; poll <= POLL_LINK; ++poll) {
    port.CmdTime[poll].iGroupNo[device.index] = in.number();
    const kit::Share points = in.points();
    if (poll == POLL_AI) device.protectionAnalogs = points;
    if (poll == POLL_PI) device.counters = points;
  }
  // The line names place 6 ahead of places 0 to 5, hence this call before the loop. Place 13 has
  // no item here; FixGroups() fills it.
  groups.iPAiGroupNo = in.group(device, 6, GROUP_PROTECT_AI);
  for (const BYTE type : {0, 1, 2, 3, 4, 5, 7, 8}) in.group(device, type, type);
  int place = 9;
  for (const BYTE type : {GROUP_PI, GROUP_SWITCHES, GROUP_TAPS, GROUP_FOR_HOST})
    in.group(device, place++, type);
  groups.iPDiGroupNo = in.group(device, 14, GROUP_PROTECT_DI);
  ReadRecorder(in, device.recorder);
}

void ReadSiDevice(Reader& in, NET103PORTPARAM& port, DEVICEDEF& device) {
  // A polled kind is a group item followed by its map. The group goes to place 0 of iGroupNo,
  // since such a port has a single relay.
  const auto polled = [&](POLL poll, int place, BYTE type, ENTRYMAP& map) {
    port.CmdTime[poll].iGroupNo[0] = in.group(device, place, type);
    map = in.map();
  };
  device.GroupDef.resize(kSiGroups);
  device.bStartProtectAddr = in.word();
  polled(POLL_FAULTS, 12, GROUP_FAULTS, device.iFaultInf);
  polled(POLL_DI, 9, GROUP_DI, device.iDiInf);
  in.group(device, 13, GROUP_SWITCHES);
  device.iYkInf = in.map();
  polled(POLL_AI, 8, GROUP_AI, device.iAiInf);
  polled(POLL_PI, 11, GROUP_PI, device.iPiInf);
  device.szName = in.text(kName);

  NET103PROTECTGROUPDEF& groups = device.sProtectGroup;
  for (int board = 0; board < kBoards; ++board) {
    groups.iFixNum[board] = std::max(in.number(), 0);
    groups.iFixGroupNo[board] = in.group(device, board, GROUP_SETTINGS_2);
    // A board without settings loses the group just read: iFixGroupNo gets -1 and GroupDef 255.
    // The item is read all the same, so that those behind it keep their places.
    if (groups.iFixNum[board] != 0) continue;
    groups.iFixGroupNo[board] = -1;
    device.GroupDef[board] = {255, GROUP_SYSTEM};
  }
  device.recorder.namesGroup = static_cast<BYTE>(in.group(device, 14, GROUP_CHANNEL_NAMES));
  ReadRecorder(in, device.recorder);
  polled(POLL_STRAPS, 15, GROUP_SOFT_STRAPS, device.iPdiInf);
  polled(POLL_WIRELESS, 16, GROUP_WIRELESS, device.iWldiInf);
  device.m_szType = in.text(kModel);
}

// Without packet heads a group's number is its type, whatever the items say.
void FixGroups(const NET103PORTPARAM& port, DEVICEDEF& device) {
  // Place 13 is set on headed ports too, because ReadDevice() reads no item for it. Their other
  // places keep what the line said; without heads place 9, for example, becomes group 9 of type 9.
  for (BYTE k = 0; k < kGroups; ++k)
    if (!port.headed() || k == 13) device.GroupDef[k] = {k, k};
}

std::array<kit::Share, 3> MappedStates(const DEVICEDEF& device) {
  const auto points = [](const ENTRYMAP& map) {
    return map.points.part(0, static_cast<int>(map.entries.size()));
  };
  return {points(device.iFaultInf), points(device.iAlarmInf), points(device.iDiInf)};
}

// For the protection link, which names the relay of an event. Points may stand relay by relay or
// kind by kind.
void SetShares(const NET103PORTPARAM& port) {
  std::vector<kit::StateShare> shares;
  for (const DEVICEDEF& device : port.sDeviceCfg) {
    // A relay without protection binaries may have any item for them.
    const int binary = device.protectionBinaries.at(0);
    // True when the relay's first protection binary lies among the mapped points of another relay.
    // The mapping wins then, and this relay gets an empty run for its binaries.
    const bool others = std::ranges::any_of(port.sDeviceCfg, [&](const DEVICEDEF& other) {
      return &other != &device && std::ranges::any_of(MappedStates(other), [&](const auto& run) {
        return run.has(binary);
      });
    });
    const auto add = [&](const kit::Share& run, bool more) {
      shares.push_back({device.bStartProtectAddr, std::max(run.at(0), 0), run.count(), more});
    };
    add(others ? kit::Share{} : device.protectionBinaries, false);
    for (const kit::Share& run : MappedStates(device)) add(run, true);
  }
  kit::SetStateShares(port.commid, std::move(shares));
}

// The points of this port that show which relays are online.
kit::Share StatusShare(const NET103PORTPARAM& port) {
  // The status points may lie on this port or on its master. On another port the same numbers are
  // other points and must not cut anything here.
  const bool own =
      port.status.port == port.commid || port.status.port == SioParam[port.commid].MasterPort;
  return port.status.used() && own ? kit::Share::Of(port.status.first, port.bDeviceNum())
                                   : kit::Share{};
}

// No item tells how many measurands, counters and protection binaries a relay has.
void EndShares(NET103PORTPARAM& port) {
  // A single relay has all of the port's counters, also where its item says 0.
  if (port.bDeviceNum() == 1 && port.sDeviceCfg[0].counters.empty())
    port.sDeviceCfg[0].counters = kit::Share::From(1);
  // Each relay is held against each other one, so they need not stand in the order of their
  // points. With measurands from 1 on at one relay and from 21 on at another, those of the first
  // end at 20.
  for (DEVICEDEF& device : port.sDeviceCfg)
    for (const DEVICEDEF& other : port.sDeviceCfg) {
      if (&other == &device) continue;
      for (kit::Share* analogs : {&device.measurands, &device.protectionAnalogs})
        for (const kit::Share* next : {&other.measurands, &other.protectionAnalogs})
          analogs->endBefore(*next);
      device.counters.endBefore(other.counters);
      device.protectionBinaries.endBefore(other.protectionBinaries);
      // A map without entries still has a beginning, 1 when its item is absent, but no points
      // there. It must not cut the binaries.
      for (const ENTRYMAP* next : {&other.iFaultInf, &other.iAlarmInf, &other.iDiInf})
        if (!next->entries.empty()) device.protectionBinaries.endBefore(next->points);
    }
  for (DEVICEDEF& device : port.sDeviceCfg) device.protectionBinaries.endBefore(StatusShare(port));
}

// Opens the template to learn whether it is there and closes it unread. On false the caller prints
// a message and goes on.
bool SiNet103GetDevParamFromTemplateFile(const std::string& member) {
  const HDSFILE file = DSOpenFile(member.c_str());
  if (file == nullptr) return false;
  DSCloseFile(file);
  return true;
}

}  // namespace

// The entry's place in the map, moved on by `behind`, is its place among the points: with the
// entries 5, 6, 9, entry 9 has place 2. Of equal entries the first counts, and -1 says that the
// map does not name it.
int ENTRYMAP::pointOf(BYTE entry, int behind) const {
  const auto at = std::ranges::find(entries, entry);
  return at == entries.end() ? -1 : points.at(static_cast<int>(at - entries.begin()) + behind);
}

int NET103PROTECTGROUPDEF::boardOf(BYTE group) const {
  const auto* at = std::ranges::find(iFixGroupNo, group);
  return at == iFixGroupNo.end() ? -1 : static_cast<int>(at - iFixGroupNo.begin());
}

// Null for an unknown address. The pointer leads into sDeviceCfg and holds until that vector
// changes its size.
DEVICEDEF* NET103PORTPARAM::device(DWORD address) {
  const auto at = std::ranges::find(sDeviceCfg, address, &DEVICEDEF::bStartProtectAddr);
  return at == sDeviceCfg.end() ? nullptr : &*at;
}

NET103PORTPARAM* PortOf(int commid) {
  return IsExtInfoPtr(commid) ? static_cast<NET103PORTPARAM*>(SioParam[commid].ExtInfo) : nullptr;
}

// More than a lookup: when a connection has ended, this clears what belonged to it. Its controls
// are reported as failed, its settings are forgotten, and the relays begin again with every extra
// poll due. Null for a forwarding port.
NET103PORTPARAM* MasterPortOf(int commid) {
  NET103PORTPARAM* port = PortOf(commid);
  if (port == nullptr || SioParam[commid].m_psVelox->PortType == PORT_FORWARDING) return nullptr;
  if (port->connection.forgetEnded(commid, port->m_au8RecvBuf)) {
    ForgetSettings(*port);
    FailControls(*port);
    for (DEVICEDEF& device : port->sDeviceCfg) {
      kit::BroughtBy(commid, device.index).linkedAnew();
      device.extraPolls = kEveryPoll;
      device.missed = 0;
    }
  }
  return port;
}

// At the start, and when a command is given up. The turns go on then: starting anew at every dead
// relay or ignored group would keep the later relays and commands waiting for ever.
void InitNet103CommandBuffer(NET103PORTPARAM& port) {
  // CurCmdIdx is left as it is; at the start SiNet103ReadConfig() sets it after this call.
  port.Initdata = true;
  port.wDataNo = 0;
  if (!port.si) return;
  port.bInterrogating = false;
  port.records.readDisurbFlag = false;
}

}  // namespace net103

using namespace net103;

void Net103ReadProtocolConfig(int commid, char* configbuf, int len) {
  NET103PORTPARAM* port = NewPort(commid, false);
  if (port == nullptr) return;
  Reader in(configbuf, len);
  const int version = in.number();
  // A number outside 0 to 5 counts as 0, so 7 gets the measurand format of version 0.
  port->ProtocolVersion = static_cast<short>(version < 0 || version > 5 ? 0 : version);
  if (port->ProtocolVersion == 0) port->dialect.measurand = iec103::Measurand::kLow13Bits;
  if (port->ProtocolVersion == 5)
    port->dialect = {.setsMask = 0xFF, .measurand = iec103::Measurand::kSignMagnitude};
  ReadHeadItems(in, *port);
  port->sDeviceCfg.resize(std::min<int>(in.word(), kMostDevices));
  if (port->sDeviceCfg.empty()) return;
  ReadOptions(in, *port, POLL_LINK + 1);
  port->fSendUDPInitTime = in.decimal();
  // Both count from 1 on the line and from 0 here: 3 becomes 2, and 0 or less becomes -1.
  for (int* place : {&port->status.port, &port->status.first})
    *place = std::max(in.number(), 0) - 1;
  // Keeps the first point plus the number of relays far from overflowing an int.
  port->status.first = std::min(port->status.first, 1 << 20);
  for (int i = 0; i < port->bDeviceNum(); ++i) {
    port->sDeviceCfg[i].index = i;
    port->sDeviceCfg[i].write = {commid, i};
    ReadDevice(in, *port, port->sDeviceCfg[i]);
  }
  in.logSlips(commid, port->sDeviceCfg.size());
}

void SiNet103ReadProtocolConfig(int commid, char* configbuf, int len) {
  NET103PORTPARAM* port = NewPort(commid, true);
  if (port == nullptr) return;
  Reader in(configbuf, len);
  port->ProtocolVersion = 3;
  port->records.readwaveTimeDistance = in.decimal();
  ReadHeadItems(in, *port);
  // Without this item no relay is made and sDeviceCfg stays empty, so code that takes the first
  // relay has to check for that, as CarryOut() does.
  const kit::Item period = in.next();
  if (!period) return;
  // Below 10 the period becomes 60: 5 gives 60, while 10 stays 10.
  port->FixReadTimer = static_cast<float>(period.decimal() < 10 ? 60 : period.decimal());
  port->FixReadTimerCnt = TimeEx2();
  ReadOptions(in, *port, POLL_FAULTS + 1);
  for (NET103CMDDEF& command : port->CmdTime) command.CmdTimerCnt = port->FixReadTimerCnt;
  DEVICEDEF& device = port->sDeviceCfg.emplace_back();
  device.write = {commid, device.index};
  ReadSiDevice(in, *port, device);
}

void Net103ReadConfig(int commid) {
  NET103PORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  for (DEVICEDEF& device : port->sDeviceCfg) FixGroups(*port, device);
  // Has to come before SetShares(), which hands on the ends found here. The search for stray
  // controls comes last, as it asks for the shares that SetShares() has set.
  EndShares(*port);
  SetShares(*port);
  kit::LogStrayControls(commid, kit::StateSharesOf(commid), [port](int control) {
    for (const DEVICEDEF& device : port->sDeviceCfg)
      for (const auto run : {&NET103YKDEF::switches, &NET103YKDEF::taps, &NET103YKDEF::straps})
        if ((device.sYkGroup.*run).has(control)) return device.index;
    return -1;
  });
  InitNet103CommandBuffer(*port);
}

void SiNet103ReadConfig(int commid) {
  NET103PORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  for (const DEVICEDEF& device : port->sDeviceCfg) {
    const std::string member = "inf/" + device.m_szType + ".inf";
    if (!SiNet103GetDevParamFromTemplateFile(member))
      ConsolePrint("open<%s> is failed.\n", member.c_str());
  }
  InitNet103CommandBuffer(*port);
  port->CurCmdIdx = POLL_LINK;
  // A folder that exists already makes mkdir fail as well, with EEXIST; that is logged and the
  // start goes on.
  if (mkdir(FilePath(paths::kWaveFolder).c_str(), 0777) == 0)
    VLOG("SiNet103ReadConfig: mkdir /opt/wave succed.\n");
  else if (const int error = errno; error != 0)
    VLOG("SiNet103ReadConfig: mkdir /opt/wave failed, errno:%d(%s)\n", error, std::strerror(error));
}

void Net103Exit(int commid) {
  if (!IsPort(commid)) return;
  // Emptied while the block still exists, so that no shares stay behind for relays that are gone.
  kit::SetStateShares(commid, {});
  kit::DeleteBlock<NET103PORTPARAM>(commid);
}
