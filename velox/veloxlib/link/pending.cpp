// Stand-ins for services that are still being written. Whoever writes one removes its
// line here.
#include "link/tcphost.h"
#include "link/udpping.h"

BOOL InitHostWSAStartup() { return TRUE; }
void TcpHostTimer() {}
void CloseHost() {}
void SendPortStatusToHost(int) {}

double dSendPingTime;
void UdpPingTimer() {}
void UdpPingClose() {}
