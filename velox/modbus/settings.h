// How the settings of a device are listed in its template: the lines of a SETTING block.
#pragma once

#include "modbus/template.h"

// Rows of the family table.
// Function code, register, and the pause in ms that the device needs after a write.
void InitFixPBMGMBSConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
// Of a mimic board: how many points are summed for each of its values.
void ParseModbusMapCmdCfg(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
