// The port's protocol text, its device lines, and where the devices' points stand.
#include <algorithm>
#include <fstream>
#include <memory>

#include "base/log.h"
#include "base/paths.h"
#include "driverkit/points/addresses.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/inventory.h"
#include "driverkit/setup/pairmemory.h"
#include "driverkit/setup/units.h"
#include "drivers/modbus/addresses.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/meters/apq9100.h"
#include "drivers/modbus/modbus.h"
#include "drivers/modbus/slave/prov.h"
#include "drivers/modbus/slips.h"
#include "point/tables.h"
#include "port/netport.h"
#include "records/partnercontrol.h"
#include "records/state.h"

namespace {

constexpr int kBitsPerRegister = 16;
constexpr std::size_t kName = 64;
constexpr std::size_t kCode = 4;  // characters of a relay's access code
constexpr std::size_t kMostLogicalDevices = 85;
constexpr std::size_t kLogicalDeviceName = 96;

// Of a model or a template, whose names have no blanks around them.
std::string Text(const kit::Item& item, std::string_view whenEmpty) {
  // An item that is absent gives an empty name, one that is there but blank gives `whenEmpty`.
  // Only a name from the text is cut to kName characters.
  if (!item) return {};
  const std::string_view text = kit::Trimmed(item.text);
  return std::string(text.empty() ? whenEmpty : text.substr(0, kName));
}

BYTE Flag(const kit::Item& item) { return item.number() != 0 ? 1 : 0; }

bool HasAccessCodes(std::string_view model) {
  return model.find("alstomp14x-46u") != std::string_view::npos ||
         model.find("alstomp44x-70j") != std::string_view::npos;
}

// The codes that relays have when they leave the factory: "HIGH,LOWC".
std::string FactoryCodes() {
  std::ifstream file(FilePath(paths::kRelayCodes));
  std::string line;
  std::getline(file, line);
  if (line.size() <= 2 * kCode) VLOG("no access codes for relays in %s\n", paths::kRelayCodes);
  return line;
}

// The model decides how the item is read, so m_szDeviceType must be set before. Relays without the
// item keep both codes empty.
void ReadPasswords(const kit::Item& item, MODBUSDEVDEF& device) {
  if (!HasAccessCodes(device.m_szDeviceType)) {
    device.sPassWord = static_cast<std::int16_t>(item.number());
    return;
  }
  if (!item) return;
  // Four characters each, and any one between them.
  const std::string codes = item.text.size() > 2 * kCode ? std::string(item.text) : FactoryCodes();
  device.HilevelCode = codes.substr(0, kCode);
  // The low code starts at 5, behind four characters and the one between. The size test keeps
  // substr from throwing on a shorter text; a start equal to the length just gives an empty code.
  if (codes.size() > kCode) device.LolevelCode = codes.substr(kCode + 1, kCode);
}

// "Feeder1_LD1": the line's name, and the logical device that stations know it by.
void ReadNames(int commid, const kit::Item& item, MODBUSDEVDEF& device) {
  if (!item) return;
  const std::size_t mark = item.text.find('_');
  // In "Feeder1_LD1" the mark is at 7, which gives "Feeder1" here and "LD1" below. Without a mark,
  // npos leaves kName as the limit.
  device.m_szDeviceName = item.text.substr(0, std::min(mark, kName));
  std::string logical;
  if (mark != std::string_view::npos) logical = item.text.substr(mark + 1);
  // Every device has one: they are found by their order.
  if (logical.empty()) logical = "PQMonitor_PQM" + std::to_string(device.m_u8DevAddr);
  SetIec61850LDeviceName(commid, logical.c_str());
}

// False when the text has ended.
bool ModbusParseDevParam(int commid, kit::Items& items, MODBUSDEVDEF& device) {
  // Each next() takes one item, so the order of the statements below is the format of the device
  // line. Moving one shifts the meaning of all that follow.
  if (!items.more()) return false;
  device.m_u8DevAddr = static_cast<WORD>(items.next().number());
  device.m_iProvAddr = items.next().number();
  // Masters find a device by this address, so one without its own setting goes by its address on
  // the line.
  if (device.m_iProvAddr <= 0) device.m_iProvAddr = device.m_u8DevAddr;
  device.m_szDeviceType = Text(items.next(), "standard");
  const int order = items.next().number();
  device.m_iHILOProcess = static_cast<kit::ByteOrder>(order >= 1 && order <= 3 ? order : 0);
  ReadNames(commid, items.next(), device);
  const int bits = items.next().number();
  // A number outside 1 to 16 means full registers: 8 stays 8, while 0 and 20 become 16.
  device.m_iRegBitNum = bits >= 1 && bits <= kBitsPerRegister ? bits : kBitsPerRegister;
  device.m_bSoeEqualChangeDi = Flag(items.next());
  device.m_bDiSoeSet = Flag(items.next());
  device.u8CheckTimeMode = Flag(items.next());
  device.bProvAiByteCount = Flag(items.next());
  const int counters = items.next().number();
  // 0 and 2 are kept, and everything else becomes 1: a 3 is read as two registers for each
  // counter.
  device.bProvPiByteCount = counters == 0 || counters == 2 ? static_cast<BYTE>(counters) : 1;
  ReadPasswords(items.next(), device);
  device.bComNo = static_cast<BYTE>(items.next().number(4));
  device.PFstart = static_cast<WORD>(items.next().number());
  device.wInputEventCode = static_cast<WORD>(items.next().number());
  device.wOutputEventCode = static_cast<WORD>(items.next().number());
  // The item is in minutes and the field in seconds: 15 becomes 900.
  device.dStatisticsDurrationTime = 60.0 * items.next().number();
  device.m_iHeartCommandDurationTime = items.next().number();
  device.m_iJufangTupuDurationTime = items.next().number();
  device.m_iJufangTupuJisuanFlag = static_cast<BYTE>(items.next().number());
  // A blank item takes the model's name as the template's, so the model must have been read by
  // now.
  device.m_szTemplateName = Text(items.next(), device.m_szDeviceType);
  return true;
}

// A device whose model nobody knows ends the list: how many points it has isn't known either,
// and those of the devices behind it would be wrong.
void DropUnknownModels(int commid, std::vector<MODBUSDEVDEF>& devices) {
  // The search also stores each model's row as it goes. It stops at the first unknown one, so
  // every device that stays has a valid m_iTypeIdx, which ModbusReadConfig uses as an index.
  const auto unknown = std::ranges::find_if(devices, [](MODBUSDEVDEF& device) {
    device.m_iTypeIdx = ModbusFindDevTypeIdx(device.m_szDeviceType);
    return device.m_iTypeIdx < 0;
  });
  if (unknown == devices.end()) return;
  VLOG("port %d: device %d has the unknown model '%s', it and the devices behind it are left out\n",
       commid + 1, static_cast<int>(unknown - devices.begin()) + 1,
       unknown->m_szDeviceType.c_str());
  devices.erase(unknown, devices.end());
}

// Whether the port's first device of this model has the same template.
bool IsRepeated(const MODBUSPORTPARAM& port, int device) {
  const MODBUSDEVDEF& own = port.devices[device];
  // The search can't fail, as it finds the device itself at the latest. Only the first device of
  // the model is compared: with the templates A, B, B on one model, the third isn't repeated,
  // because the first has A.
  const auto first = std::ranges::find(port.devices, own.m_iTypeIdx, &MODBUSDEVDEF::m_iTypeIdx);
  return &*first != &own && first->m_szTemplateName == own.m_szTemplateName;
}

void AddUnits(int commid, MODBUSPORTPARAM& port, int device) {
  const MODBUSTEMPLATE& map = *port.devices[device].map;
  // Copies, because the order may be changed for this device, while the template is const and held
  // by a shared pointer.
  auto controls = map.controls.all;
  auto setPointUnits = map.setPoints.all;
  if (IsRepeated(port, device)) {
    kit::PutSpareLast(commid, device, "controls", controls);
    kit::PutSpareLast(commid, device, "set points", setPointUnits);
  }
  port.controls.add(device, controls);
  const int setPoints = port.setPoints.size();
  port.setPoints.add(device, setPointUnits);
  // The size before the units were added is where the share starts: with 10 set points in the
  // table and 4 added, it is 4 points from 10.
  port.devices[device].setPoints = kit::Share::Of(setPoints, port.setPoints.size() - setPoints);
  if (!map.outputs.all.empty())
    ConsolePrint("%s %d.DOCTL:pDevPortParam->iDevDoYsNum=%d\n", __func__, __LINE__,
                 static_cast<int>(map.outputs.all.size()));
  // Each unit is a copy, so the template keeps its own. A device number from 0 up is replaced by
  // the device's index on this port; a negative one stays as it is.
  for (OUTPUTUNIT unit : map.outputs.all) {
    if (unit.device >= 0) {
      unit.device = device;
      ConsolePrint("%s %d.doYs devidx=%d %d %d\n", __func__, __LINE__, device + 1, unit.function,
                   unit.address);
    }
    port.outputs.push_back(unit);
  }
}

// The statistics of a power-quality meter stand behind its values; their fourth range, the
// 95th percentiles, is the last. A template that was made from such a meter's may still name them.
int AnalogsOf(const MODBUSTEMPLATE& map) {
  // With 300 analog points and a fourth range of 50 from 400 on, the device gets max(300, 450) =
  // 450 points. Other families, and templates with fewer than four ranges, keep analogPoints.
  const auto& ranges = map.panels.statistics;
  return map.family != kApq9100 || ranges.size() < 4
             ? map.analogPoints
             : std::max(map.analogPoints, ranges[3].first + ranges[3].count);
}

// The points that a template names are the device's share, whatever its requests bring. The
// last device of a port has no neighbour, and keeps all.
int StatesOf(int commid, const MODBUSPORTPARAM& port, std::size_t index) {
  const MODBUSTEMPLATE& map = *port.devices[index].map;
  const int named = static_cast<int>(map.points.size());
  if (named != 0 && index + 1 < port.devices.size()) return named;
  const int total = map.groups[GROUP_DI].points;
  const auto units = kit::UnitsOf(commid);
  if (index >= units.size()) return std::max(named, total);
  // The configured number counts up to what the requests bring, but never below the named points.
  // With 20 named and 64 requested, 48 gives 48, 100 gives 64 and 10 gives 20.
  return std::max(named, std::clamp<int>(+units[index].rtu_dinum, 0, total));
}

// The devices' points follow one another in the tables of the port.
void ModbusCalcStartPnt(int commid, MODBUSPORTPARAM& port) {
  // All totals start from 0 and every share is set anew, so this can run again after devices were
  // removed. Each device needs its family and its map by then.
  int analogs = 0, states = 0, counters = 0, countersUsed = 0;
  for (std::size_t i = 0; i < port.devices.size(); ++i) {
    MODBUSDEVDEF& device = port.devices[i];
    const MODBUSTEMPLATE& map = *device.map;
    // Some models have a number of points that their template doesn't tell.
    const int fixedAnalogs = device.family->fixedAnalogs, fixedStates = device.family->fixedStates;
    device.ai = kit::Share::Of(analogs, fixedAnalogs != 0 ? fixedAnalogs : AnalogsOf(map));
    analogs += device.ai.count();
    device.di = kit::Share::Of(states, fixedStates != 0 ? fixedStates : StatesOf(commid, port, i));
    states += device.di.count();
    // Plain counters are two registers each, but the port goes on counting registers. A
    // device whose counters would fall on an earlier one's stands behind it.
    const int registers = map.groups[GROUP_PI].points;
    const bool plain = map.counters.empty();
    // Stays in registers even where the share below counts plain counters, so the two starts may
    // differ.
    device.piRequests = counters;
    // Two plain devices of 5 registers each: the first takes 3 counters from 0 on. For the second,
    // 5 / 2 = 2 would fall on the first one's last counter, so countersUsed moves it to 3.
    const int first = std::max(plain ? counters / 2 : counters, countersUsed);
    device.pi = kit::Share::Of(first, plain ? (registers + 1) / 2 : registers);
    countersUsed = first + device.pi.count();
    counters += registers;
  }
}

// Where a master reads each analog in two registers, the last request's need half as many points as
// it has registers. A line that counts either is right.
int AnalogsOfLast(int commid, const MODBUSPORTPARAM& port) {
  // Reads the last device, so the port must have one.
  const SIO_PARAM_VELOX_DEF& line = *SioParam[ProvPointPort(commid)].m_psVelox;
  const MODBUSDEVDEF& last = port.devices.back();
  const int analogs = last.ai.count();
  const auto& requests = last.map->groups[GROUP_AI].requests;
  if (line.PortType != PORT_FORWARDING || last.bProvAiByteCount != 1 ||
      !last.map->analogs.empty() || requests.empty())
    return analogs;
  // What the line's count leaves for the last device, held within both ways of counting. With 40
  // points from 100 on and a last request of 20 registers, the limits are 30 and 40: a line of 130
  // gives 30, one of 150 gives 40.
  return std::clamp<int>(line.AiNum - last.ai.at(0), analogs - requests.back().count / 2, analogs);
}

// Uses the counts of the shares, so ModbusCalcStartPnt must have run. Controls and set points are
// counted from the template, as AddUnits hasn't put them into the port yet.
std::vector<kit::Inventory> InventoryOf(int commid, const MODBUSPORTPARAM& port) {
  std::vector<kit::Inventory> devices;
  for (const MODBUSDEVDEF& device : port.devices)
    devices.push_back({.file = "inf/" + device.m_szTemplateName + ".inf",
                       .missing = device.map->missing,
                       .doubtful = device.map->doubtful,
                       .analogs = device.ai.count(),
                       .digitals = device.di.count(),
                       .counters = device.pi.count(),
                       .controls = static_cast<int>(device.map->controls.all.size()),
                       .setPoints = static_cast<int>(device.map->setPoints.all.size())});
  if (!devices.empty()) devices.back().analogs = AnalogsOfLast(commid, port);
  return devices;
}

// A master must know: one that writes back what it has read sets something else.
void LogSetPointsWithoutFactor(int commid) {
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  if (tables.PortType != PORT_FORWARDING || tables.AiPtr == nullptr) return;  // or the main port's
  for (int i = 0; i < tables.AiNum; ++i) {
    const PROV_AI_PNT& analog = ProvAiTable(tables)[i];
    if (analog.AoCtrlEnable != 0 && analog.fFactor != 1)
      VLOG("port %d: analog %d is written without its factor %g\n", commid + 1, i + 1,
           double{analog.fFactor});
  }
}

}  // namespace

