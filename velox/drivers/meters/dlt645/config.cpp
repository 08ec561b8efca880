// The port's line of the configuration, and the places of each meter's points.
//
// Counters and analogs follow each other meter by meter. Behind the analogs of all meters come the
// alarm codes that the template makes room for, again meter by meter.
#include <algorithm>
#include <limits>

#include "base/log.h"
#include "base/text/charset.h"
#include "device/archive.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/meters/dlt645/dlt645.h"
#include "drivers/meters/dlt645/port.h"
#include "port/netport.h"

using namespace dlt645;

namespace {

constexpr Variant kStandard{"DLT645", "Dlt645", 6, false};
constexpr Variant kQz{"QZ645", "QZ645", 1, true};

constexpr int kMostCommands = 126;
constexpr double kTenths = 100;  // milliseconds: periods are given in tenths of a second

void ReadMeter(meters::Settings& items, const Variant& variant, DLT645DEVDEF& meter) {
  meters::LongToBCDAddr(meters::atoint64i(items.number().text), meter.bcd_addr.data(),
                        variant.addressBytes);
  meter.cDevType = items.text().cut(19);
  meter.DLT_type = items.number().number();
}

// False when the rest of the line can't be told apart.
bool ReadList(int commid, meters::Settings& items, DLT645DEVDEF& meter) {
  meter.ProvAckOrNot = items.number().number() != 0;
  meter.iAvailPiNum = std::clamp(items.number().number(), 0, meters::kMostValues);
  const int count = items.number().number();
  if (!meters::IsWithin(commid, "number of commands", count, kMostCommands)) return false;
  meter.commands->resize(std::max(count, 0));
  using Table = std::span<const DWORD>;
  const Table table = meter.is2007() ? Table(DLT645Cmd_tab_2007) : Table(DLT645Cmd_tab);
  meters::ReadCommands(commid, items, table, kTenths, *meter.commands);
  return true;
}

bool ReadMeters(int commid, meters::Settings& items, DLT645PORTDEF& port) {
  for (DLT645DEVDEF& meter : port.psDevices) {
    ReadMeter(items, *port.variant, meter);
    if (port.variant->commonList) continue;
    if (!ReadList(commid, items, meter)) return false;
    items.text();  // a template's name, which nothing goes by
  }
  if (!port.variant->commonList) return true;
  DLT645DEVDEF& last = port.psDevices.back();
  if (!ReadList(commid, items, last)) return false;
  for (DLT645DEVDEF& meter : port.psDevices) {
    meter.ProvAckOrNot = last.ProvAckOrNot;
    meter.iAvailPiNum = last.iAvailPiNum;
    meter.commands = last.commands;
  }
  return true;
}

void ReadPort(int commid, meters::Settings items, const Variant& variant) {
  auto* port = meters::NewBlock<DLT645PORTDEF>(commid);
  if (port == nullptr) return;
  port->variant = &variant;
  port->roll.status = items.statusPoints();
  port->roll.rest = 0;  // a silent meter's tries are its commands
  const int count = items.number().number();
  if (count < 1 || !meters::IsWithin(commid, "number of meters", count, meters::kMostMeters))
    return;
  port->psDevices.resize(count);
  if (!ReadMeters(commid, items, *port)) port->psDevices.clear();
  kit::LogSameAddresses(commid, port->psDevices, [](const DLT645DEVDEF& meter) {
    return std::to_string(kit::FromBcd(meter.bcd_addr, false));
  });
}

// Energy goes to counters, the rest to analogs. A block is a total with its tariffs.
void Group(DLT645DEVDEF& meter, DWORD id) {
  const auto points = [&](bool block) { return block ? meter.iAvailPiNum : 1; };
  if (!meter.is2007()) {
    meters::ValueList& list = (id & 0xF000) == 0x9000 ? meter.counterList : meter.analogList;
    return list.add(id, points((id & 0xF) == 0xF));
  }
  const DWORD kind = id >> 24 & 0xF;
  const bool block = (id & 0xFF00) == 0xFF00;
  const bool frozen = (id & 0x0F00000F) == 0x05000001;
  if (kind == 1 || kind == 2) meter.analogList.add(id, points(block));
  if (kind == 0 || frozen) meter.counterList.add(id, points(block));
}

// Analog points that a template declares for each meter.
struct Declared {
  int values = 0, analogAlarms = 0, digitalAlarms = 0, counterAlarms = 0;
};

Declared Dlt645InitInfoFromTempletFile(const std::string& name) {
  static constexpr std::pair<std::string_view, int Declared::*> kKeywords[] = {
      {"YC", &Declared::values},
      {"YCALARM", &Declared::analogAlarms},
      {"YXALARM", &Declared::digitalAlarms},
      {"YMALARM", &Declared::counterAlarms}};
  constexpr std::string_view kDescription = "设备描述";
  const DSFILE_PTR file{DSOpenFile(name.c_str())};
  ConsolePrint("open<%s> is %s.\n", name.c_str(), file ? "succeed" : "failed");
  Declared declared;
  char text[513];
  while (file && DSfgets(text, sizeof text, file.get()) != nullptr) {
    if (ToUtf8(text).find(kDescription) != std::string::npos) continue;
    const kit::TemplateLine line(text);
    const int count = std::min(line.count.digits(), 0xFFFF);
    for (const auto& [keyword, block] : kKeywords)
      if (count > 0 && line.name.is(keyword)) declared.*block = count;
  }
  return declared;
}

void Dlt645ReCalcDevDataPntStart(DLT645PORTDEF& port, const Declared& declared) {
  const auto take = [](int& next, int count) {
    next += count;
    return PointBlock{next - count, count};
  };
  int analog = 0, counter = 0;
  for (DLT645DEVDEF& meter : port.psDevices) {
    meter.analogs = take(analog, meter.analogList.points());
    meter.counters = take(counter, meter.counterList.points());
  }
  analog = std::max(analog, declared.values * port.count());
  for (DLT645DEVDEF& meter : port.psDevices) {
    meter.analogAlarms = take(analog, declared.analogAlarms);
    take(analog, declared.digitalAlarms);
    meter.counterAlarms = take(analog, declared.counterAlarms);
  }
}

// Whoever counts one analog for a block of demands gives the next meter's values wrong names, and
// so does who forgets a command. The places behind the last value may be missing.
void LogOtherPoints(int commid, const DLT645PORTDEF& port, const Declared& declared) {
  int analogs = 0, counters = 0;
  for (const DLT645DEVDEF& meter : port.psDevices) {
    if (const auto* last = meter.analogList.last()) analogs = meter.analogs.first + last->index + 1;
    if (const auto* last = meter.counterList.last())
      counters = meter.counters.first + last->first + 1;
  }
  const int master = SioParam[commid].MasterPort;
  const SIO_PARAM_VELOX_DEF& line = *SioParam[IsVeloxPtr(master) ? master : commid].m_psVelox;
  const auto taken = [](const PointBlock& last) { return last.first + last.count; };
  const int allAnalogs = taken(port.psDevices.back().analogs);
  const int allCounters = taken(port.psDevices.back().counters);
  const bool alarms = declared.analogAlarms + declared.digitalAlarms + declared.counterAlarms > 0;
  if (analogs <= line.AiNum && counters <= line.PiNum && (alarms || line.AiNum <= allAnalogs) &&
      line.PiNum <= allCounters)
    return;
  VLOG("port %d: its line has %d analogs and %d counters, its meters' commands take %d and %d\n",
       commid + 1, line.AiNum, line.PiNum, allAnalogs, allCounters);
}

// By what a meter is asked for most often. A read of the old edition goes to every meter of it.
void SetPatience(DLT645PORTDEF& port) {
  const auto shortest = [](const meters::Commands& commands) {
    double patience = std::numeric_limits<double>::max();
    for (const meters::Command& command : commands)
      if (command.period.ticks != 0) patience = std::min(patience, command.patience());
    return patience;
  };
  double old = std::numeric_limits<double>::max();
  for (DLT645DEVDEF& meter : port.psDevices) {
    meter.patience = shortest(*meter.commands);
    if (!meter.is2007()) old = std::min(old, meter.patience);
  }
  for (DLT645DEVDEF& meter : port.psDevices)
    if (!meter.is2007()) meter.patience = old;
}

}  // namespace

void DLT645ReadProtocolConfig(int commid, char* configbuf, int len) {
  ReadPort(commid, {commid, configbuf, len}, kStandard);
}

void QZ645ReadProtocolConfig(int commid, char* configbuf, int len) {
  ReadPort(commid, {commid, configbuf, len}, kQz);
}

void DLT645ReadConfig(int commid) {
  DLT645PORTDEF* port = PortOf(commid);
  if (port == nullptr || port->psDevices.empty()) return;
  JudgeCallersByFrames(commid, meters::Forwards(commid));
  port->CurPmiIdx = 0;
  for (DLT645DEVDEF& meter : port->psDevices) {
    meter.CurCmdIdx = 0;
    meter.FrozenCmdFlag = false;
    meter.analogList = meter.counterList = {};
    for (const meters::Command& command : *meter.commands) Group(meter, command.identifier);
  }
  SetPatience(*port);
  Declared declared;
  if (!port->variant->commonList)
    declared = Dlt645InitInfoFromTempletFile("inf/" + port->psDevices[0].cDevType + ".inf");
  Dlt645ReCalcDevDataPntStart(*port, declared);
  if (!meters::Forwards(commid)) LogOtherPoints(commid, *port, declared);
}
