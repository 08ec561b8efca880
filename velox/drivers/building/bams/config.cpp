// The port's protocol text and the templates with their typed register maps:
//
//     1,DTDY,3,0,100                    function code, register within the section, count, ...
//     100,DTDYREG,WORD,2,AI,100         type, bytes, AI or DI, how many such values, ...
#include <algorithm>
#include <cstring>

#include "base/log.h"
#include "base/text/text.h"
#include "driverkit/setup/inventory.h"
#include "drivers/building/bams/bams.h"
#include "drivers/building/bams/battery.h"
#include "port/netport.h"
#include "records/state.h"

namespace bams {
namespace {

using building::kMostPoints;
using kit::Block;
using kit::Items;

// Taken when the device's line gives no number of clusters, or 0.
constexpr int kUsualClusters = 60;
constexpr int kBitsOfRegister = 16;
constexpr int kMostAddresses = 256;  // the next cluster would have the first one's
constexpr std::size_t kLongestFrame = kit::ModbusEntry::kLongest + kit::kModbusTcpHead;

// No template section gives it a unit, so every control is refused.
constexpr building::ControlKind kControls{
    .frame = [](const building::Order&, ByteWriter&) {},
    .texts = {.prefix = "BAMS--commid={port},",
              .builder = "",
              .to = building::kConsole | building::kProtocol}};
constexpr building::Model gDevType[] = {{"standard", 0, &kControls}};
constexpr building::Member kMember{.name = "Bams",
                                   .models = gDevType,
                                   .reply = bams::BAMSProcessData,
                                   .shownBy = bams::BAMSShownBy};

// Makes an item fit for comparing: without spaces at its ends and in capitals. The helpers work on
// the C string in place, so the length is set anew at the end; " di " would otherwise keep its 4
// characters and not equal "DI".
std::string Cleaned(const kit::Item& item) {
  std::string text(item.text);
  StringCutSpace(text.data());
  StringToUpper(text.data());
  text.resize(std::strlen(text.data()));
  return text;
}

// The letters for the bit types come last in the alphabet because BAMSREGCFG::points tests for 'x'
// and above. An unknown name gives 's', the same as a value's default.
char TypeOf(std::string_view name) {
  static constexpr std::pair<std::string_view, char> kTypes[] = {
      {"FLOAT", 'f'}, {"INT", 'i'},      {"DWORD", 'd'}, {"DWORD-BIT", 'x'},
      {"WORD", 'w'},  {"WORD-BIT", 'y'}, {"BYTE", 'b'},  {"BYTE-BIT", 'z'}};
  for (const auto& [text, letter] : kTypes)
    if (text == name) return letter;
  return 's';
}

// The section is a template argument so that each entry of the table below can have a plain
// function of its own.
template <int section>
void ParseBAMSCmdCfg(BAMSTEMPLATE& t, Block&, Items line) {
  t.sections[section].list = kit::ReadRequests(line);
}

// Spreads a register line into one entry for each value: "WORD,2,AI,100" adds 100 entries of 2
// bytes. A later line for the same section replaces the map.
template <int section>
void InitBAMSDataRegConfig(BAMSTEMPLATE& t, Block& block, Items line) {
  BAMSCODE& code = t.sections[section];
  code.map.clear();
  if (code.list.empty() || code.list.at(0)->count == 0) return;  // it must follow its requests
  // Bounds the whole map, not one group: with 30 places left, a group of 100 adds 30.
  const int most = std::min(block.count, kMostPoints);
  while (!line.rest().empty()) {
    BAMSREGCFG value;
    value.m_chRegCfgType = TypeOf(Cleaned(line.next()));
    const std::string bytes = Cleaned(line.next());
    // An item left empty counts as one byte.
    value.m_u8RegCfgArray = static_cast<BYTE>(bytes.empty() ? 1 : ATOI(bytes.c_str()));
    // Anything other than "DI" makes the value an analog point.
    value.m_chDataType = Cleaned(line.next()) == "DI" ? 'd' : 'a';
    // A count that is missing, 0 or negative still gives one value.
    const int count = std::max(ATOI(Cleaned(line.next()).c_str()), 1);
    code.map.insert(code.map.end(), std::min(count, most - static_cast<int>(code.map.size())),
                    value);
  }
}

constexpr auto kOne = kit::Lines::kOne;
// Each section's requests and its register map stand side by side, in the order of kBlocks.
// ShortMap finds the map's name at 2 * section + 1, so section 3 is at 7, "ZHLREG"; an entry put
// in between would make it name the wrong one.
constexpr kit::Section<BAMSTEMPLATE> kTemplateSections[] = {
    {"DTDY", kOne, ParseBAMSCmdCfg<0>},
    {"DTDYREG", kOne, InitBAMSDataRegConfig<0>},
    {"DTWD", kOne, ParseBAMSCmdCfg<1>},
    {"DTWDREG", kOne, InitBAMSDataRegConfig<1>},
    {"CFDGL", kOne, ParseBAMSCmdCfg<2>},
    {"CFDGLREG", kOne, InitBAMSDataRegConfig<2>},
    {"ZHL", kOne, ParseBAMSCmdCfg<3>},
    {"ZHLREG", kOne, InitBAMSDataRegConfig<3>},
    {"DTSOC", kOne, ParseBAMSCmdCfg<4>},
    {"DTSOCREG", kOne, InitBAMSDataRegConfig<4>},
    {"BLNMOS", kOne, ParseBAMSCmdCfg<5>},
    {"BLNMOSREG", kOne, InitBAMSDataRegConfig<5>},
    {"XTZHL", kOne, ParseBAMSCmdCfg<6>},
    {"XTZHLREG", kOne, InitBAMSDataRegConfig<6>},
    {"CHKTIMECMD"},
};

// Gives each value its point and each request its first value.
void LayOut(BAMSTEMPLATE& t, BAMSCODE& code) {
  // Without a map, the requests alone tell how many registers the section has.
  code.wTotalData = code.list.points;
  if (code.map.empty()) return;
  int bytes = 0;
  for (BAMSREGCFG& value : code.map) {
    // The totals belong to the template and not to the section, so a section's points follow those
    // of the sections before it. Analogs and digitals count separately.
    int& total = value.m_chDataType == 'd' ? t.iDevCuDiNum : t.iDevCuAiNum;
    value.point = total;
    // A bit field of 2 bytes marked DI moves the total on by 16, any other value by 1. At
    // kMostPoints the total stands still.
    total = std::min(total + value.points(), kMostPoints);
    bytes += value.m_u8RegCfgArray;
  }
  code.wTotalData = bytes / 2;
  // Shares the map out among the requests by their bytes. With two requests of 50 registers and
  // values of 2 bytes, the first takes 100 bytes, which are values 0 to 49, and the second begins
  // at 50. `next` moves at each step, so the loop ends even at a value of 0 bytes.
  std::size_t next = 0;
  for (std::size_t i = 0; i < code.list.requests.size(); ++i) {
    code.firstValue[i] = next;
    for (int left = 2 * code.list.requests[i].count; left > 0 && next < code.map.size();)
      left -= code.map[next++].m_u8RegCfgArray;
  }
}

std::shared_ptr<const BAMSTEMPLATE> BAMSGetDevParamFromTemplateFile(int commid,
                                                                    const std::string& name) {
  // Filled here and handed out as const, because several batteries with the same template can
  // share it.
  auto read = std::make_shared<BAMSTEMPLATE>();
  if (const auto lines = kit::TemplateLines(commid, "inf/" + name + ".inf"))
    kit::ReadTemplate<BAMSTEMPLATE>(*lines, kTemplateSections, *read);
  else
    read->missing = true;
  // Done once the whole file is read, and in the order of the sections, so the points don't depend
  // on the order of the lines in the template. A missing template leaves all counts at 0.
  for (BAMSCODE& code : read->sections) LayOut(*read, code);
  return read;
}

// Gives the batteries their places one behind another. With 60 clusters of 100 analogs, the first
// battery gets analogs 0 to 5999 and the second begins at 6000, as far as kMostPoints allows.
void BAMSCalcStartPnt(BAMSPORTPARAM& port) {
  int analogs = 0, states = 0;
  WORD registers = 0;
  // The count is 64 bits wide since it is a product with up to 65535 clusters. It is cut to the
  // places left before it becomes an int.
  const auto next = [](int& total, std::int64_t count) {
    const auto share = building::Share::Of(
        total, static_cast<int>(std::min<std::int64_t>(count, kMostPoints - total)));
    total += share.count();
    return share;
  };
  for (int i = 0; i < port.size(); ++i) {
    BAMSDEVDEF& battery = port.batteries[i];
    const std::int64_t clusters = battery.m_u8DevAddrNum;
    port.devices[i].ai = next(analogs, clusters * battery.map->iDevCuAiNum);
    port.devices[i].di = next(states, clusters * battery.map->iDevCuDiNum);
    for (int section = 0; section < kSections; ++section) {
      // Registers are counted once for each battery, whatever its number of clusters. The count is
      // a WORD and goes on at 0 after 65535.
      battery.wStartNo[section] = registers;
      registers = static_cast<WORD>(registers + battery.map->sections[section].wTotalData);
    }
  }
}

// The first map that leaves out registers which its section asks for, and so moves all values
// behind them to their neighbours' names.
std::string ShortMap(const BAMSPORTPARAM& port) {
  for (int i = 0; i < port.size(); ++i)
    for (std::size_t section = 0; section < kSections; ++section) {
      const BAMSCODE& code = port.batteries[i].map->sections[section];
      // A section without a map has nothing to fall short. With requests for 100 registers and a
      // map of 98 values of 2 bytes, the section is reported as 98 of 100.
      if (code.map.empty() || code.wTotalData >= code.list.points) continue;
      return std::string(kTemplateSections[2 * section + 1].name) + " in inf/" +
             port.devices[i].m_szTemplateName + ".inf must describe " +
             std::to_string(code.list.points) + " registers, not " +
             std::to_string(code.wTotalData);
    }
  return {};
}

void LogMore(int commid, int counted, const char* kind, int described, const std::string& slip) {
  VLOG("port %d: its line has %d %s, the maps of its systems bring %d: %s\n", commid + 1, counted,
       kind, described, slip.empty() ? "count clusters and values anew" : slip.c_str());
}

// A map may end before its section does, unless the port's line counts what is missing. A line may
// have more digitals than the maps bring, such as those that show which devices are online, but
// hardly a register's.
void LogMissingPoints(int commid, const BAMSPORTPARAM& port) {
  if (SioParam[commid].MasterPort != commid) return;  // the other line of the pair tells
  int analogs = 0, digitals = 0;
  for (const building::Device& system : port.devices) {
    analogs += system.ai.count();
    digitals += system.di.count();
  }
  const SIO_PARAM_VELOX_DEF& line = *SioParam[commid].m_psVelox;
  // Empty when no map is short. Surplus analogs are then still logged, with a more general hint,
  // but surplus digitals are not.
  const std::string slip = ShortMap(port);
  const int states = std::min<int>(line.DiNum, kit::StatusPoints::NextOn(commid, digitals));
  if (line.AiNum > analogs) LogMore(commid, line.AiNum, "analogs", analogs, slip);
  // With 40 digitals from the maps, the line is reported from 56 on, and then only if a map is
  // short.
  if (states >= digitals + kBitsOfRegister && !slip.empty())
    LogMore(commid, states, "digitals", digitals, slip);
}

// Batteries whose points would stand where others belong are left out.
void KeepKnownPlaces(int commid, BAMSPORTPARAM& port) {
  std::vector<kit::Inventory> systems;
  for (int i = 0; i < port.size(); ++i)
    systems.push_back({.file = "inf/" + port.devices[i].m_szTemplateName + ".inf",
                       .missing = port.batteries[i].map->missing,
                       .analogs = port.devices[i].ai.count(),
                       .digitals = port.devices[i].di.count()});
  const bool missing = std::ranges::any_of(systems, &kit::Inventory::missing);
  // A missing template counts as 0 points, so comparing totals would tell nothing new about the
  // line.
  if (!missing && !building::Forwards(commid)) LogMissingPoints(commid, port);
  const std::size_t known = kit::KnownPlaces(commid, systems);
  // Devices and batteries are matched by index, so both lists must be cut to the same length.
  port.devices.resize(known);
  port.batteries.resize(known);
}

// From now on the port's devices are the clusters.
void InitBAMSCommandBuffer(BAMSPORTPARAM& port) {
  // Empties the port's list while the systems are kept here, so that port.size() counts clusters
  // from now on and firstCluster is the index of the battery's first one.
  const std::vector<building::Device> systems = std::exchange(port.devices, {});
  for (std::size_t i = 0; i < systems.size(); ++i) {
    BAMSDEVDEF& battery = port.batteries[i];
    const BAMSTEMPLATE& map = *battery.map;
    battery.m_u8DevAddrNum = std::min(battery.m_u8DevAddrNum, kMostAddresses);
    battery.m_u8DevAddrIdx = battery.m_u8DevAddrNum - 1;  // cell voltages move it on to the first
    battery.firstCluster = port.size();
    for (int c = 0; c < battery.m_u8DevAddrNum; ++c) {
      building::Device& cluster = port.devices.emplace_back(systems[i]);
      // The clusters of a system at address 1 answer at 1, 2, 3 and so on.
      cluster.m_u8DevAddr = static_cast<WORD>(cluster.m_u8DevAddr + c);
      // A cluster's part of its system's share: with 100 analogs each, the one with c = 2 gets
      // places 200 to 299 within it.
      cluster.ai = systems[i].ai.part(c * map.iDevCuAiNum, map.iDevCuAiNum);
      cluster.di = systems[i].di.part(c * map.iDevCuDiNum, map.iDevCuDiNum);
      // Added in the same step as the device, which keeps the two lists parallel: one index serves
      // for both.
      port.clusters.push_back({.battery = static_cast<int>(i)});
    }
  }
}

}  // namespace
}  // namespace bams

