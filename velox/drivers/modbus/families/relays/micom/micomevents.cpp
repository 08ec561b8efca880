// Events and fault records of MiCOM relays: the status says that one waits, its record is read,
// and the relay is told to go on to the next, unless it does so by itself.
#include "base/log.h"
#include "base/text/format.h"
#include "driverkit/line/checksum.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/recordrequests.h"
#include "drivers/modbus/master/eventrecords.h"

namespace {

constexpr BYTE kEventWaits = 0x04, kFaultWaits = 0x20;  // in the status
constexpr BYTE kEvent = 0, kFault = 1;                  // requests of PECMD and PECLSCMD
constexpr std::size_t kEventReply = 23;
constexpr std::size_t kBeforeAcknowledgement = 16;           // bytes of its record
constexpr int kEventPoints = 0x3600, kFaultPoints = 0x3E00;  // their m_u8Fun in the P12x line

void ReadEventMode(const RelayReply& reply, MODBUSDEVDEF& relay) {
  auto& mode = relay.own<DEVALSTOMCFG>();
  if (mode.m_iEventFlag != 0 || reply.function() != 3) return;
  mode.m_iAutoProcessEvent = reply.byte(3) >> 4 & 1;
  mode.m_iEventFlag = 1;
}

void Acknowledge(int commid, MODBUSPORTPARAM& port, int device, BYTE what) {
  MODBUSDEVDEF& relay = port.devices[device];
  if (relay.own<DEVALSTOMCFG>().m_iAutoProcessEvent != 0) return;
  if (what == kEvent)
    MakeModbusCommand4(commid, GROUP_PECLS, static_cast<BYTE>(relay.m_u8DevAddr), kit::kCommand);
  else
    AskModbus(commid, port, device, GROUP_PECLS, kit::kCommand, what);
}

void Trace(int commid, int device, const char* what, int line) {
  ConsolePrint("commid=%d,iDevNo=%d %s.%d \n", commid + 1, device + 1, what, line);
}

// --- the P12x line ----------------------------------------------------------------------

// Events that are on with some bits of their status word only.
struct EVENTBITS {
  WORD code;
  WORD bits;
  BYTE type = 0;
};
constexpr EVENTBITS kP127Bits[] = {{35, 0x0002},  {51, 0x0002},  {52, 0x0004},
                                   {53, 0x0008},  {54, 0x0010},  {155, 0x0040},
                                   {156, 0x0080}, {157, 0x0100}, {158, 0x0200}};
constexpr EVENTBITS kP12xBits[] = {{90, 0x00F0}, {91, 0x1000}, {92, 0x4000}, {93, 0x2000}};
// By the type that the template gives the point; code 0 stands for any.
constexpr EVENTBITS kV15Bits[] = {{0, 0x0040, 16},  {0, 0x004E, 17},  {17, 0x0001, 37},
                                  {35, 0x0002, 37}, {48, 0x8000, 38}, {55, 0x0020, 38},
                                  {56, 0x0040, 38}, {57, 0x0080, 38}, {51, 0x0002, 48},
                                  {52, 0x0004, 48}, {53, 0x0008, 48}, {54, 0x0010, 48}};

template <const auto& table>
bool IsOn(WORD code, WORD status, BYTE) {
  const auto* const row = std::ranges::find(table, code, &EVENTBITS::code);
  return (status & (row != std::end(table) ? row->bits : 0xFFFF)) != 0;
}

struct EVENTLAYOUT {
  std::size_t wordAt;    // the states of inputs or outputs
  std::size_t statusAt;  // the status word of a single event
  bool (*isOn)(WORD code, WORD status, BYTE type);
  bool clearsCodeZero = false;  // a record without an event is acknowledged, too
};
constexpr EVENTLAYOUT kP127{7, 7, IsOn<kP127Bits>};
constexpr EVENTLAYOUT kP127cn{5, 5, IsOn<kP127Bits>};
constexpr EVENTLAYOUT kP127V15{7, 5, FindAlstom127V15EventType};
constexpr EVENTLAYOUT kP12x{5, 5, IsOn<kP12xBits>, true};

enum OUTCOME { TOO_SHORT, NO_EVENT, NO_POINT, REPORTED };

// SOECMD reads its status, and not the event record itself.
bool AnnouncesEvents(const MODBUSDEVDEF& relay) {
  const kit::Request* status = relay.map->groups[GROUP_SOE].at(0);
  return status != nullptr && status->function == 7;
}

OUTCOME ReadEvent(int commid, MODBUSPORTPARAM& port, int device, const EVENTLAYOUT& layout) {
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  if (reply.length() < kEventReply) return TOO_SHORT;
  const WORD code = reply.word(3);
  // Where nothing has announced an event, one may have come behind a record without any: the
  // acknowledgement would remove it unread.
  const bool clears = code != 0 || (layout.clearsCodeZero && AnnouncesEvents(relay));
  if (clears && reply.word(19) == 0) Acknowledge(commid, port, device, kEvent);
  if (code == 0) return NO_EVENT;
  const DAY_TIME time = reply.time(12);
  if (code == relay.wInputEventCode || code == relay.wOutputEventCode) {
    for (int bit = 0; bit < 16; ++bit) {
      const auto is = [&](const DBINFO& p) {
        return p.m_u8Inf == code && p.m_u8ProvFun == bit + 1;
      };
      TakeEventBit(commid, relay, FindPoint(relay, is), (reply.word(layout.wordAt) >> bit & 1) != 0,
                   time);
    }
    return NO_EVENT;
  }
  const int point = FindPoint(relay, kEventPoints, code);
  if (point < 0) return NO_POINT;
  const BYTE type = relay.map->points[point].uReserve1;
  const bool on = layout.isOn(code, reply.word(layout.statusAt), type);
  // An acknowledged one stays until the next, which looks the same when the relay has no time.
  EVENTRECORDS records(commid, port, device, kBeforeAcknowledgement);
  for (kit::Bytes record; records.next(record);)
    if (reply.word(19) == 0 || !records.told(relay.di.at(point), on))
      ReportEvent(commid, relay, point, on, time);
  return REPORTED;
}

// The record ends with the word that says whether it was acknowledged.
OUTCOME ReadFault(int commid, MODBUSPORTPARAM& port, int device, std::size_t acknowledgedAt,
                  bool anyPoint) {
  const RelayReply reply(port);
  const MODBUSDEVDEF& relay = port.devices[device];
  if (!reply.holds(acknowledgedAt, 2)) return TOO_SHORT;
  const WORD code = reply.word(19);
  if (code == 0) return NO_EVENT;
  if (reply.word(acknowledgedAt) == 0) Acknowledge(commid, port, device, kFault);
  const int point = FindPoint(relay, [&](const DBINFO& p) {
    return p.m_u8Inf == code && (anyPoint || p.m_u8Fun == kFaultPoints);
  });
  if (point < 0) return NO_POINT;
  ReportBeginning(commid, relay, point, reply.time(6), NameOf(relay, point));
  return REPORTED;
}

// --- the P14x line ----------------------------------------------------------------------

bool IsStatusWord(const MODBUSDEVDEF& relay, WORD address) {
  const WORD words[] = {
      30725, 30723, 30011, 30013, 30015, 11025, relay.wInputEventCode, relay.wOutputEventCode};
  return std::ranges::count(words, address) != 0;
}

}  // namespace

void ModbusALSTOMSOEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  ReadEventMode(reply, port.devices[device]);
  if ((reply.byte(2) & kEventWaits) != 0)
    AskModbus(commid, port, device, GROUP_PE, kit::kCommand, kEvent);
}

void ModbusALSTOMPEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  const MODBUSDEVDEF& relay = port.devices[device];
  Trace(commid, device, "ALSTOM_ModbusPE start", __LINE__);
  if (reply.length() < kEventReply)
    return Trace(commid, device, "ALSTOM_ModbusPE too short", __LINE__);
  Acknowledge(commid, port, device, kEvent);
  const int point = FindPoint(relay, reply.byte(7), reply.byte(8));
  if (point < 0) return Trace(commid, device, "ALSTOM_ModbusPE no point", __LINE__);
  ReportEvent(commid, relay, point, reply.byte(6), reply.time(12));
  Trace(commid, device, "ALSTOM_ModbusPE end", __LINE__);
}

void ModbusALSTOM143SOEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  if ((RelayReply(port).byte(4) & kEventWaits) != 0)
    AskModbus(commid, port, device, GROUP_PE, kit::kCommand, 0);
}

// The first request selects the event, the second reads it.
void ModbusALSTOM143PEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  if (relay.own<DEVALSTOMCFG>().m_iEventStep == 0) {
    AskModbus(commid, port, device, GROUP_PE, kit::kCommand, 1);
    return;
  }
  if (reply.length() < 25) return Trace(commid, device, "ALSTOM_Modbus143PE too short", __LINE__);
  const DWORD value = reply.dword(13);
  const WORD address = reply.word(17);
  const int signal = reply.word(19) & 0x7FFF;
  DebugPrint(Format("commid:%d DevAddr=%d SOE:EventValue=%08X, Modbus Addr=%d, DDB=%d\n",
                    commid + 1, relay.m_u8DevAddr, value, address, signal)
                 .c_str());
  Acknowledge(commid, port, device, kEvent);

  const int year = reply.byte(10) << 8 | reply.byte(9);
  const bool states = IsStatusWord(relay, address);
  const DAY_TIME time =
      RelayTime(year + (states || year < 81 ? 2000 : 1900), reply.byte(8), reply.byte(7) & 0x1F,
                reply.byte(6) & 0x1F, reply.byte(5) & 0x3F, reply.byte(4) << 8 | reply.byte(3));
  if (!states) {
    const int point = FindPoint(relay, address, signal);
    if (point < 0) return Trace(commid, device, "ALSTOM_Modbus143PE no point", __LINE__);
    return ReportEvent(commid, relay, point, reply.byte(19) >> 7, time);
  }
  for (int bit = 0; bit < 32; ++bit) {
    const int point = FindPoint(relay, [&](const DBINFO& p) {
      return p.m_u8Inf == bit + 1 && (p.m_u8Fun == address + 30000 || p.m_u8Fun == address);
    });
    TakeEventBit(commid, relay, point, (value >> bit & 1) != 0, time);
  }
}

