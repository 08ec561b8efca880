// A PLC's template: the areas to read, the types of the values in them, the bits of the controls
// and the places of the set points.
//
//     2,YCCMD,10,0,20,132,10,20,4,132    data block, first byte, bytes, area; and so on
//     9,AIREG,int,6,real,3               behind its list
//     1,YKCMD,5,1,0,10,3,132,1,10,3,132  data block, steps; 0 open or 1 close, byte, bit, area
//     1,YSCMD,10,0,132                   data block, byte, area
#include "driverkit/setup/template.h"

#include "drivers/bridges/snap7client/port.h"

namespace snap7client {
namespace {

constexpr int kLineSize = 10240;
constexpr int kMostPoints = 65535;  // no port has more of a kind
constexpr WORD kNoAddress = 0xFFFF;

struct Reading {
  Port& port;
  Device& device;
  int iDevIdx;
  int iYkStart = 0, iYsStart = 0;
};

constexpr struct {
  std::string_view lower, upper;
  SNAP7REGCFG format;
} kTypes[] = {
    {"word", "WORD", {SNAP7REGCFG::kWord, 2}}, {"dword", "DWORD", {SNAP7REGCFG::kDword, 4}},
    {"int", "INT", {SNAP7REGCFG::kInt, 2}},    {"dint", "DINT", {SNAP7REGCFG::kDint, 4}},
    {"real", "REAL", {SNAP7REGCFG::kReal, 4}},
};

SNAP7REGCFG FormatOf(std::string_view word) {
  word.remove_prefix(std::min(word.find_first_not_of(" \t"), word.size()));
  for (const auto& type : kTypes)
    if (word == type.lower || word == type.upper) return type.format;
  return {SNAP7REGCFG::kByte, 1};
}

WORD WordOf(const kit::Item& item) { return static_cast<WORD>(item.digits()); }

template <Device::Kind kind>
void ParseSNAP7_CLIENTCmdCfg(Reading& reading, kit::Block&, kit::Items line) {
  SNAP7_CLIENTCODE& list = reading.device.m_sCommandConfig[kind] = {};
  while (list.entries.size() < SNAP7_CLIENTCODE::kMost) {
    const kit::Item block = line.next(), address = line.next(), bytes = line.next();
    const kit::Item area = line.next(), last = area ? area : bytes;
    if ((last.last && last.empty()) || WordOf(address) == kNoAddress) break;
    list.entries.push_back(
        {WordOf(block), WordOf(address), WordOf(bytes), WordOf(area), list.wTotalData});
    list.wTotalData += WordOf(bytes) * (kind == Device::kDigital ? 16 : 1);
  }
}

// Gives the points their types, and counts the list's points anew: in values instead of bytes.
void InitSNAP7DataRegConfig(kit::Items line, SNAP7_CLIENTCODE& list,
                            std::vector<SNAP7REGCFG>& table) {
  int& point = list.wTotalData = 0;
  std::size_t entry = 0;
  int assigned = 0;
  const auto room = [&] { return entry < list.entries.size() ? list.entries[entry].wDataNum : 0; };
  while (room() != 0) {
    const kit::Item word = line.next();
    if (word.last) return;
    for (int left = std::max(line.next().number(), 1); left > 0; --left) {
      if (point >= std::ssize(table)) return;
      if (assigned >= room()) {
        assigned = 0;
        if (++entry < list.entries.size()) list.entries[entry].wStartNo = point;
      }
      table[point] = FormatOf(word.text);
      assigned += table[point++].m_u8RegCfgArray;
    }
  }
}

template <Device::Kind kind, std::vector<SNAP7REGCFG> Device::*table>
constexpr kit::Section<Reading> Registers(std::string_view name) {
  return {name, kit::Lines::kOne,
          [](Reading& reading, kit::Block&, kit::Items line) {
            InitSNAP7DataRegConfig(line, reading.device.m_sCommandConfig[kind],
                                   reading.device.*table);
          },
          [](Reading& reading, kit::Block& block) {
            (reading.device.*table).assign(std::min(block.count, kMostPoints), {});
            block.index = 0;
          }};
}

// A section of units goes on where the one before it has stopped.
void TakeUnits(kit::Block& block, int& start, int units) {
  block.index = start;
  block.count = start += std::min(block.count, units - start);
}

void SNAP7_CLIENTParseYkParam(Reading& reading, kit::Block& block, kit::Items line) {
  if (block.index >= std::ssize(reading.port.m_sYkConfig)) return;
  SNAP7_CLIENTYKUNIT& unit = reading.port.m_sYkConfig[block.index] = {};
  unit.device = kit::ReadControl(line, unit) ? reading.iDevIdx : -1;
  unit.m_wFuncCode = WordOf(line.next());
}

void SNAP7_CLIENTParseYsParam(Reading& reading, kit::Block& block, kit::Items line) {
  if (block.index >= std::ssize(reading.port.m_sYsConfig)) return;
  const kit::Item number = line.next(), address = line.next(), area = line.next();
  reading.port.m_sYsConfig[block.index] = {area ? reading.iDevIdx + 1 : 0, WordOf(number),
                                           WordOf(address), WordOf(area)};
}

const kit::Section<Reading> kSections[] = {
    {"YCCMD", kit::Lines::kOne, ParseSNAP7_CLIENTCmdCfg<Device::kAnalog>},
    {"YAOXINCMD", kit::Lines::kOne, ParseSNAP7_CLIENTCmdCfg<Device::kDigital>},
    {"YMCMD", kit::Lines::kOne, ParseSNAP7_CLIENTCmdCfg<Device::kCounter>},
    {"CHKTIMECMD", kit::Lines::kOne, ParseSNAP7_CLIENTCmdCfg<Device::kClock>},
    Registers<Device::kAnalog, &Device::pAiRegCfg>("AIREG"),
    Registers<Device::kCounter, &Device::pPiRegCfg>("PIREG"),
    {"YKCMD", kit::Lines::kEach, SNAP7_CLIENTParseYkParam,
     [](Reading& reading, kit::Block& block) {
       TakeUnits(block, reading.iYkStart, std::ssize(reading.port.m_sYkConfig));
     }},
    {.name = "YX", .part = true},  // the digitals are those that the list brings
    {.name = "YSCMD",
     .lines = kit::Lines::kEach,
     .line = SNAP7_CLIENTParseYsParam,
     .header =
         [](Reading& reading, kit::Block& block) {
           TakeUnits(block, reading.iYsStart, std::ssize(reading.port.m_sYsConfig));
         },
     .part = true},
};

}  // namespace

bool SNAP7_CLIENTGetDevParamFromTemplateFile(Port& port, const std::string& ptrTemplate,
                                             int iDevIdx) {
  const auto lines = kit::TemplateLines(port.commid, ptrTemplate, kLineSize);
  if (!lines) kit::LogMissingTemplate();
  Reading reading{port, port.m_psDevices[iDevIdx], iDevIdx};
  return lines && kit::ReadTemplate<Reading>(*lines, kSections, reading);
}

}  // namespace snap7client
