// SNAP7CLIENT: the memory of one S7 PLC becomes the port's points; controls set its bits, and set
// points are written and read back. The port has two connections, each with a thread that does the
// waiting: one for the reads that the Timer chooses, one for commands and the clock.
#pragma once

void Snap7_ClientYkYtProcess(int commid, unsigned char* buf, int len);
void Snap7_ClientSendSystemTime(int commid);
void Snap7_ClientAoCtrlProcess(int commid, unsigned char* buf, int len);
void Snap7_ClientExit(int commid);