void ModbusALSTOM127SOEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  ReadEventMode(reply, port.devices[device]);
  const BYTE status = reply.byte(2);
  if ((status & (kEventWaits | kFaultWaits)) != 0)
    AskModbus(commid, port, device, GROUP_PE, kit::kCommand,
              (status & kEventWaits) != 0 ? kEvent : kFault);
}

void ModbusALSTOM127PEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const bool chinese = gDevType[port.devices[device].m_iTypeIdx].m_pDevType == "alstomp127cn";
  ReadEvent(commid, port, device, chinese ? kP127cn : kP127);
}

void ModbusALSTOM127V15PEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  ReadEvent(commid, port, device, kP127V15);
}

bool FindAlstom127V15EventType(WORD EventCode, WORD EventStatus, BYTE EventType) {
  return std::ranges::any_of(kV15Bits, [&](const EVENTBITS& row) {
    return row.type == EventType && (row.code == 0 || row.code == EventCode) &&
           (EventStatus & row.bits) != 0;
  });
}

void ModbusALSTOM127PEofFaultProcess(int commid, MODBUSPORTPARAM& port, int device) {
  ConsolePrint("commid=%d iDevNo=%d 127pEOFProcess.%d\n", commid + 1, device + 1, __LINE__);
  ReadFault(commid, port, device, 49, false);
}

void ModbusALSTOM12xPEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  static constexpr const char* kEnds[] = {nullptr, "ALSTOM_Modbus12xPE return 保护事件处理 0",
                                          "ALSTOM_Modbus12xPE return j>= m_iPntNum 保护事件处理 0",
                                          "ALSTOM_Modbus12xPE end 保护事件处理 0"};
  Trace(commid, device, "ALSTOM_Modbus12xPE start  0", __LINE__);
  if (const char* end = kEnds[ReadEvent(commid, port, device, kP12x)])
    Trace(commid, device, end, __LINE__);
}

void ModbusALSTOM12xPEofFaultProcess(int commid, MODBUSPORTPARAM& port, int device) {
  static constexpr const char* kEnds[] = {nullptr, "return inf=0", "j>=m_iPntNum return", "end "};
  if (const char* end = kEnds[ReadFault(commid, port, device, 31, true)])
    ConsolePrint("commid=%d,iDevNo=%d ALSTOM_Modbus12XPeofFault %s保护事件处理 1.%d\n", commid + 1,
                 device + 1, end, __LINE__);
}

void ModbusALSTOM127SendDataToMps(int commid, const MODBUSPORTPARAM& port, int device, BYTE flag) {
  constexpr DWORD kRawReply = 37;
  kit::ProtectMessage message(commid, kit::ProtectMessage::kEveryLink,
                              static_cast<DWORD>(port.devices[device].m_iProvAddr), kRawReply);
  message.body().u32le(static_cast<DWORD>(RelayReply(port).length() + 1)).u8(flag);
  message.body().bytes(port.reply).u16le(kit::ModbusCRC(port.reply));
  message.send();
}
