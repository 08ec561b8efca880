// Replies that a few device families lay out in their own way.
#pragma once

#include "drivers/modbus/master/values.h"

// kzq5000a: a byte of states, each the point that its template line numbers.
void ReadKZQ5000A(int commid, MODBUSPORTPARAM& port, int device);
// pc104g: five values, then the states of eight lines.
void ReadPc104g(int commid, MODBUSPORTPARAM& port, int device);
// nyd_ssd: eight inverted states and two values, whatever was asked.
void ReadNyd_ssd(int commid, MODBUSPORTPARAM& port, int device);
// ptms_01: a value and a mark in each register.
void PreparePtms_01(int commid, MODBUSPORTPARAM& port, int device);
void ReadPtms_01(int commid, MODBUSPORTPARAM& port, int device);
// eps: a word of six states, then the values.
void ReadEps(int commid, MODBUSPORTPARAM& port, int device);
// fmdx: records of a value and the times between which it stood.
void ReadFMDX(int commid, MODBUSPORTPARAM& port, int device);
// jx_wenkong: temperatures from -40 degrees on, and their tenths.
void ReadTemperatures(int commid, MODBUSPORTPARAM& port, int device);
// sf6_cg8000: hundredths and a sign.
void ReadSF6_CG8000(int commid, MODBUSPORTPARAM& port, int device);
// siemens_m: states that have registers of their own.
void ReadSimensStates(int commid, MODBUSPORTPARAM& port, int device);
// siemens_jufang: its parameters, then its values.
void ReadSimensJufang(int commid, MODBUSPORTPARAM& port, int device);
// MiCOM P24x: counters that are floats.
void ModbusALSTOM24xPiDataProcess(int commid, MODBUSPORTPARAM& port, int device);
