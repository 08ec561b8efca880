// The port's protocol text and its one template.
#include <algorithm>

#include "base/log.h"
#include "base/text/text.h"
#include "drivers/building/help.h"
#include "drivers/building/qzmodbus/qzmodbus.h"
#include "drivers/building/qzmodbus/site.h"
#include "records/state.h"

// NOLINTBEGIN(bugprone-suspicious-missing-comma): lines are put together around the names
// clang-format off
const char* const gpStrQzModbusConfigInfo[] = {
    "*******QZMODBUS规约开始*******",
    BUILDING_HELP_ITEMS(" ", "是否带TCP报文头,装置数量,每个装置的地址,",
                        "数据正序处理,模板文件名称(所有装置相同)"),
    BUILDING_HELP_NOTES("QZMODBUS"),
    "*******QZMODBUS规约结束*******",
    ""};
// clang-format on
// NOLINTEND(bugprone-suspicious-missing-comma)

namespace qzmodbus {
namespace {

using building::Requests;
using building::Template;

constexpr std::size_t kName = 64;
constexpr std::size_t kLongestFrame = 2046;

constexpr building::Section kSections[] = {
    {"SIEMENSCMD", kit::Lines::kOne,
     [](Template& t, kit::Block&, kit::Items line) {
       t.groups[building::kStates] = kit::ReadTypedRequests(line);
     }},
    Requests<building::kEvents>("SOECMD"),
    Requests<building::kWaves>("WAVECMD"),
    Requests<5>("PECMD"),
    Requests<6>("PFCMD"),
    Requests<7>("PECLSCMD"),
    {"WRITELEDCMD", kit::Lines::kOne, building::ReadStateRequests},
    {"YC"},
};

// How many states the replies bring. A typed list counts fewer.
int ReachOfStates(const kit::RequestList& list) {
  int reach = 0;
  for (int i = 0; const kit::Request* request = list.at(i); ++i)
    reach = request->firstPoint + request->count * (request->function > 2 ? 16 : 1);
  return reach;
}

// A layout that lays no point has left its group without any: its registers count again.
std::shared_ptr<const Template> WithPlainRegisters(Template map) {
  for (const building::Group group : {building::kAnalogs, building::kCounters}) {
    kit::RequestList& list = map.groups[group];
    if (list.points != 0) continue;
    for (const kit::Request& request : list.requests) list.points += request.count;
  }
  return std::make_shared<const Template>(std::move(map));
}

// Its devices are only read in these sections.
building::Template OnlyRead(building::Template map) {
  for (const building::Group group : {building::kAnalogs, building::kStates, building::kCounters})
    kit::RefuseWrites(map.groups[group]);
  return map;
}

}  // namespace

int FindQzModbusDevIdx(const building::Port& port, BYTE address) {
  const auto device = std::ranges::find(port.devices, WORD{address}, &Device::m_u8DevAddr);
  return device != port.devices.end() ? static_cast<int>(device - port.devices.begin()) : -1;
}

int FindQzModbusDevFromProvAddr(const building::Port& port, int address) {
  const auto device = std::ranges::find(port.devices, address, &Device::m_iProvAddr);
  return device != port.devices.end() ? static_cast<int>(device - port.devices.begin()) : -1;
}

bool QzModbusParseYsParam(kit::Items line, kit::SetPointUnit& unit) {
  const kit::Item function = line.next(), address = line.next();
  if (address.last) return false;
  unit = {.device = 0,
          .function = static_cast<BYTE>(function.digits()),
          .address = static_cast<WORD>(address.digits())};
  const kit::Item pause = line.next(), fixed = line.next(), value = line.next();
  if (!pause.last) unit.pause = pause.digits();
  unit.fixed = !fixed.last && CmpString(std::string(fixed.text).c_str(), "YES") == 1;
  if (value.last) unit.value = value.decimal();
  return true;
}

bool QzModbusParseDevParam(kit::Items& items, QZMODBUSDEVDEF& device) {
  if (!items.more()) return false;
  const auto flag = [&] { return items.next().number() != 0; };
  const auto word = [&] { return static_cast<WORD>(items.next().number()); };
  const auto text = [&](std::string_view whenEmpty) {
    const kit::Item item = items.next();
    return std::string(item && item.empty() ? whenEmpty : item.cut(kName));
  };
  device.m_u8DevAddr = word();
  device.m_iProvAddr = items.next().number();
  if (device.m_iProvAddr < 1) device.m_iProvAddr = device.m_u8DevAddr;
  const std::string& model = device.m_szDeviceType = text("standard");
  items.skip(2);
  device.m_iRegBitNum = items.next().number(16);
  device.m_bSoeEqualChangeDi |= flag();
  device.m_bDiSoeSet = flag();
  device.u8CheckTimeMode = flag();
  device.bProvAiByteCount = flag();
  const int counters = items.next().number();
  device.bProvPiByteCount = counters == 0 || counters == 2 ? static_cast<BYTE>(counters) : 1;
  const WORD password = word();
  if (model.find("alstomp14x-46u") == model.npos && model.find("alstomp44x-70j") == model.npos)
    device.sPassWord = static_cast<std::int16_t>(password);
  device.bComNo = static_cast<BYTE>(items.next().number(4));
  device.PFstart = word();
  device.wInputEventCode = word();
  device.wOutputEventCode = word();
  device.dStatisticsDurrationTime = 60.0 * items.next().number();
  device.m_iHeartCommandDurationTime = items.next().number();
  device.m_szTemplateName = text(model);
  return true;
}

}  // namespace qzmodbus