void ModbusReadProtocolConfig(int commid, char* configbuf, int len) {
  if (!IsVeloxPtr(commid)) return;
  SIO_PARAM_VELOX_DEF& line = *SioParam[commid].m_psVelox;
  // Deletes the block of an earlier reading, which would leak when ExtInfo is set below, and
  // withdraws what was published about its devices.
  ModbusExit(commid);
  auto port = std::make_unique<MODBUSPORTPARAM>();
  port->controls.reserve(line.YkYtNum);

  kit::Items items = kit::Items::Protocol(configbuf, len);
  // From here on the items are taken in the order of the text, and the device lines come last. A
  // new setting can't be read at another place without changing the format.
  port->cycle.roll.status = kit::StatusPoints::Read(items);
  port->sequence.set(items.next().text);
  port->sMasterAddr = static_cast<std::int16_t>(items.next().number());
  port->m_iRecvSendData = items.next().number() > 0;
  kit::RollCall& roll = port->cycle.roll;
  roll.rest = items.next().decimal(180);
  roll.offline = items.next().decimal(30);
  // Too short a time becomes the usual one rather than the limit: 3 gives 30, while 5 stays 5.
  // busyRest takes the corrected value, so it is set behind this.
  if (roll.offline < 5) roll.offline = 30;
  port->cycle.busyRest = roll.offline;
  port->m_bSendBroadCast = items.next().number() > 0;
  items.freeText();
  // A text without this item keeps the default, frames with a TCP header. If it is there, any
  // number but 1 turns the header off.
  if (const kit::Item head = items.next()) port->bTcpHead = head.number() == 1;
  port->cycle.atOnce = port->bTcpHead;
  // The number is only an upper limit: where 8 are announced and the text ends after 5, the port
  // has 5 devices.
  for (int devices = items.next().number(); devices > 0; --devices) {
    MODBUSDEVDEF device;
    if (!ModbusParseDevParam(commid, items, device)) break;
    port->devices.push_back(std::move(device));
  }
  kit::LogUncounted(commid, items, port->devices.size());
  kit::LogSameAddresses(commid, port->devices, [](const MODBUSDEVDEF& device) {
    return std::to_string(device.m_u8DevAddr);
  });
  // From here the port owns the block, until ModbusExit deletes it.
  SioParam[commid].ExtInfo = port.release();
}

