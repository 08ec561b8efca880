// The sockets of network ports.
#pragma once

#include "records/ports.h"

// A NetType or ReceiveNetType that waits for connections.
constexpr bool IsServer(int kind) {
  return kind == NET_TCP_SERVER || kind == NET_TCP_SERVER_SHARED;
}

void OpenNetPort(int commid);
// closetype 0: closed by this side (errors included), 1: by the peer.
void CloseNetPort(int commid, int closetype, int retlen, int sockerrno, const char* filename,
                  int lineno);
void CloseNetListenPort(int commid);
void CloseOnePort(int commid);
// Grows when a connection of the port ends. What a driver still has for the old peer concerns
// the next one no more, and a timer may never see the port closed between the two.
unsigned EndedConnections(int commid);
bool HasPeerHungUp(int commid);  // it ended the last connection, and nobody has called since

// What the I/O pass does with a socket that is ready.
// A port keeps the client that it has, and others are refused at once: one that waited might say
// something that moves a breaker when nobody expects it any more.
void TcpAccept(int commid, int lisfds);
// Whose port it is among those that share a listener, as its line has it. 0: nobody's.
void NameCaller(int commid, DWORD address);
// Ports that show and switch the same have the same number.
void SetService(int commid, int service);
int ServiceOf(int commid);
// Where callers only tell something, the next one waits until the last has hung up, or has had so
// many seconds. 0: the port keeps its client.
void LetCallersTakeTurns(int commid, double seconds);
void NoteCallerSpeaks(int commid, int fds);  // one that no longer does makes room for the next
// A driver that tells each good frame may say so. There bytes alone keep nobody's place: one who
// speaks another protocol makes room like one who says nothing.
void JudgeCallersByFrames(int commid, bool byFrames);
void NoteGoodFrame(int commid);
BOOL TcpRecv(int commid, int fds);  // FALSE: nothing more to do with it in this pass
void TcpSend(int commid);           // on a port that isn't open yet, only opens it
void UdpRecv(int commid, int fds);
void UdpMultiCastRecv(int commid, int fds);
void UdpSend(int commid);

// 0 and the peer's hardware address, or -1 and every byte 0xFF.
int from_ipaddr_get_mac(int commid, DWORD netcommipaddr, void* mac, int maxmaclen);

// Ports that listen on the same number share one listener.
void CloseListener(int commid, int fd);
void ForgetListener(int fd);  // without closing it
