// The links to the two hosts above, A and B (0 and 1), each at one of two addresses. The
// front end connects, names itself, and reports once the host has said what it is.
//
// tcphost.cpp      connections: open, watch, close, and what is due every 0.5 s
// tcphostid.cpp    which unit of the pair this one is
// tcphostmsg.cpp   messages on the wire, both ways
// hostdata*.cpp    what the messages say
#pragma once

#include "base/types.h"
#include "records/frontend.h"

inline constexpr int kHosts = 2;
// Of the two hosts, or of the two front ends.
constexpr char LetterOf(int unit) { return unit == 0 ? 'A' : 'B'; }

// Why a host's socket is closed.
enum HOST_CLOSE {
  HOST_CLOSE_OTHER = 0,
  HOST_CLOSE_BY_HOST = 1,
  HOST_CLOSE_SILENT = 2,
  HOST_CLOSE_BY_US = 3,
  HOST_CLOSE_ERROR = 4,
};

BOOL InitHostWSAStartup();  // start, or restart
void TcpHostTimer();        // every 0.5 s
void CloseHost();
void LinkToHost();
void LinkOneHost(int host);
void CloseHostSocket(int sock, int reason);
void CheckFendHostLinkStatus();

// This unit's place in the pair, by its own addresses or else by its host name.
BOOL InitFendMsg();
bool FindOwnAddresses();  // looks until a card has one; true when that is news
void InitSetTcpIpAddr();
int FindFendIdx();
void FindCurrentFend();
FEND_DEF* GetFendMsgPtr();
TCP_LINK_DEF* GetHostLinkPtr();  // host A, then host B
// Addresses as numbers have the first octet in the high byte.
char* U32ToIPString(char* text, DWORD addr);  // 16 characters of room; "" for 0
DWORD IPStringToU32(const char* text);        // 0 for what is no address

// Which ports answer. flag 0: looks for silent lines and reports only when it found one;
// 1: reports.
void SendPortStatusToHost(int flag);
