// Requests of meters and other devices that are more than a register and a count: rows of the
// family table. Requests of relays stand in relayrequests.h and recordrequests.h.
#pragma once

#include "drivers/modbus/master/requests.h"

ModbusRequest ModbusKZQ5000ARequest;
ModbusRequest ModbusPc104gRequest;
ModbusRequest ModbusSimensLedRequest;
ModbusRequest ModbusSzlyMnpRequest;
ModbusRequest ModbusDGT801Request;
ModbusRequest ModbusASR240Request;
ModbusRequest ModbusSM6000Request;
ModbusRequest ModbusRS301Request;
ModbusRequest ModbusWA37Request;
ModbusRequest ModbusPMK510Request;
ModbusRequest ModbusSimensJufangRequest;
ModbusRequest ModbusPmc518dFirstRequest;
ModbusRequest ModbusHYBWD3KRequest;
ModbusRequest ModbusGfInverterRequest;

// pmk510: where its next events stand. They are read when its status says that there are some.
struct PMK510EVENTS {
  int m_iReadPMK510Soe_Ptr = -1;
};

// siemens_jufang: twelve parameters are read before the values that they explain.
struct JUFANGPARAM {
  static constexpr int kParameters = 12;
  int m_iJufangParamStep = 0;
};

// What a panel shows: sixteen LEDs of one colour, sixteen LEDs, and a value with its decimals.
WORD ModbusSimensLedStatus(int commid, const MODBUSDEVDEF& panel, int iregNum, int redflag);
WORD GetModbusMnPData(int commid, const MODBUSDEVDEF& panel, int pntStart, bool leds);
