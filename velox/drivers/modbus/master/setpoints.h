// Set points on their way to a device's registers. Each builder is a family's own; most
// devices take the default one. False: it isn't written.
#pragma once

#include "driverkit/controls/controls.h"

struct MODBUSPORTPARAM;

bool MakeDefaultAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakePBMGMBSAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeKNGI900AoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeGfInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeSmartShineAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
bool MakeNanriInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
