// QZMODBUS: a site's variant of the Modbus master.
#pragma once

extern const char* const gpStrQzModbusConfigInfo[];

void QzModbusReadProtocolConfig(int commid, char* configbuf, int len);
void QzModbusReadConfig(int commid);
void QzModbusYkYtProcess(int commid, unsigned char* buf, int len);
void QzModbusSendSystemTime(int commid);
// In no slot: no template section gives a set point its unit.
void QzModbusAoCtrlProcess(int commid, unsigned char* buf, int len);
