// How templates list the settings of their devices: each function reads a line of a SETTING block
// for the families whose rows name it.
#pragma once

#include "drivers/modbus/template.h"

// How many settings each CPU has, then runs of settings: register, format, registers, factor,
// delta, how many in a row.
void InitFixAlstomConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
// The same with the maker's names for the formats: register, name, factor, how many in a row.
void InitFixL90LPSConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
WORD ModbusL90RegNumFromDataType(int datatype);      // registers of a value
std::string_view ModbusL90FormatName(int datatype);  // "F001"; "END" behind the last
// A line for each CPU: how many settings, and the function code of their registers.
void InitFixNumMerlinGerinConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
// One line: how many settings each CPU has.
void InitFixNumTop9xxx_hConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
// A line for each CPU: register, format (1: sixteen switches a register), registers.
void InitFixSKKConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);

// A setting with a register of its own: function code, register, and the pause in ms that the
// device needs after a write.
void InitFixPBMGMBSConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
// Of a mimic board: how many points are summed for each of its values.
void ParseModbusMapCmdCfg(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line);
