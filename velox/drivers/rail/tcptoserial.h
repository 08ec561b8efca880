// A bridge for bytes: what one port receives, another one sends. No row of the driver table names
// these handlers; tests/process/feeders_gateway.cpp shows one.
#pragma once

extern const char* const gpStrtcptoserialConfigInfo[5];

void tcptoserialReadProtocolConfig(int commid, char* configbuf, int len);
void tcptoserialReadConfig(int commid);
void tcptoserialRecvData(int commid, unsigned char* buf, int len);
void tcptoserialTimer(int commid);
void tcptoserialYkYtProcess(int commid, unsigned char* buf, int len);
void tcptoserialSendSystemTime(int commid);
void tcptoserialExit(int commid);
void tcptoserialCloseSocket(int commid);
