/*
 * Turns replies of three kinds of feeder relays into events, states and values of their points.
 * Each handler reads the reply that the port holds and finds the relay by its place in the port's
 * devices. ABB needs two steps: the answer that announces an event queues a request, and the reply
 * to that one is reported. HLT FM100-2 sends whole lists of records, and SEL-551 sends registers,
 * which can be placed only with the request that they answer.
 */
#include "drivers/modbus/families/relays/feeders.h"

#include "base/log.h"
#include "drivers/modbus/families/relays/relaysettings.h"
#include "drivers/modbus/families/relays/reply.h"
#include "drivers/modbus/master/eventrecords.h"
#include "drivers/modbus/master/requests.h"

void ModbusABBSOEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  if (RelayReply(port).word(5) != 0) AskModbus(commid, port, device, GROUP_PE, kit::kCommand, 0);
}

void ModbusABBPEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  const MODBUSDEVDEF& relay = port.devices[device];
  // The time begins at byte 19, so a shorter reply is dropped before its fields are used.
  if (reply.length() < 29 || reply.byte(2) < 13) return;
  const int point = FindPoint(relay, reply.byte(6), reply.byte(10));
  DAY_TIME time = reply.time(19);
  // Only the low seven bits are the year: 0x95 gives 21 and so 2021.
  time.Year = static_cast<WORD>(2000 + (reply.byte(19) & 0x7F));
  if (point >= 0) ReportBeginning(commid, relay, point, time, NameOf(relay, point));
}

// Templates don't describe the settings of these relays, so the list is empty.
void ModbusABBprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int) {
  SettingsMessage answer(commid, port);
  answer.values(1, 1);
  FinishSettings(commid, port, answer, false);
}

// Each record: the point, its state, year of 2000 to second, and milliseconds.
void ModbusHLTFM100_2SOEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  // At most 200 bytes of records are taken. A length of 210 makes 21 records, and the whole reply
  // is dropped.
  constexpr std::size_t kRecord = 10, kMostRecords = 20;
  const RelayReply reply(port);
  const MODBUSDEVDEF& relay = port.devices[device];
  const std::size_t records = reply.byte(2) / kRecord;
  if (records > kMostRecords) {
    ConsolePrint("端口%d devaddr=%d SOE处理时，soe数据长度(%d)，soe数据包(%d)过大!!!\n", commid + 1,
                 relay.m_u8DevAddr, reply.byte(2), static_cast<int>(records));
    return;
  }
  // Functions 1 and 2 count single bits, others count registers: 3 registers of 16 bits make 48
  // points. If the template asks for no states this stays 0, and every record that isn't empty is
  // refused below.
  int points = 0;
  if (const kit::Request* states = relay.map->groups[GROUP_DI].at(0))
    points =
        states->count * (states->function == 1 || states->function == 2 ? 1 : relay.m_iRegBitNum);
  EVENTRECORDS list(commid, port, device, kRecord);
  for (kit::Bytes record; list.next(record);) {
    // An empty one is no event of point 0.
    if (std::ranges::count(record, 0) == kRecord) continue;
    if (record[0] >= points) {
      ConsolePrint("端口%d devaddr=%d SOE处理时，对象(%d) >= 遥信点数量(=%d)!!!\n", commid + 1,
                   relay.m_u8DevAddr, record[0], points);
      continue;
    }
    const int number = relay.di.at(record[0]);
    if (list.told(number, record[1] != 0)) continue;
    // Seconds and milliseconds go in as one number: second 7 with bytes 01 F4 gives 7500. The
    // remainder keeps a wrong value from running into later seconds. The point's number follows as
    // two bytes, the high one first.
    ReportEvent(commid, relay, record[0], record[1],
                RelayTime(2000 + record[2], record[3], record[4], record[5], record[6],
                          1000 * record[7] + (record[8] << 8 | record[9]) % 1000),
                {1, static_cast<BYTE>(number >> 8), static_cast<BYTE>(number)});
  }
}

void ModbusSel551ExceptionProcess(int commid, MODBUSPORTPARAM& port, int device) {
  static constexpr const char* kUnknown = "未知的错误类型";
  static constexpr const char* kReasons[] = {kUnknown,   "未知的功能码", "错误地址", "错误数据",
                                             "装置错误", kUnknown,       "装置忙"};
  const RelayReply reply(port);
  // An exception carries its function with the top bit set, so 0x83 is printed as 3. Codes above 6
  // have no text of their own.
  ConsolePrint("端口%d devaddr=%d <func=%d> %s。\n", commid + 1, port.devices[device].m_u8DevAddr,
               reply.function() & 0x7F,
               reply.byte(2) < std::size(kReasons) ? kReasons[reply.byte(2)] : kUnknown);
}

void ModbusSel551DiProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const MODBUSDEVDEF& relay = port.devices[device];
  const kit::Request* request = AnsweredRequest(port, device, GROUP_DI);
  if (request == nullptr) return;
  const RelayReply reply(port);
  const int registers = static_cast<int>(ReplyData(port).size() / 2);
  const auto& points = relay.map->points;
  for (int point = 0; point < static_cast<int>(points.size()); ++point) {
    // Here m_u8Fun holds the point's register. With a request from 100, register 102 is at 2 and
    // its word starts at byte 7. Points outside this reply are left alone.
    const int at = points[point].m_u8Fun - request->address;
    const int bit = points[point].m_u8Inf;
    if (at >= 0 && at < registers && bit < 16)
      ShowState(commid, relay, point, (reply.word(3 + 2 * at) >> bit & 1) != 0);
  }
}

void ModbusSel551AiProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const MODBUSDEVDEF& relay = port.devices[device];
  const kit::Request* request = AnsweredRequest(port, device, GROUP_AI);
  if (request == nullptr) return;
  ByteReader data(ReplyData(port));
  // A value takes two registers, so a request whose firstPoint is 10 starts at value 5. The shift
  // keeps the first register of each pair: 04 D2 00 00 gives 1234.
  for (int value = request->firstPoint / 2; data.left() >= 4 && value < relay.ai.count(); ++value)
    StoreRaw(commid, relay.ai.at(value), data.u32be() >> 16, 1);
}
