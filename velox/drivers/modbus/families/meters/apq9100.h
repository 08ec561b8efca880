// The power-quality meter apq9100: its settings are points of the port that stations read and
// write, and its disturbance records are numbered on from the last one that was kept.
#pragma once

#include "drivers/modbus/families/meters/meterrequests.h"
#include "drivers/modbus/master/values.h"

inline constexpr int kApq9100 = 140;  // its family

struct APQ9100WAVECFG {
  BYTE Apq9100CurrentFixGroupNo = 0;  // the group of settings that the meter works with, from 0
  int m_uFaultWaveNo = 0;             // the last record's number

  // Its settings on their way, one block after the other.
  struct TRANSFER {
    int operation = 0;  // of the station that waits for the end; 0: nobody does
    BYTE group = 0;     // of the port's settings
    int block = 0;      // the one that the meter works on
  } transfer;

  // Which record is being read, and how far.
  int m_uReadStepFlag = 0;
  int m_uParamCurrentNo = 0;
  int m_uRecordCurrentNo = 0;
};

// Rows of the family table.
ModbusRequest ModbusAPQ9100Request;
void ModbusAPQ9100Prepare(int commid, MODBUSPORTPARAM& port, int device);
// Settings that were read become points; blocks that were written are followed by the next.
void ModbusAPQ9100Settings(int commid, MODBUSPORTPARAM& port, int device);
void ModbusAPQ9100Written(int commid, MODBUSPORTPARAM& port, int device);
void ModbusAPQ9100Refused(int commid, MODBUSPORTPARAM& port, int device);

void TendApq9100(int commid, MODBUSPORTPARAM& port, int device);
// The meter is back, and gets the settings that it had.
void RestoreApq9100Settings(int commid, MODBUSPORTPARAM& port, int device);
// Whoever asked for a write operation hears when the device didn't carry it out in time.
void EndLateWriteOperation(int commid, MODBUSPORTPARAM& port);

// The number of the newest record that carries the name, 0 when there is none. Of more than
// 2000 records the oldest is deleted.
int GetAndJudgeFaultWaveNoFromFaultWaveFileName(const std::string& iec61850ldevicename);
