/*
 * Turns a device model's template into a MODBUSTEMPLATE that devices with the same template name,
 * family and register width share. kSections ties a section name to the function that reads its
 * lines and, for many sections, to one that sizes a table from the announced count;
 * kit::ReadTemplate runs the file's lines through it. The readers work on one Template under
 * construction and a Block, whose index says which entry a line fills. Family and register width
 * have to be set before the first line, because readers ask for them. The places of the analog
 * points come last, since they follow from requests, formats and split ranges together.
 */
#include "drivers/modbus/template.h"

#include <algorithm>

#include "base/log.h"
#include "drivers/modbus/families/families.h"

namespace {

using Template = MODBUSTEMPLATE;
using kit::Block;
using kit::Items;
using kit::Lines;

constexpr int kMostCpus = 50;
constexpr int kMostPackets = 20;
constexpr int kMostStatistics = 20;
constexpr std::size_t kMostMaps = 50;
constexpr int kLedPanelLeds = 255;
constexpr int kTimedRegisters = 5;  // a value of four registers' time

// Sizes tables from the count a section announces. A negative count gives 0, since as an unsigned
// size it would be huge, and a count above kMostTemplatePoints is cut to that.
int Announced(const Block& block) { return std::clamp(block.count, 0, kMostTemplatePoints); }

// --- requests ---------------------------------------------------------------------------

template <MODBUSGROUP group>
void ReadGroup(Template& t, Block&, Items line) {
  // Assigns the whole list, so a later section of the same group replaces the requests of an
  // earlier one instead of adding to them.
  t.groups[group] = kit::ReadRequests(line);
}

// Devices that are only read in these sections. Boards are written there what they show, and some
// functions mean something else.
void KeepReads(const Template& t, kit::RequestList& list) {
  constexpr BYTE kOthers[] = {20, 23, 25, 54, 59, 106};  // by family
  if (std::ranges::find(kOthers, t.family) == std::end(kOthers)) kit::RefuseWrites(list);
}

template <MODBUSGROUP group>
void ReadValues(Template& t, Block& block, Items line) {
  // The list has to be read first: ReadGroup replaces it, and a refusal made before would be lost
  // with the old one.
  ReadGroup<group>(t, block, line);
  KeepReads(t, t.groups[group]);
}

// Fills the same group as YAOXINCMD and SIEMENSCMD, so the one read last decides the requests. It
// resets statesAreRegisters because a SIEMENSCMD line may have set it. Called directly for
// WRITELEDCMD, it leaves writes in the list for any family; ReadStates adds the check for
// YAOXINCMD.
void WriteLeds(Template& t, Block&, Items line) {
  t.groups[GROUP_DI] = kit::ReadRequests(line, t.bitsPerRegister);
  t.statesAreRegisters = false;
}

void ReadStates(Template& t, Block& block, Items line) {
  WriteLeds(t, block, line);
  KeepReads(t, t.groups[GROUP_DI]);
}

// Typed requests go with states that have registers of their own, so list and flag must change
// together. Unlike WriteLeds, this reader doesn't pass bitsPerRegister on.
void ParseModbusCmdCfg1(Template& t, Block&, Items line) {
  t.groups[GROUP_DI] = kit::ReadTypedRequests(line);
  t.statesAreRegisters = true;
  KeepReads(t, t.groups[GROUP_DI]);
}

// Takes five items for a packet, in the order function, type, count, first, packets. The list
// starts anew with the line and ends at kMostPackets; what stands behind that is ignored.
void ParseModbusCmdCfgDataPacket(Template& t, Block&, Items line) {
  t.packets.clear();
  while (line.more() && t.packets.size() < kMostPackets) {
    DATAPACKET packet;
    packet.function = static_cast<BYTE>(line.next().digits());
    const kit::Item type = line.next();
    // The entry is still stored, so that the packets keep their positions; function 0 marks it.
    if (!type) packet.function = 0;  // cut short
    packet.type = static_cast<BYTE>(type.digits());
    packet.count = static_cast<WORD>(line.next().digits());
    packet.first = static_cast<WORD>(line.next().digits());
    packet.packets = static_cast<WORD>(line.next().digits());
    t.packets.push_back(packet);
  }
}

// --- points -----------------------------------------------------------------------------

void InitDataRegConfig(Items line, kit::RequestList& list, std::vector<kit::ValueFormat>& table) {
  kit::ReadFormats(line, list, table);
  // A time-stamped value takes five registers, one for the value and four for its time. A format
  // of 10 registers holds two and passes, one of 6 leaves a remainder of 1. The check just logs,
  // once for a line, and the formats stay as they were read.
  const auto odd = [](const kit::ValueFormat& format) {
    return format.type == 't' && format.registers % kTimedRegisters != 0;
  };
  if (std::ranges::any_of(table, odd)) DebugPrint("带时标的寄存器数量应该是5的倍数，请检查。");
}

// Reads triples of first point, address and count, for YCBYTE and YXBIT alike. The table is
// emptied at the start, so it holds the maps of the line read last, at most kMostMaps of them.
void InitByteBitDataConfig(Items line, std::vector<POINTMAP>& maps) {
  maps.clear();
  while (line.more() && maps.size() < kMostMaps) {
    const kit::Item first = line.next();
    const kit::Item address = line.next();
    POINTMAP map;
    map.first = static_cast<WORD>(first.digits());
    // The template counts points from 1 and the table from 0: 17 is stored as 16. A 0 stays 0, as
    // the WORD would otherwise wrap to 65535.
    if (address && map.first > 0) --map.first;
    map.address = static_cast<WORD>(address.digits());
    map.count = static_cast<WORD>(line.next().digits());
    maps.push_back(map);
  }
}

// Most devices number the points of a run by information number. Some count another field.
enum COUNTED : BYTE { NOTHING = 0, FUNCTION = 1, INFO = 2, PROV_FUNCTION = 4, PROV_INFO = 8 };
// Says for a family which numbers go up by one from point to point of a run. The bits of COUNTED
// can be combined: families 42 to 44 raise both prov numbers together. With NOTHING, the points of
// a run share one identity.
struct RUNRULE {
  BYTE family;
  BYTE counted;
  bool reserveFirst;  // the run's length stands behind uReserve1
};
constexpr RUNRULE kRunRules[] = {
    {8, FUNCTION, false},                   // gel90
    {17, PROV_FUNCTION, false},             // alstomp127
    {18, PROV_FUNCTION, false},             // alstomp12x
    {19, PROV_FUNCTION, false},             // alstomp92x
    {35, FUNCTION, false},                  // gef650
    {42, PROV_FUNCTION | PROV_INFO, true},  // ge469
    {43, PROV_FUNCTION | PROV_INFO, true},  // ge750
    {44, PROV_FUNCTION | PROV_INFO, true},  // ge369
    {45, NOTHING, false},                   // nd8000
    {74, PROV_INFO, false},                 // sg500ktl
    {81, FUNCTION, false},                  // gepr500u
    {82, FUNCTION, false},                  // epm5800m
    {83, FUNCTION, false},                  // sr345
    {84, FUNCTION, true},                   // dvp364
    {85, FUNCTION, false},                  // dgt801
    {90, FUNCTION, false},                  // asr240
    {95, PROV_FUNCTION, false},             // alstomp52x
    {126, PROV_FUNCTION, true},             // p127v15
    {137, PROV_FUNCTION, false},            // pmk510
};

// A family without an entry counts the information number and has the run's length before
// uReserve1.
RUNRULE RunRuleOf(int family) {
  const auto* const rule = std::ranges::find(kRunRules, family, &RUNRULE::family);
  return rule != std::end(kRunRules) ? *rule : RUNRULE{0, INFO, false};
}

// An identity that the masters see: the device's own one where the item is empty.
BYTE ProvNumber(const kit::Item& item, int own) {
  // An item that is present but blank takes the own number. One that is missing because the line
  // ended doesn't; it goes through digits() like a filled one.
  return static_cast<BYTE>(item && item.empty() ? own : item.digits());
}

// Reads one identity and copies it to a run of points, raising the numbers that the family's rule
// names. With function 5, information number 10, both prov items blank and a run of 3, a family
// without a rule gets information numbers 10, 11 and 12, while the prov numbers stay 5 and 10 in
// all three.
void ModbusGetInfoData(Template& t, Block& block, Items line) {
  const bool faultRecorder = t.family >= 60 && t.family <= 62;  // bdf100, bdm100
  const RUNRULE rule = RunRuleOf(t.family);
  DBINFO point;
  point.m_u8Asdu = static_cast<BYTE>(line.next().digits());
  point.m_u8Fun = static_cast<WORD>(line.next().digits());
  const int third = line.next().digits();
  if (faultRecorder)
    point.m_u8ProvFun = static_cast<BYTE>(third);
  else
    point.m_u8Inf = static_cast<WORD>(third);
  // A line that ends before this item leaves m_u8ProvFun alone, so a fault recorder keeps the
  // third item there. If the item exists, it replaces that value, even when blank.
  if (const kit::Item function = line.next())
    point.m_u8ProvFun = ProvNumber(function, point.m_u8Fun);
  point.m_u8ProvInf = ProvNumber(line.next(), point.m_u8Inf);
  kit::Item run = line.next();
  kit::Item reserve = line.next();
  // Both items are taken from the line before the swap, so the items behind them are read alike
  // for either order.
  if (rule.reserveFirst) std::swap(run, reserve);
  point.uReserve1 = static_cast<BYTE>(reserve.digits());
  point.uReserve2 = static_cast<BYTE>(line.next().digits());
  // Has to follow the blank items' defaults. Function 2 and information number 7 with blank prov
  // items first give prov numbers 2 and 7; the exchange then leaves information number 2 and prov
  // function 7.
  if (t.family == 84) {  // dvp364 numbers them the other way round
    const BYTE function = point.m_u8ProvFun;
    point.m_u8ProvFun = static_cast<BYTE>(point.m_u8Inf);
    point.m_u8Inf = function;
  }

  const int start = block.index;
  // A run of 0 or less counts as one point. The loop goes by what take returns, not by the number
  // in the line.
  const int count = block.take(std::max(NumberOr(run, 1), 1));
  // Points beyond the announced count are dropped. The numbers rise after the copy, so the first
  // point gets them as the line has them.
  for (int i = start; i < start + count && i < static_cast<int>(t.points.size()); ++i) {
    t.points[i] = point;
    if (rule.counted & FUNCTION) ++point.m_u8Fun;
    if (rule.counted & INFO) ++point.m_u8Inf;
    if (rule.counted & PROV_FUNCTION) ++point.m_u8ProvFun;
    if (rule.counted & PROV_INFO) ++point.m_u8ProvInf;
  }
}

// --- units ------------------------------------------------------------------------------

void ReadControlLine(Template& t, Block& block, Items line) {
  // The span is empty when the line lies behind the announced units, and such a line is ignored.
  const auto units = t.controls.from(block.index);
  constexpr int kPbmgmbs = 91;  // its steps have a second code
  if (!units.empty()) kit::ReadControl(line, units.front(), t.family == kPbmgmbs);
}

// YSCMD and AOCTL fill the same list, and announcing appends to it. If one announces 8 units and
// the other then 4, the second starts at unit 8 and the list holds 12.
void ReadSetPointLine(Template& t, Block& block, Items line) {
  const auto units = t.setPoints.from(block.index);
  if (!units.empty()) kit::ReadSetPoint(line, units.front());
}

// One line may fill several units here. The number that ReadSetPointRun returns goes to take, so
// that the block accounts for them.
void ReadSetPointLines(Template& t, Block& block, Items line) {
  block.take(kit::ReadSetPointRun(line, t.setPoints.from(block.index)));
}

void ModbusParseDoYsParam(Template& t, Block& block, Items line) {
  const kit::Item function = line.next();
  const kit::Item address = line.next();
  // A line that has nothing behind the address describes no output, and it leaves without taking a
  // unit from the block.
  if (!address || address.last) return;
  const auto units = t.outputs.from(block.index);
  // At least one output, but no more than the announced units that are left; with none left the
  // run is 0 and nothing is written.
  const int run = std::min<int>(std::max(line.next().number(), 1), static_cast<int>(units.size()));
  // The outputs of a run have consecutive addresses: address 100 with a run of 3 gives 100, 101
  // and 102. Device 0 tells a described unit from an untouched one, which keeps -1.
  for (int i = 0; i < run; ++i)
    units[i] = {.device = 0,
                .function = static_cast<BYTE>(function.digits()),
                .address = static_cast<WORD>(static_cast<WORD>(address.digits()) + i)};
  block.take(run);
}

// --- relays -----------------------------------------------------------------------------

void ReadEventNumbers(Template& t, Block& block, Items line) {
  switch (t.family) {
    case 8:     // gel90
    case 35: {  // gef650, rsi32
      // Negative numbers stand for the defaults 1000 and 20; a 0 is kept as it is.
      const int clearAt = line.next().number();
      const int atOnce = line.next().number();
      t.clearEventsAt = clearAt < 0 ? 1000 : clearAt;
      t.eventsPerRequest = atOnce < 0 ? 20 : atOnce;
      return;
    }
    default: {
      // Relays with a log of another kind never read on behind this line.
      static constexpr BYTE kOtherLogs[] = {9,  15, 16, 17, 18,  19,  34, 54,
                                            66, 89, 91, 95, 115, 126, 140};
      block.stop = std::ranges::find(kOtherLogs, t.family) != std::end(kOtherLogs);
    }
  }
}

void ReadSettingLines(Template& t, Block& block, Items line) {
  // A family without a settings reader ignores these lines, though the section's count has still
  // set cpus.
  if (const auto read = FamilyOf(t.family).settings) read(t, block, line);
}

template <POINTRANGE MODBUSPANELS::*range>
void ReadRangeLine(Template& t, Block&, Items line) {
  ReadRange(t.panels.*range, line);
}

template <std::vector<STATISTICSRANGE> MODBUSPANELS::*ranges, bool withType>
void ReadStatisticsLine(Template& t, Block& block, Items line) {
  auto& table = t.panels.*ranges;
  // No count sizes this table: it grows with the line's index up to kMostStatistics, and entries
  // that were skipped stay at their defaults.
  if (block.index >= kMostStatistics) return;
  if (static_cast<int>(table.size()) <= block.index) table.resize(block.index + 1);
  ReadStatistics(table[block.index], line, withType);
}

template <auto member, auto read>
void ReadEntry(Template& t, Block& block, Items line) {
  auto& table = t.panels.*member;
  // The table was sized when the section was announced. A line behind its end is ignored, and so
  // are all lines if it is empty.
  if (block.index < static_cast<int>(table.size())) read(table[block.index], line);
}

// Assigning drops the entries of an earlier section of the same name, whereas the unit lists
// append.
template <auto member>
void SizeTable(Template& t, Block& block) {
  (t.panels.*member).assign(Announced(block), {});
}

// Tested in this order, so the longer of two names comes first.
constexpr kit::Section<Template> kSections[] = {
    {"YCCMD", Lines::kOne, ReadValues<GROUP_AI>},
    {"YAOXINCMD", Lines::kOne, ReadStates},
    {"SIEMENSCMD", Lines::kOne, ParseModbusCmdCfg1},
    {"YMCMD", Lines::kOne, ReadValues<GROUP_PI>},
    {"SOECMD", Lines::kOne, ReadGroup<GROUP_SOE>},
    {"WAVECMD", Lines::kOne, ReadGroup<GROUP_WAVE>},
    {"PECMD", Lines::kOne, ReadGroup<GROUP_PE>},
    {"PFCMD", Lines::kOne, ReadGroup<GROUP_PF>},
    {"PECLSCMD", Lines::kOne, ReadGroup<GROUP_PECLS>},
    {"CHKTIMECMD", Lines::kOne, ReadGroup<GROUP_CLOCK>},
    {"GEEVENT", Lines::kOne, ReadGroup<GROUP_GEEVENT>},
    {"GENUM", Lines::kOne, ReadEventNumbers},
    {"WRITELEDCMD", Lines::kOne, WriteLeds},
    {"AIREG", Lines::kOne,
     [](Template& t, Block&, Items line) {
       InitDataRegConfig(line, t.groups[GROUP_AI], t.analogs);
     },
     [](Template& t, Block& block) { t.analogs.assign(Announced(block), {}); }},
    {"PIREG", Lines::kOne,
     [](Template& t, Block&, Items line) {
       InitDataRegConfig(line, t.groups[GROUP_PI], t.counters);
     },
     [](Template& t, Block& block) { t.counters.assign(Announced(block), {}); }},
    {"YKCMD", Lines::kEach, ReadControlLine,
     [](Template& t, Block& block) { t.controls.announce(Announced(block)); }},
    {"YCBYTE", Lines::kEvery,
     [](Template& t, Block&, Items line) { InitByteBitDataConfig(line, t.splitBytes); }},
    {"YXBIT", Lines::kEvery,
     [](Template& t, Block&, Items line) { InitByteBitDataConfig(line, t.bitMaps); }},
    {"SETTING", Lines::kRuns, ReadSettingLines,
     [](Template& t, Block& block) { t.cpus = std::clamp(block.count, 0, kMostCpus); }, true},
    {"YCALARM", Lines::kEvery, ReadRangeLine<&MODBUSPANELS::alarmAnalogs>},
    {"YC", Lines::kEvery, ReadRangeLine<&MODBUSPANELS::analogs>},
    {"YCSTATICSDATA", Lines::kEach, ReadStatisticsLine<&MODBUSPANELS::statistics, true>},
    {"YCSTATICSCANCEL", Lines::kEach,
     ReadStatisticsLine<&MODBUSPANELS::cancelledStatistics, false>},
    {"YXALARM", Lines::kEvery, ReadRangeLine<&MODBUSPANELS::alarmStates>},
    {"YMALARM", Lines::kEvery, ReadRangeLine<&MODBUSPANELS::alarmCounters>},
    {"YX", Lines::kRuns, ModbusGetInfoData,
     [](Template& t, Block& block) { t.points.assign(Announced(block), {}); }, true},
    {"LEDNO", Lines::kRuns,
     [](Template& t, Block& block, Items line) {
       ReadEntry<&MODBUSPANELS::ledPanel, ReadLed>(t, block, line);
       // Taken even if ReadEntry ignored the line, so that the next line belongs to the next LED.
       block.take(1);
     },
     [](Template& t, Block& block) {
       constexpr int kSiemensLed = 54;
       // Replaces the announced count, because the panel has a fixed size. Families other than
       // kSiemensLed get no table here.
       block.count = kLedPanelLeds;
       // LEDs that no line describes have no colour, so that nothing lights them.
       if (t.family == kSiemensLed) t.panels.ledPanel.assign(kLedPanelLeds, {.ledType = -1});
     },
     true},
    {"LEDYC", Lines::kRuns,
     [](Template& t, Block& block, Items line) { InitMnpAiParam(t.panels.values, block, line); },
     SizeTable<&MODBUSPANELS::values>, true},
    {"LEDDI", Lines::kRuns,
     [](Template& t, Block& block, Items line) { InitMnpDiParam(t.panels.leds, block, line); },
     SizeTable<&MODBUSPANELS::leds>, true},
    {"YSCMD", Lines::kEach, ReadSetPointLine,
     [](Template& t, Block& block) { t.setPoints.announce(Announced(block)); }, true},
    {"AOCTL", Lines::kRuns, ReadSetPointLines,
     [](Template& t, Block& block) { t.setPoints.announce(Announced(block)); }, true},
    {"DOCTL", Lines::kRuns, ModbusParseDoYsParam,
     [](Template& t, Block& block) { t.outputs.announce(Announced(block)); }, true},
    {"DATAPACKET", Lines::kOne, ParseModbusCmdCfgDataPacket, nullptr, true},
    {"AIWAVE", Lines::kEach, ReadEntry<&MODBUSPANELS::analogChannels, GetModbusAiWaveInfoData>,
     SizeTable<&MODBUSPANELS::analogChannels>},
    {"DIWAVE", Lines::kEach, ReadEntry<&MODBUSPANELS::digitalChannels, GetModbusDiWaveInfoData>,
     SizeTable<&MODBUSPANELS::digitalChannels>},
};

// Registers that are split into their bytes push the points behind them further on.
void PlaceAnalogs(Template& t) {
  const int values = t.groups[GROUP_AI].points;
  t.analogPoints = values;
  // Without split registers places stays empty, and place() then returns the value's own number.
  if (t.splitBytes.empty()) return;
  int split = 0;
  for (const POINTMAP& range : t.splitBytes) split += range.count;
  int point = 0;
  for (int value = 0; value < values; ++value) {
    const int number = point + 1;
    const bool isSplit = std::ranges::any_of(t.splitBytes, [&](const POINTMAP& range) {
      return number >= range.first && number < range.first + range.count;
    });
    // A value without a format is one register.
    const int registers =
        value < static_cast<int>(t.analogs.size()) ? t.analogs[value].registers : 1;
    t.places.push_back({point, isSplit});
    // A split register gives two points, so a split value of two registers takes four. If the
    // second of three one-register values is split, they stand at points 0, 1 and 3, and the next
    // free point is 4.
    point += isSplit ? std::max(2 * registers, 1) : 1;
  }
  // The next device starts behind the announced bytes, used or not.
  t.analogPoints = std::max(point, values + split);
}

}  // namespace

