// The configuration tool's service over UDP, and what it takes from by-pass ports.
#pragma once

#include "base/types.h"

class PollSet;

void CreatUdpSetSock();  // every 0.5 s: own addresses, sessions, the by-pass lock, the socket
void CloseUdpSetSock();
void AddUdpSetFdToSet(PollSet& set);
void UdpSetCommProcess(const PollSet& set);

// TRUE for an address of this front end (first octet in the high byte).
BOOL CheckIsMySelftIpAddr(DWORD addr);

// The whole driver of a by-pass port: its bytes go to the tool's sessions as they came.
void ByPassRecvData(int commid, unsigned char* buf, int len);
