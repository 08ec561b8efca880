// What a device's replies left to be done: events to fetch one by one, selectors to set,
// access to renew. The reply handlers of its family set these flags and counters; the
// scheduler serves them before anything else when the device has its turn.
#pragma once

#include "base/types.h"

struct MODBUSPORTPARAM;

struct FOLLOWUPS {
  // Flags, in the order in which they are served.
  BYTE m_iReadF650EventFlag = 0;
  BYTE m_ige345SetSelectorFlag = 0;
  BYTE m_iReadGE345EventFlag = 0;
  BYTE m_ige469SetSelectorFlag = 0;
  BYTE m_iReadGE469EventFlag = 0;
  BYTE m_ige369SetSelectorFlag = 0;
  BYTE m_iReadGE369EventFlag = 0;
  BYTE m_iReadGE750EventFlag = 0;
  BYTE m_iSetSelectorFlag = 0;  // GE 750
  BYTE m_iGE_PR500USetSelectorFlag = 0;
  BYTE m_iGE_PR500UEventFlag = 0;
  BYTE m_iEPM5800MSetSelectorFlag = 0;
  BYTE m_iReadL90EventFlag = 0;
  BYTE m_iReadL90EventRangeFlag = 0;
  BYTE m_iReadSkkEventFlag = 0;
  BYTE m_iDvp364SoeFlag = 0;
  BYTE m_iDvp364FaultFlag = 0;
  BYTE m_iASR240SetSelectorFlag = 0;

  // Event numbers.
  int m_iGE345EventNum = 0, m_iGE345ReadEvent = 0;
  int m_iGE469EventNum = 0, m_iGE469ReadEvent = 0;
  int m_iGE369EventNum = 0, m_iGE369ReadEvent = 0;
  int m_iGE750EventNum = 0, m_iGEReadEvent = 0;
  int m_iSkkEventNum = 0, m_iSkkReadEvent = 0;
  int m_iEPM5800MReadSoeAddr = 0;
  int m_iEPM5800MReadSoeNum = 0;
  int m_iEPM5800MTotalNum = 0;  // blocks of events still to read
  int m_iEPM5800MSubNum = 0;    // events of the last one

  WORD heartbeat = 0;                  // zhongye: what it is told next
  BYTE Apq9100ReadDiWriteFixFlag = 0;  // how far an apq9100 is set up since it came back

  // When it has taken a request, or has refused or ignored one, its access code aside.
  double p44x_Served = 0, p44x_Refused = 0;
  int p44x_InRow = 0, p44x_Usual = 0;  // requests that it doesn't take: now, and with its code
  double p44x_Again = 0;  // seconds until it is told that again, if so; 0: it has never taken it
  int p44x_Wrong = 0;     // times in a row that it has refused it

  // When they were done last.
  double p44x_PasswdTimerCnt = 0;
  double pZhongYe_PasswdTimerCnt = 0;
  double pSiemensJufang_TupuTimerCnt = 0;
};

// Serves the first of them. False when nothing is left to be done.
bool AskFollowUp(int commid, MODBUSPORTPARAM& port, int device);

// The selector says which event a relay shows in its event registers.
void ModbusGE469SetSelector(int commid, int selector, const MODBUSPORTPARAM& port, int device);
void ModbusGE750SetSelector(int commid, int selector, const MODBUSPORTPARAM& port, int device);
void ModbusGESR345SetSelector(int commid, int selector, const MODBUSPORTPARAM& port, int device);
void makeModbusSKKFaultRecord(int commid, int selector, const MODBUSPORTPARAM& port, int device);