std::shared_ptr<const MODBUSTEMPLATE> ModbusGetDevParamFromTemplateFile(int commid,
                                                                        const std::string& name,
                                                                        int family,
                                                                        int bitsPerRegister) {
  static kit::TemplateCache<Template> templates;
  // Family and register width belong to the key because they change how the same lines are read.
  // The port doesn't, so a template read for one port serves the others too.
  const std::string key =
      name + '|' + std::to_string(family) + '|' + std::to_string(bitsPerRegister);
  return templates.get(key, [&](const std::string&) {
    auto read = std::make_shared<Template>();
    read->family = family;
    read->bitsPerRegister = bitsPerRegister;
    // A template that can't be read still gives an object, with missing set and empty request
    // lists, so callers need no null check.
    if (const auto lines = kit::TemplateLines(commid, "inf/" + name + ".inf"))
      kit::ReadTemplate<Template>(*lines, kSections, *read);
    else
      read->missing = true;
    // A table that describes nothing is none.
    for (auto* formats : {&read->analogs, &read->counters})
      if (!formats->empty() && formats->front().registers == 0) formats->clear();
    // Has to follow the clearing of empty format tables: a format of 0 registers would give a
    // split value one point, where no format at all gives it two.
    PlaceAnalogs(*read);
    return std::shared_ptr<const Template>(std::move(read));
  });
}
