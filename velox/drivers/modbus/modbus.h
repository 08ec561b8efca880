// The MODBUS driver: on a collecting port a master for more than a hundred device families.
// These are its slots, which stand in several files; its row stands in modbus.cpp.
#pragma once

#include "records/commands.h"

extern const char* const gpStrModbusConfigInfo[];  // what the configuration items mean

void ModbusReadProtocolConfig(int commid, char* configbuf, int len);
void ModbusReadConfig(int commid);
void ModbusExit(int commid);
void ModbusReadGlobalConfig();

void ModbusRecvData(int commid, BYTE* buf, int len);
void ModbusTimer(int commid);
void ModbusSendSystemTime(int commid);

void ModbusYkYtProcess(int commid, BYTE* buf, int len);
void ModbusAoCtrlProcess(int commid, BYTE* buf, int len);
void ModbusDoCtrlProcess(int commid, BYTE* buf, int len);
void ModbusVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
void ModbusWriteOperationProcess(int commid, int writeoperation, int datavalue,
                                 int operationresult);
