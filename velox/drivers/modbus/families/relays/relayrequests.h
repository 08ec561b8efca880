// Requests of protection relays that are more than a register and a count, and what the relays
// keep to know which of their events to ask for.
#pragma once

#include <cstdint>
#include <string>

#include "drivers/modbus/master/requests.h"

inline constexpr BYTE kLastGeFunction = 20;  // GE relays are sent no higher one

// GE relays count their events. Those that were there before the first count are nobody's news.
// But a unit that takes over looks through the last ones: what has stopped its twin may have
// tripped a breaker, too, and only the twin would have told it. What it has read itself before
// isn't read again.
class FirstCount {
 public:
  static constexpr int kBehindTwin = 17;  // events

  void lookForTwin();  // on every tick
  // The relay has told its count. False: this is the first one, which take() wants.
  bool isOver(std::int64_t total);
  // How many of its events were read, or needn't be.
  std::int64_t take(std::int64_t total, std::int64_t read);
  bool hasTwinTold(int commid, std::int64_t number, const DAY_TIME& time) const;

 private:
  bool over_ = false;
  bool looksBack_ = false;   // not before the first count, unless the twin was in charge
  std::int64_t before_ = 0;  // events that were there
};

// gel90: events are files that are asked for by name. Both lines of a pair know its counts.
struct L90COUNTS {
  std::int64_t m_iEventNum = 0;  // that the relay still holds
  std::int64_t m_iAlreadyReadEventNum = 0;
  std::int64_t m_iTotalEventNum = 0;  // since its log was cleared
  FirstCount first;
  bool full = false;  // its log is cleared as soon as all of it is read
};
struct DEVL90CFG {
  enum TRANSFER { kNone = 0, kEvents = 1, kRecord = 3 };

  std::string m_szRemain;  // the line that the last block of events broke off
  TRANSFER m_iL90FileTransferFlag = kNone;
  DWORD position = 0;  // of the file's next block
  double moved = 0;    // when the transfer got on last
  double busy = 0;     // when the relay was busy first since then
};

// gelps: events are read as a range of registers.
struct DEVLPSCFG {
  int m_iEventCount = 0;
  int m_iLPSEventStartRegAddr = -1;  // the next to read; below 0: the first one
  BYTE m_bLastEventCode[12] = {};
  BYTE m_bNewEventCode[12] = {};
};

// A text as registers: their number, the bytes, the characters and a filling zero.
void PutName(ByteWriter& body, WORD address, std::string_view name);

// Rows of the family table.
ModbusRequest ModbusLowFirstRequest;
ModbusRequest ModbusL90FirstRequest;
ModbusRequest ModbusLPSRequest;
ModbusRequest ModbusEPM5800MFirstRequest;

bool ModbusL90Bytes(BYTE group, kit::Bytes data, ByteWriter& frame);
bool ModbusNoBytes(BYTE group, kit::Bytes data, ByteWriter& frame);
