// A building's meter readings, every half hour, to an energy-monitoring platform. The driver table
// has no row for it: a program that wants it fills one with these.
#pragma once

extern const char* const gpStrEnergyReportConfigInfo[12];

void EnergyReportReadProtocolConfig(int commid, char* configbuf, int len);
void EnergyReportReadConfig(int commid);
void EnergyReportRecvData(int commid, unsigned char* buf, int len);
void EnergyReportTimer(int commid);
void EnergyReportYkYtProcess(int commid, unsigned char* buf, int len);
void EnergyReportSendSystemTime(int commid);
void EnergyReportExit(int commid);
