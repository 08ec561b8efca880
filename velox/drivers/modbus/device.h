// A Modbus port and its devices: what the configuration says, what the line shows. The block
// belongs to the driver, made when the port's configuration is read, deleted at its exit.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <typeindex>
#include <utility>
#include <vector>

#include "driverkit/controls/chosen.h"
#include "driverkit/controls/underway.h"
#include "driverkit/devices/exchange.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/modbusline.h"
#include "driverkit/messages/protectmsg.h"
#include "driverkit/points/share.h"
#include "drivers/modbus/families/followups.h"
#include "drivers/modbus/master/busy.h"
#include "drivers/modbus/template.h"

struct ModbusFamily;
struct MODBUSCLOCK;

struct MODBUSDEVDEF {
  // The device line.
  WORD m_u8DevAddr = 0;  // replies are matched against all of it, its low byte is sent
  int m_iProvAddr = 0;   // the address that masters use for it
  std::string m_szDeviceType;
  std::string m_szTemplateName;
  std::string m_szDeviceName;
  kit::ByteOrder m_iHILOProcess = kit::ByteOrder::kLowFirst;
  int m_iRegBitNum = 0;              // digital points in a register
  bool m_bSoeEqualChangeDi = false;  // an event also sets the state of its point
  bool m_bDiSoeSet = false;          // MiCOM events set only the state
  BYTE u8CheckTimeMode = 0;          // 1: MiCOM P14x clock frames are written bytes inverted
  BYTE bProvAiByteCount = 0;         // masters read an analog value in 0: one, 1: two registers
  BYTE bProvPiByteCount = 0;         // masters read a counter in 0: one, 1: two, 2: four registers
  std::int16_t sPassWord = 0;
  std::string HilevelCode, LolevelCode;  // access codes of relays; never logged
  BYTE bComNo = 0;                       // in the frames of mimic boards
  WORD PFstart = 0;                      // first power-factor point of a pm800
  WORD wInputEventCode = 0;
  WORD wOutputEventCode = 0;
  double dStatisticsDurrationTime = 0;  // seconds
  int m_iHeartCommandDurationTime = 0;  // seconds between two heartbeats, 0: none
  int m_iJufangTupuDurationTime = 0;    // seconds between two spectra of partial discharges
  BYTE m_iJufangTupuJisuanFlag = 0;

  int m_iTypeIdx = -1;  // row of the model table
  const ModbusFamily* family = nullptr;
  std::shared_ptr<const MODBUSTEMPLATE> map;

  // Its points in the tables of the port. Requests count their points within these, and those of
  // counters from piRequests.
  kit::Share ai, di, pi;
  int piRequests = 0;
  kit::Share marks;      // analog points behind all these, of a family that has some
  kit::Share setPoints;  // in the port's table of them

  kit::DeviceWatch watch;
  int letter = 0;                             // its position in the port's send sequence
  std::array<int, kTemplateGroups> cursor{};  // the request of each group that is sent next
  int packet = 0;                             // the data packet that is asked for next
  FOLLOWUPS followUps;                        // what earlier replies left to be done

  // The control that it was given last.
  struct CONTROL {
    kit::Control order;
    BYTE mark = 0;  // of its frames: the answers to an earlier control aren't its own
  } control;
  kit::Chosen chosen;  // of a family that is selected by a write

  // Frames that write its settings carry this number. Whoever ordered those with another one has
  // heard that they failed, so they don't leave any more.
  BYTE settingsMark = 0;

  // What the pending command's protection host named last: it may leave out what stays the same.
  struct NAMED {
    BYTE cpu = 1;
    BYTE group = 0;              // of settings
    std::map<int, BYTE> groups;  // by the hosts' links
  } named;

  // What the handlers of its family keep about it beside all this, made when it is first
  // asked for: device.own<MyRelay>().lastEvent
  template <class State>
  State& own() {
    for (const auto& [type, state] : own_)
      if (type == typeid(State)) return *static_cast<State*>(state.get());
    own_.emplace_back(typeid(State), std::make_shared<State>());
    return *static_cast<State*>(own_.back().second.get());
  }

 private:
  std::vector<std::pair<std::type_index, std::shared_ptr<void>>> own_;
};

struct MODBUSPORTPARAM {
  std::vector<MODBUSDEVDEF> devices;
  int sMasterAddr = 0;
  bool m_iRecvSendData = false;   // the line returns every frame that is sent
  bool m_bSendBroadCast = false;  // clocks are set with one frame for all devices
  bool bTcpHead = true;           // frames carry a TCP header in place of the check sum

  kit::ControlUnits controls;
  kit::ControlsUnderWay underWay{GROUP_YK};
  kit::SetPointUnits setPoints;
  BusyDevices busy;
  std::vector<OUTPUTUNIT> outputs;

  // Where clock frames have the time, which is filled in when they leave. By the index of their
  // entries, from 1.
  struct CLOCKFRAME {
    const MODBUSCLOCK* clock = nullptr;
    std::size_t at = 0;
    WORD (*check)(kit::Bytes frame) = nullptr;  // over all before it

    bool operator==(const CLOCKFRAME&) const = default;
  };
  std::vector<CLOCKFRAME> clockFrames;

  kit::PollCycle cycle;
  kit::SendSequence sequence;
  kit::StateReport report;

  // The request on the line. Its reply is read by what was asked.
  struct PENDING {
    int device = 0;
    BYTE group = 0;
    BYTE index = 0;
    BYTE function = 0;
    WORD address = 0;  // of its first register
    WORD count = 0;    // of registers or bits, or the value, where the frame is a plain request
    kit::Shown shows;
    std::vector<BYTE> echo;  // the frame, on a line that returns it

    int request() const { return group << 8 | index; }
  } pending;
  kit::Exchange exchange;
  kit::LineEcho lineEcho;  // where m_iRecvSendData doesn't say so

  // The protection host's command that a relay of the port works on.
  struct PROTECTORDER {
    int link = -1;  // the port to answer; -1: none
    int device = 0;
    PROTECTCONTENTHEAD head{};
    double heard = 0;  // when it came, or the relay answered last
    BYTE group = 0;    // the request that it waits for, as in `pending`
    BYTE index = 0;
    int readBack = -1;    // the request that shows what the relay has taken of a write so far
    bool failed = false;  // the host has heard so
    double busy = 0;      // when the relay was too busy for that request
    struct WRITTEN {
      DWORD number = 0;
      float value = 0;
      // Before it is written, settings that share its register may have to be read; and behind
      // it, when the relay hasn't said whether it has taken it.
      enum STATE : BYTE { ORDERED, WAITS, TAKEN, DOUBTED } state = ORDERED;
    } written;  // the setting that it writes
  } protect;

  // On a forwarding port the port is the slave, of this master.
  kit::ModbusSlaveLine master;

  static constexpr std::size_t kLongestFrame = 16389;
  kit::Collector collector{kLongestFrame};
  // The reply that is being read: from the address on, without TCP header and check sum.
  kit::Bytes reply;
};

BOOL GetModbusPortParamPtr(int commid, MODBUSPORTPARAM** ppsPortParam);

// The first device with that address, or -1.
int FindModbusDevIdx(const MODBUSPORTPARAM& port, WORD u8DevAddr);
int FindModbusDevFromProvAddr(const MODBUSPORTPARAM& port, int iProvAddr);
// What the IEC 61850 side calls the port's devices, in their order.
std::vector<std::string_view> LogicalDeviceNames(int commid);
int FindModbusDevIdxByLDeviceName(int commid, const MODBUSPORTPARAM& port, std::string_view ldname);
