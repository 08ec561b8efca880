// Set points on their way to a device's registers. Each builder is a family's own; most
// devices take the default one. False: it isn't written.
#pragma once

#include "driverkit/controls/controls.h"

struct MODBUSPORTPARAM;
struct ModbusFamily;

bool MakeDefaultAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakePBMGMBSAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeKNGI900AoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeGfInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeSmartShineAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeNanriInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);

// How many an inverter of the family has, whatever its template lists. 0: it has those.
int OwnSetPoints(const ModbusFamily& family);
// Whether an order for one of an inverter's changes another one: where a template or the port's
// line lists fewer than the inverters have, those behind move.
bool ChangesAnother(int commid, const MODBUSPORTPARAM& port, int number);
