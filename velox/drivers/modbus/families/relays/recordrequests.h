// Requests of protection relays whose disturbance records and events are read in steps. The
// reply handlers of a family move its steps on; here stands what each step asks for.
#pragma once

#include <string>

#include "drivers/modbus/families/meters/meterrequests.h"

// gel90, gef650: records are files that are asked for by name.
struct GEWAVECFG {
  int m_iReadingRecNo = 0;
  int m_uReadStepFlag = 0;
  std::string m_szFileType;
};

// sepam
struct MERLINGERINWAVECFG {
  int m_uReadStepFlag = 0;
};

// MiCOM P13x, P63x
struct ALSTOMpx3xWAVECFG {
  WORD m_uChannel1RegAddr = 0;
  WORD m_uChannelNo = 0;
  WORD m_uCurPageRegAddr = 0;
  WORD m_uCurPageDataNum = 0;
  int m_uReadStepFlag = 0;
};

// MiCOM P14x and its kin
struct ALSTOMpx4xWAVECFG {
  int m_uReadStepFlag = 0;
  BYTE m_uCurReadDataNum = 0;
  WORD m_uDataStatus = 0;
};

// MiCOM P12x and its kin
struct ALSTOMpx2xWAVECFG {
  WORD m_uCurrentRecordNo = 0;
  WORD m_uFaultRecordNo[5] = {};
  WORD m_uChannelNo = 0;
  WORD m_uCurPageNo = 0;
  WORD m_uCurPageDataNo = 0;
  WORD m_uCurPageDataNum = 0;
  int m_uReadStepFlag = 0;
};

// What MiCOM relays keep about their events.
struct DEVALSTOMCFG {
  int m_iEventFlag = 0;         // 1: the relay's event mode is known
  int m_iAutoProcessEvent = 0;  // it acknowledges its events itself
  int m_iEventStep = 0;         // the index of the last event request
  int m_iCheckTimeFlag = 0;     // it has acknowledged a clock setting
};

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