// The second step, on the block that ModbusReadProtocolConfig has made; without one it does
// nothing. Models lead to families, families to templates, templates to shares, and shares to the
// port's tables of controls and set points, so the steps can't change places.
void ModbusReadConfig(int commid) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port)) return;
  // The second line of a pair writes its master's set points.
  const int master = SioParam[commid].MasterPort;
  const int owner = IsVeloxPtr(master) ? master : commid;
  port->setPoints.reserve(SioParam[owner].m_psVelox->AoCtrlNum + 1);
  // Must come before the loop, which uses m_iTypeIdx as an index: an unknown model has a negative
  // one.
  DropUnknownModels(commid, port->devices);
  for (std::size_t i = 0; i < port->devices.size(); ++i) {
    MODBUSDEVDEF& device = port->devices[i];
    device.family = &FamilyOf(gDevType[static_cast<std::size_t>(device.m_iTypeIdx)].m_iVersion);
    // The family's own number overrides the device line's, and must do so before the template is
    // loaded, which is read with it.
    if (device.family->bitsPerRegister != 0) device.m_iRegBitNum = device.family->bitsPerRegister;
    device.map = ModbusGetDevParamFromTemplateFile(commid, device.m_szTemplateName,
                                                   device.family->code, device.m_iRegBitNum);
    ReportStandIns(*device.family, device.m_szDeviceType.c_str());
  }
  ModbusCalcStartPnt(commid, *port);
  const std::vector<kit::Inventory> inventory = InventoryOf(commid, *port);
  // Judged by the full list of devices, before some may be removed below. The result is needed
  // when the controls are closed.
  const std::size_t sure = kit::SureControls(commid, inventory);
  if (const std::size_t known = kit::KnownPlaces(commid, inventory); known < inventory.size()) {
    port->devices.erase(port->devices.begin() + static_cast<std::ptrdiff_t>(known),
                        port->devices.end());
    // Shares depend on which device is last: one with named points may have had just those while a
    // neighbour stood behind it. `inventory` isn't renewed, and still describes all devices.
    ModbusCalcStartPnt(commid, *port);  // the last device has all that it asks for
  }
  // Units carry the index of their device, so they are added once the list is final, and in its
  // order, which puts each device's units behind those of the one before.
  for (std::size_t i = 0; i < port->devices.size(); ++i)
    AddUnits(commid, *port, static_cast<int>(i));
  port->controls.close(sure);
  port->setPoints.close(kit::SureSetPoints(commid, inventory));
  std::vector<kit::StateShare> shares;
  shares.reserve(port->devices.size());
  // A device without states may have no first point, and its share is then given as 0 points from
  // 0 on.
  for (const MODBUSDEVDEF& device : port->devices)
    shares.push_back({device.m_iProvAddr, std::max(device.di.at(0), 0), device.di.count()});
  kit::SetStateShares(commid, std::move(shares));
  kit::LogStrayControls(commid, kit::StateSharesOf(commid), [port](int control) {
    // The callback counts controls from 0 and the table from 1. A control that has no unit is
    // reported as -1, no device.
    const kit::ControlUnit* unit = port->controls.at(control + 1);
    return unit != nullptr ? unit->device : -1;
  });
  // Comes late because a family's hook gets the whole port, and finds the shares, controls and set
  // points of all devices in place.
  for (std::size_t i = 0; i < port->devices.size(); ++i)
    if (const auto prepare = port->devices[i].family->prepare)
      prepare(commid, *port, static_cast<int>(i));
  LogModbusSlips(commid, *port);
  if (SioParam[commid].m_psVelox->PortType == PORT_COLLECTING)
    OfferModbusAddresses(commid, *port);
  else  // a board on the wall asks for nothing
    JudgeCallersByFrames(
        commid, !port->devices.empty() && port->devices.front().family->code != kMimicBoard);
  LogSetPointsWithoutFactor(commid);
}

