// The front end's own network identity: addresses and MACs of its cards 0 to 3, from the
// live interfaces or, for a missing one, from the parameter store.
#pragma once

#include <string>

#include "base/types.h"

inline constexpr int kNetCards = 4;

// The first octet of the dotted form is in the high byte.
struct HOST_IP_ADDR {
  DWORD AllIpAddr[kNetCards];
  DWORD NetMaskIpAddr[kNetCards];
  DWORD BroadCastIpAddr[kNetCards];
  DWORD MainIpAddr[kNetCards];
  DWORD GatewayAddr[kNetCards];
};
extern HOST_IP_ADDR HostIpAddr;
extern char NetCardMacCode[kNetCards][6];

// eth0 to eth3. Where no interface is called so, the cards whose names begin with "en", in
// alphabetical order.
std::string NetCardName(int net);
void NetCardInit();
void NetCardUpdate();  // from cards that have got an address since, or another one
// 1 when every item asked for was had. Texts need 20 characters of room; any may be null.
int get_net_info(const char* szName, char* szIp, void* pMac, char* szMask, char* szGateway);
void WriteNetCardIpAddr();
void WriteNetMacCode();
int read_net_carrier_status(const char* szName, int* pStatus);  // 0, or -1 when unreadable
int get_nb_port_status();
BOOL CheckSamenessIpAddr(DWORD ip, int idx);
BOOL CheckIsFendIpAddr(DWORD addr);                    // configured for one of the two front ends
char* ConvULongToString(char* szBuf, DWORD netorder);  // 16 characters of room

// Putting the stored settings on the interfaces. The gateway's start scripts do that; the
// process itself doesn't.
int SetCurNetIpAddr();
int SDSSetIpAddr();
int ifconfig(int iNet, DWORD ip);
int ifconfig_setip(const char* szName, const char* szIp);
// Runs a program with the arguments up to a null. 0, or -1 with errno; after a wait errno
// is the program's exit status.
int execute(int iWait, const char* szPath, ...) __attribute__((sentinel));
