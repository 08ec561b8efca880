// Messages between the front end and its hosts. On the wire, both ways:
//
//     EB 90 EB 90 EB 90 type(1) port(1) length(2) data [sum(2)]      little-endian
//
// The sum, over the data, is there when the host's status asks for it; the length counts it.
#pragma once

#include <cstdio>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/types.h"

enum HOST_MESSAGE : WORD {
  MSG_HOST_STATUS = 21,  // which host is the main one
  MSG_TIME = 44,
  MSG_AI_CHANGE_WORD = 49,
  MSG_DI_CHANGE = 50,
  MSG_PI_CHANGE = 51,
  MSG_SOE = 52,
  MSG_CONTROL = 53,   // down: a control; up: how it ended
  MSG_AI_VALUE = 54,  // engineering values
  MSG_PI_VALUE = 55,
  MSG_INTERLOCK = 61,
  MSG_INTERLOCK_REPLY = 62,
  MSG_ALL_AI_WORD = 64,
  MSG_ALL_DI = 65,
  MSG_ALL_PI = 66,
  MSG_AI_CHANGE = 69,
  MSG_ALL_AI = 70,
  MSG_SOA = 71,
  MSG_SOE_DATED = 81,
  MSG_PORT_STATUS = 132,
  MSG_SET_POINT = 133,
  MSG_QUERY = 134,
  MSG_DIGITAL_OUTPUT = 135,
  MSG_SWITCH_TEXT = 171,
  MSG_NAMEPLATE = 239,
  MSG_LINK_ACTIVE = 240,
};

struct HOSTMSG {
  WORD MsgType;
  WORD PortNumber;  // the port's SendHostPort, 0 for the link itself; one byte on the wire
  WORD MsgLen;
  WORD EMsgLen;  // always 0
  BYTE MsgData[kRingBytes];
};

// The message's length when it was queued, else 0. `len` is how many data bytes the caller
// answers for. A host hears ordinary messages once it has announced its status; insertflag 1
// doesn't wait for that.
int SendDataToHostSendBuf(int host, const HOSTMSG* msg, int len, int insertflag);
void SendDataToAllHostSendBuf(const HOSTMSG* msg, int len);
void SendToHosts(WORD type, int hostport, const ByteWriter& data);  // makes the message, too
void SendEventsToHost(int host);                                    // those that have waited for it
void ForgetHost(int host);  // all that waits for it, and what has come from it
// Before its socket is closed, which knows what the host has got: its other events wait on.
void ClearSendBuffer(int host);
void ClearRecvBuffer(int host);
bool IsHostDataWaiting(int host);
// One send of all that waits; false when the link must be closed.
bool SendHostSendBuf(int host);

// Reads once and handles every whole message; 0 when the link must be closed.
int ReadDataFormHost(int host);

// Copies for the tool's sessions that watch a link: host A, host B, the ping.
inline constexpr int kPingWatch = 2;
void WatchHostLink(int link, WORD type, const void* bytes, int len);

// What happens on the link, for the tool and the running log.
#define TELL_LINK(format, ...)                                 \
  do {                                                         \
    char text_[512];                                           \
    std::snprintf(text_, sizeof text_, format, ##__VA_ARGS__); \
    UdpSendDebug(text_, kDebugSystem);                         \
    VLOG("%s: %s", __func__, text_);                           \
  } while (0)