void ModbusExit(int commid) {
  // May be called for a port that has no block: deleting null does nothing, and ExtInfo is null
  // again after each call.
  if (commid < 0 || commid >= kMaxPorts) return;
  kit::WithdrawAddresses(commid);
  kit::ForgetPair(commid);
  JudgeCallersByFrames(commid, false);
  // The cast gives delete the real type, so the devices, their templates' references and the state
  // of their families are released with the block.
  delete static_cast<MODBUSPORTPARAM*>(SioParam[commid].ExtInfo);
  SioParam[commid].ExtInfo = nullptr;
  kit::SetStateShares(commid, {});
}

void ModbusReadGlobalConfig() {
  breskYkYtControlParam = {};
  breskYsControlParam = {};
}

BOOL GetModbusPortParamPtr(int commid, MODBUSPORTPARAM** ppsPortParam) {
  // On FALSE the caller's pointer is left as it was, so it should start as null. On TRUE the block
  // still belongs to the port, and the pointer is good until ModbusExit.
  if (ppsPortParam == nullptr || !IsExtInfoPtr(commid)) return FALSE;
  *ppsPortParam = static_cast<MODBUSPORTPARAM*>(SioParam[commid].ExtInfo);
  return TRUE;
}

int FindModbusDevIdx(const MODBUSPORTPARAM& port, WORD u8DevAddr) {
  // Compares all 16 bits: 0x0101 and 0x0001 are different devices here, although their low bytes
  // are the same.
  const auto device = std::ranges::find(port.devices, u8DevAddr, &MODBUSDEVDEF::m_u8DevAddr);
  return device != port.devices.end() ? static_cast<int>(device - port.devices.begin()) : -1;
}

