// Each delivery becomes one urgent command of the target port, whose own sender writes it. Two
// ports that name each other carry bytes both ways.
#include "drivers/rail/tcptoserial.h"

#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/line/frame.h"
#include "driverkit/setup/block.h"
#include "port/netport.h"
#include "port/portqueue.h"

const char* const gpStrtcptoserialConfigInfo[5] = {" ; ***** tcptoserial规约参数定义 *****", " ",
                                                   " ", "*******tcptoserial规约结束*******", ""};

namespace {

constexpr int kLongestDelivery = 8191;
constexpr WORD kPause = 20;  // ms between two of them
constexpr kit::SenderRules kRules{.countTimeouts = true};

struct tcptoserialPORTPARAM {
  int m_itcpport = 0;  // the target, from 1
};
using Port = tcptoserialPORTPARAM;

}  // namespace

void tcptoserialReadProtocolConfig(int commid, char* configbuf, int len) {
  if (Port* port = kit::NewBlock<Port>(commid))
    port->m_itcpport = std::max(kit::Items::Protocol(configbuf, len).next().number(), 0);
}

void tcptoserialReadConfig(int commid) { ClearAllCmdFromPollCmdBuf(commid); }

void tcptoserialRecvData(int commid, unsigned char* buf, int len) {
  WatchDataPutDispBuf(commid, kWatchReceived, buf, len);
  const Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  if (len > kLongestDelivery) return DebugPrint("recv data error..");
  const int target = port->m_itcpport - 1;
  PutPollCmdToBuf(target, kit::kAtOnce, kPause, buf, len, target);
}

void tcptoserialTimer(int commid) { kit::SendNext(commid, TimeEx2(), kRules, kit::AsQueued); }

void tcptoserialYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void tcptoserialSendSystemTime(int) {}
void tcptoserialExit(int commid) { kit::DeleteBlock<Port>(commid); }

void tcptoserialCloseSocket(int commid) {
  ConsolePrint("端口%d 关闭Tcp通讯\n", commid + 1);
  CloseNetPort(commid, 0, 0, 0, "tcptoserial", __LINE__);
}
