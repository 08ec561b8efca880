// The ping between the two front ends of a redundant pair, which decides who sends: polls
// the devices, obeys the hosts and reports to them.
//
// udpping.cpp       sockets and datagrams
// udppingright.cpp  the rule
#pragma once

#include "base/types.h"

class PollSet;

extern double dSendPingTime;  // when this process started; the ping carries it

void UdpPingTimer();  // every 0.5 s
void UdpPingClose();
BOOL UdpPingInit();  // opens what isn't open; TRUE when it can listen
void AddUdpPingFdToSet(PollSet& set);
void UdpPingCommProcess(const PollSet& set);
// Datagrams of the other front end and of the hosts; `sender` has the first octet high.
void UdpPingReaddata(DWORD sender, const BYTE* data, int len);

// True once, when this unit was cut off from the network and has taken over the devices there anew.
bool IsBackFromCut();

// Asks the pair to change places.
void UdpPingSwitch();
// Tells the tool and the hosts that unit `node` gained or lost the right, and why.
void SwitchDebugPrintMessage(int own, int node, int oldflag, int newflag, const char* reason);