void BAMSReadProtocolConfig(int commid, char* configbuf, int len) {
  auto port = building::NewPort<bams::BAMSPORTPARAM>(commid, bams::kMember, bams::kLongestFrame);
  if (!port) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  building::ReadPortItems(items, *port);
  // Taken out of the cycle, which is left with an empty one, because these points stand for the
  // systems while the cycle's devices will be clusters.
  port->status = std::exchange(port->cycle.roll.status, {});
  port->cycle.roll.rest = 0;  // the silent clusters are tried in turn
  const kit::Item framing = items.next();
  // A line without this item has the TCP header, just like one that says 1.
  port->bTcpHead = !framing || framing.number() == 1;
  building::ReadDeviceLines(items, *port);
  // Comes last, when the port is fully read, and gives up ownership: `port` must not be used after
  // it.
  building::Install(commid, std::move(port));
}

// Turns the lines into what is polled or served. The steps build on each other: the maps give the
// points of a cluster, these give each battery's share, the shares decide which batteries stay,
// and only those are split into clusters.
void BAMSReadConfig(int commid) {
  using namespace bams;
  BAMSPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  building::FindModels(commid, *port);
  port->batteries.assign(port->devices.size(), {});
  for (int i = 0; i < port->size(); ++i) {
    const building::Device& device = port->devices[i];
    BAMSDEVDEF& battery = port->batteries[i];
    const auto clusters = static_cast<WORD>(device.m_iProvAddr);  // its line's second item
    // Without a number in the line, a battery has 60 clusters.
    battery.m_u8DevAddrNum = clusters != 0 ? clusters : kUsualClusters;
    // A template that another line has already brought in is shared and not read again.
    const int source = building::SourceOfTemplate(*port, i);
    battery.map = source >= 0 ? port->batteries[source].map
                              : BAMSGetDevParamFromTemplateFile(commid, device.m_szTemplateName);
  }
  // Has to come before KeepKnownPlaces, which compares the shares, and before the clusters are
  // made, which divide them.
  BAMSCalcStartPnt(*port);
  KeepKnownPlaces(commid, *port);
  // A forwarding port keeps its systems as devices, and its list of clusters stays empty.
  if (!building::Forwards(commid)) InitBAMSCommandBuffer(*port);
  JudgeCallersByFrames(commid, building::Forwards(commid));
}
