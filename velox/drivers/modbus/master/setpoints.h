// Set points on their way to a device's registers. Each builder is a family's own; most
// devices take the default one.
#pragma once

#include "driverkit/controls.h"

struct MODBUSPORTPARAM;

void MakeDefaultAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
void MakePBMGMBSAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
void MakeKNGI900AoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
void MakeGfInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
void MakeSmartShineAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
void MakeNanriInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order);