int FindModbusDevFromProvAddr(const MODBUSPORTPARAM& port, int iProvAddr) {
  // Also finds devices whose line names no such address, because parsing has given them their own
  // one.
  const auto device = std::ranges::find(port.devices, iProvAddr, &MODBUSDEVDEF::m_iProvAddr);
  return device != port.devices.end() ? static_cast<int>(device - port.devices.begin()) : -1;
}

std::vector<std::string_view> LogicalDeviceNames(int commid) {
  std::vector<std::string_view> names;
  for (std::string_view rest = GetIec61850LDeviceName(commid); !rest.empty();) {  // "name#name"
    // "A##B" gives "A", "" and "B": an empty name keeps its place, since names belong to devices
    // by position. The names are views into the text, not copies.
    names.push_back(rest.substr(0, rest.find('#')));
    // Skips the name and its '#'. The last name has none behind it, and the limit keeps the step
    // from passing the end.
    rest.remove_prefix(std::min(names.back().size() + 1, rest.size()));
  }
  return names;
}

int FindModbusDevIdxByLDeviceName(int commid, const MODBUSPORTPARAM& port,
                                  std::string_view ldname) {
  const auto names = LogicalDeviceNames(commid);
  // Names without a device behind them are left out, so a result is a valid index into
  // port.devices.
  const std::size_t most = std::min({names.size(), port.devices.size(), kMostLogicalDevices});
  for (std::size_t device = 0; device < most; ++device) {
    std::string name(names[device].substr(0, kLogicalDeviceName));
    // Only the first underscore goes: "PQMonitor_PQM3" is compared as "PQMonitorPQM3". `ldname` is
    // taken as it is, so callers must pass it in that form.
    if (const std::size_t mark = name.find('_'); mark != std::string::npos) name.erase(mark, 1);
    if (name == ldname) return static_cast<int>(device);
  }
  return -1;
}
