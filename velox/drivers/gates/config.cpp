// A port's protocol text: 16 items and 18 for each gate, or with turnstiles 18 and 30. A choice is
// configured by its place in the tool's list, from 0.
#include "drivers/gates/config.h"

#include <algorithm>
#include <fstream>

#include "base/log.h"
#include "base/paths.h"
#include "device/paramstore.h"
#include "driverkit/setup/items.h"
#include "drivers/gates/gates.h"

// clang-format off
#define GATE_HELP \
  "装置状态输入厂站端口号=0", "装置状态输入厂站起始点号=0", "离线重试时间=180", \
  "判断装置离线时间=120", "透传对等端口=0", "通讯栈类型=1-HTTP+JSON, =2-TCP", "心跳周期=60", \
  "区域编号=00000", "区域类型=1-工地，=2-受纳场", "综合网关编号=GW0001", \
  "主机域名或IP地址=platform.example", "装置数量=1", "闸机编号=G0001", \
  "闸机类型=1-进场闸机，2-出厂闸机"
// clang-format on
const char* const gpStrCpsbConfigInfo[] = {"*******Cpsb规约开始*******", GATE_HELP,
                                           "*******Cpsb规约结束*******", ""};
const char* const gpStrCpsbSmzzjConfigInfo[] = {"*******CpsbSmzzj规约开始*******", GATE_HELP,
                                                "*******CpsbSmzzj规约结束*******", ""};

namespace gates {
namespace {

constexpr int kMostGates = 1024;

// Where the text has ended, a field keeps what it had.
class Walk {
 public:
  explicit Walk(kit::Items items) : items_(items) {}
  kit::Items& items() { return items_; }

  void text(std::string& field, std::size_t most) {
    if (const kit::Item item = items_.next()) field = kit::Trimmed(item.cut(most));
  }
  void number(int& field, int plus = 0, int whenEmpty = 0) {
    if (const kit::Item item = items_.next()) field = Sum(item.number(whenEmpty), plus);
  }
  void digits(int& field, int plus = 0) {
    if (const kit::Item item = items_.next()) field = Sum(item.digits(), plus);
  }
  void seconds(double& field, double whenEmpty = 0) {
    if (const kit::Item item = items_.next()) field = item.decimal(whenEmpty);
  }

 private:
  static int Sum(std::int64_t value, int plus) { return static_cast<int>(value + plus); }
  kit::Items items_;
};

void ReadVehicle(Walk& walk, Vehicle& vehicle) {
  walk.text(vehicle.recordId, 63);
  walk.text(vehicle.plate, 63);
  walk.digits(vehicle.plateColor, 1);
  if (vehicle.plateColor > 3) vehicle.plateColor = 9;
  walk.digits(vehicle.liftType, 1);
  walk.text(vehicle.time, 31);
  walk.digits(vehicle.imageType, 1);
  walk.text(vehicle.imageName, 259);
}

void ReadPerson(Walk& walk, Person& person) {
  walk.text(person.recordId, 63);
  walk.digits(person.type);
  walk.text(person.id, 63);
  walk.text(person.name, 31);
  walk.digits(person.direction);
  walk.text(person.time, 31);
  walk.digits(person.imageType, 3);
  walk.text(person.imageName, 259);
}

void ReadGate(Walk& walk, bool turnstiles, Gate& gate) {
  for (int lane = kEntry; lane <= (turnstiles ? kPersonExit : kExit); ++lane) {
    walk.text(gate.number[lane], 32);
    walk.number(gate.type[lane], lane < kPersonEntry ? 1 : 3);
  }
  for (Vehicle& vehicle : gate.vehicle) ReadVehicle(walk, vehicle);
  if (turnstiles) ReadPerson(walk, gate.person);
}

void ReadPort(Walk& walk, Port& port) {
  walk.number(port.iPortOfDevStatus, -1);
  walk.number(port.iPntOfDevStatus, -1);
  walk.seconds(port.m_iRetryTimeOffline, 180);
  walk.seconds(port.dofflinetime, 120);
  if (port.dofflinetime < 5) port.dofflinetime = 30;
  port.m_iPeerPortNo = std::max(walk.items().next().number(), 0) - 1;
  port.m_szHostAddress = walk.items().next().cut(31);
  walk.number(port.m_iCommStackType);
  walk.seconds(port.m_dGetSecretKeyTimeDurration);
  walk.seconds(port.m_dHeartDuration);
  walk.seconds(port.m_dIncomeDataTimeDurration);
  walk.seconds(port.m_dOutcomeDataTimeDurration);
  if (port.smzzj) walk.seconds(port.m_dInAndOutPersonTimeDurration);
  walk.text(port.m_szRegionNo, 63);
  walk.items().skip(1);  // the gateway's number: the board's own takes its place
  walk.number(port.m_iRegionType, 1);
  walk.text(port.m_szInterfaceName, 63);
  if (port.smzzj) walk.number(port.m_iVersion, 0, 1);
  port.gates.resize(std::clamp(walk.items().next().number(), 0, kMostGates));
  walk.items().freeText();
  for (Gate& gate : port.gates) ReadGate(walk, port.smzzj, gate);
}

std::string BoardIdentity(int most) {
  std::string text(most + 1, 0);
  if (std::ifstream file{FilePath(paths::kBoardIdentity)})
    file.read(text.data(), most);
  else
    read_equipment_sn(text.data(), most);
  text.resize(text.find_first_of("\r\n\0", 0, 3));
  return std::string(kit::Trimmed(text));
}

}  // namespace

void ReadProtocolText(Port& port, const char* text, int len) {
  Walk walk(kit::Items::Protocol(text, len));
  if (walk.items().rest().empty())
    return ConsolePrint("leave %sReadProtocolConfig2\n", port.name());
  ReadPort(walk, port);
  port.m_szIOTGateNo = BoardIdentity(port.smzzj ? 65 : 64);
  ConsolePrint("%sReadProtocolConfig: pPortParam->m_szIOTGateNo = %s\n", port.name(),
               port.m_szIOTGateNo.c_str());
}

void ReadDefaultKey(Port& port) {
  std::ifstream(FilePath(paths::kGateSigningKey)) >> port.defaultKey;
  port.defaultKey = port.defaultKey.substr(0, 63);
  if (port.defaultKey.empty() && port.m_iVersion == 1)
    VLOG("port %d: %s has no key, so no gate's status will be believed\n", port.commid + 1,
         paths::kGateSigningKey);
}

}  // namespace gates
