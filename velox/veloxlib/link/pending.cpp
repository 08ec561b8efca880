// Stand-ins for services that are still being written. Whoever writes one removes its
// line here.
#include "base/debugtext.h"
#include "link/tcphost.h"
#include "link/tcpset.h"
#include "link/udpping.h"
#include "link/udpset.h"
#include "link/upgrade.h"

void CreatUdpSetSock() {}
void CloseUdpSetSock() {}
void ByPassRecvData(int commid, unsigned char* buf, int len) {
  for (int session = 0; session < 6; ++session)
    FillUdpSetBuf(static_cast<BYTE>(commid), kWatchReceived, buf, len, session, 0);
}

void tcpset_init_socket() {}
void TcpSetCommProcess() {}
void TcpsetRecvDataProcess() {}

BOOL InitHostWSAStartup() { return TRUE; }
void TcpHostTimer() {}
void CloseHost() {}
void SendPortStatusToHost(int) {}

double dSendPingTime;
void UdpPingTimer() {}
void UdpPingClose() {}

void init_sem_update() {}
void clear_shm_update_flag() {}