void QzModbusReadProtocolConfig(int commid, char* configbuf, int len) {
  using namespace qzmodbus;
  if (!IsVeloxPtr(commid)) return;
  ConsolePrint("sizeof(u_32) = %d\n", 4);
  ConsolePrint("sizeof(QZMODBUSPORTPARAM) = %d\n", static_cast<int>(sizeof(QZMODBUSPORTPARAM)));
  auto port = building::NewPort<QZMODBUSPORTPARAM>(commid, kMember, kLongestFrame);
  if (!port) return;
  port->setPoints.reserve(SioParam[commid].m_psVelox->AoCtrlNum + 1);
  kit::Items items = kit::Items::Protocol(configbuf, len);
  building::ReadPortItems(items, *port);
  port->cycle.busyRest = port->cycle.roll.offline;
  const kit::Item framing = items.next();
  port->bTcpHead = !framing || framing.number() == 1;
  for (int devices = items.next().number(); devices > 0 && items.more(); --devices)
    port->devices.push_back(
        {.m_u8DevAddr = static_cast<WORD>(items.next().number()), .m_szDeviceType = "standard"});
  const kit::ByteOrder order = building::OrderOf(items.next());
  const std::string_view name = items.next().cut(kName);
  for (Device& device : port->devices) {
    device.m_iHILOProcess = order;
    device.m_szTemplateName = name;
  }
  building::Install(commid, std::move(port));
}

void QzModbusReadConfig(int commid) {
  using namespace qzmodbus;
  QZMODBUSPORTPARAM* port = PortOf(commid);
  if (port == nullptr || port->devices.empty()) return;
  building::FindModels(commid, *port);
  const auto map = WithPlainRegisters(OnlyRead(*building::GetDevParamFromTemplateFile(
      commid, port->devices.front().m_szTemplateName, kSections, {.types = "fli"})));
  for (int i = 0; i < port->size(); ++i) {
    port->devices[i].map = map;
    building::AddControls(commid, *port, i, i > 0);
    if (i > 0) DebugPrint("QzModbusInitInfoFromDevParam---------");
  }
  building::CalcStartPnt(*port, SioParam[commid].m_psVelox->DiNum / port->size());
  building::ExtendLastStates(commid, *port, ReachOfStates);
  building::LogStrayControls(commid, *port);
}
