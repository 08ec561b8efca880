// Requests of protection relays whose disturbance records and events are read in steps. The
// reply handlers of a family move its steps on; here stands what each step asks for.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "drivers/modbus/families/meters/meterrequests.h"
#include "drivers/modbus/families/relays/records.h"

// gel90, gef650: records are files that are asked for by name.
struct GEWAVECFG {
  enum STEP { kStart = 0, kIdle = 1, kNaming = 2, kBlocks = 3, kBrokenOff = 5 };

  int m_iReadingRecNo = 0;
  int m_uReadStepFlag = kStart;
  std::string m_szFileType;
  int m_iWaittingRecNo = 0;  // asked for while the event file was being read
  int m_iAlreadyRecNo = 0;
  int m_iOsciNum = 0;  // the newest record
  int m_iOsciAvailableNum = 0;
  BYTE m_iExchangeTimes = 0;  // counts the frames of a file
  DAY_TIME m_LastClsTime{};   // when the relay's records were cleared

  bool holds(int number) const {
    return number > m_iOsciNum - m_iOsciAvailableNum && number <= m_iOsciNum;
  }
};

// sepam
struct MERLINGERINWAVECFG {
  enum STEP { kStart = 0, kWaiting = 1, kChosen = 2, kBlocks = 3, kComplete = 4, kRetry = 5 };
  static constexpr int kAnyExchange = -1;

  int m_uReadStepFlag = kStart;
  DWORD m_uCfgLength = 0;
  DWORD m_uDatLength = 0;
  DWORD m_uMaxRecordNum = 2;
  WORD listRegisters = 0;  // 0: as the template says
  RECORDTIME last;         // the newest record that was read or passed over
  RECORDTIME reading;
  RECORDTIME ordered;                   // by the host
  int m_iExchangeTimes = kAnyExchange;  // of the next block
  DWORD m_uReadAllLen = 0;
  double moved = 0;             // when the last block came
  double busy = 0;              // when the relay was busy first since then
  bool m_uAutoCallWave = true;  // new records are fetched, not only noted
};

// MiCOM P13x, P63x
struct ALSTOMpx3xWAVECFG {
  enum STEP { kStatus, kList, kHeader, kPages, kIndex, kConfirm };

  WORD m_uChannel1RegAddr = 0;
  WORD m_uChannelNo = 0;
  WORD m_uCurPageRegAddr = 0;
  WORD m_uCurPageDataNum = 0;
  int m_uReadStepFlag = kStatus;
  WORD m_uChannelNum = 0;
  WORD m_uDataNumOfBlock = 0;  // samples of a page
  WORD m_uLastSampleDataRegAddr = 0;
  WORD m_uLastSampleDataNum = 0;
};

// MiCOM P14x and its kin
struct ALSTOMpx4xWAVECFG {
  int m_uReadStepFlag = 0;
  BYTE m_uCurReadDataNum = 0;
  WORD m_uDataStatus = 0;
  DAY_TIME m_uReadDateTime{};  // when the transfer began
  bool dataFile = false;       // the configuration is through
  WORD uMsgNo = 0;             // counts the frames of a file
};

// MiCOM P12x and its kin
struct ALSTOMpx2xWAVECFG {
  enum STEP { kStatus, kList, kHeader, kPages };
  static constexpr std::size_t kSlots = 5;

  WORD m_uCurrentRecordNo = 0;
  WORD m_uFaultRecordNo[kSlots] = {};
  WORD m_uChannelNo = 0;
  WORD m_uCurPageNo = 0;
  WORD m_uCurPageDataNo = 0;
  WORD m_uCurPageDataNum = 0;
  int m_uReadStepFlag = kStatus;
  WORD m_uCurReadDataNum = 0;  // samples of the channel that are still to read
  std::array<RECORDTIME, kSlots> times{};
  std::array<bool, kSlots> wanted{};
  std::vector<RECORDTIME> delivered;  // of the listed records, those that the host has got
  struct REFUSAL {
    RECORDTIME record;
    double since;
  };
  std::vector<REFUSAL> refused;  // by the relay; they are tried again after a while
};

// What MiCOM relays keep about their events.
struct DEVALSTOMCFG {
  int m_iEventFlag = 0;         // 1: the relay's event mode is known
  int m_iAutoProcessEvent = 0;  // it acknowledges its events itself
  int m_iEventStep = 0;         // the index of the last event request
  int m_iCheckTimeFlag = 0;     // it has acknowledged a clock setting
};

// The name of its template says whether a MiCOM relay hands out its records uncompressed.
bool IsCompressed(const MODBUSDEVDEF& relay);

ModbusRequest ModbusL90Request;
ModbusRequest ModbusF650Request;
ModbusRequest ModbusMerlinGerinRequest;
ModbusRequest ModbusABBRequest;
ModbusRequest ModbusALSTOMRequest;
ModbusRequest ModbusALSTOM143Request;
ModbusRequest ModbusALSTOM127Request;
ModbusRequest ModbusGE469Request;  // and ge750, ge369, sr345
ModbusRequest ModbusPR500URequest;
ModbusRequest ModbusEPM5800MRequest;
