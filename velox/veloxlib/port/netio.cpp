// Moving bytes between sockets and the queues of their ports. Nothing here waits, and
// what a port's ring has no room for stays in the socket until the driver has read.
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <string>

#include "base/bytes.h"
#include "base/log.h"
#include "device/netcard.h"
#include "port/netport.h"
#include "port/netsocket.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

// From this size on another datagram is looked for at once, but no more of them than a ring
// holds: a stranger's flood must not keep the loop here.
constexpr int kFullDatagram = 4096;
constexpr int kDatagramsAtOnce = kRingBytes / kFullDatagram;
constexpr std::size_t kSendPiece = 16384;

bool TryAgain(int error) { return error == EINPROGRESS || error == EAGAIN || error == EINTR; }

// A peer also speaks for its network's broadcast-like addresses: the leading octets of the
// source may read 255.
bool IsExpectedSource(DWORD source, DWORD peer) {
  return source == peer || source == (peer | htonl(0xFF000000)) ||
         source == (peer | htonl(0xFFFF0000)) || source == (peer | htonl(0xFFFFFF00));
}

bool IsUdp(int kind) { return kind == NET_UDP || kind == NET_UDP_PEER_NEXT; }

struct SENDER {
  DWORD address = 0;
  bool speaks_to_all = false;  // a broadcast: every socket of its number has got it
};

ssize_t ReceiveDatagram(int fds, BYTE (&bytes)[kRingBytes], SENDER& sender) {
  sockaddr_in from{};
  iovec room{bytes, sizeof bytes};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(in_pktinfo))];
  msghdr message{};
  message.msg_name = &from;
  message.msg_namelen = sizeof from;
  message.msg_iov = &room;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  const ssize_t got = recvmsg(fds, &message, MSG_DONTWAIT | MSG_TRUNC);
  if (got < 0) return got;
  sender = {from.sin_addr.s_addr};
  if (const cmsghdr* head = CMSG_FIRSTHDR(&message)) {
    in_pktinfo to;
    std::memcpy(&to, CMSG_DATA(head), sizeof to);
    sender.speaks_to_all = to.ipi_addr.s_addr != to.ipi_spec_dst.s_addr;
  }
  return got;
}

// Devices that all use one port number have ports that share it here, and the system gives
// what is sent to them to one of these sockets. The port that expects the sender, or -1.
int PortOfSender(int commid, DWORD number, const SENDER& sender) {
  const DWORD source = sender.address;
  const auto hears = [=](int i) {
    const SIO_PARAM_DEF& port = SioParam[i];
    return (IsUdp(port.NetType) && port.NetPort == number &&
            IsExpectedSource(source, port.NetCommIpAddr)) ||
           (IsUdp(port.ReceiveNetType) && port.ReceiveNetPort == number &&
            IsExpectedSource(source, port.ReceiveNetCommIpAddr));
  };
  if (hears(commid)) return commid;
  if (sender.speaks_to_all) return -1;
  for (int i = 0; i < iValidPortNum; ++i)
    if (hears(ValidPort[i])) return ValidPort[i];
  return -1;
}

// What front end A or this unit itself sends to a group isn't for the ports in that group.
bool IsFromFrontEnd(DWORD source) {
  const std::string sender = Dotted(source);
  for (int i = 0; i < 2; ++i)
    if (TextOf(DsDedurizuvu.FendMsg.SetTcpIpAddr[i]) == sender) return true;
  const auto& own = HostIpAddr.AllIpAddr;
  return source != 0 && std::find(std::begin(own), std::end(own), ntohl(source)) != std::end(own);
}

bool NextDatagramFits(int fds, const DATA_BUF& ring) {
  if (ring.MsgCnt <= 0) return true;
  int size = 0;
  return ioctl(fds, FIONREAD, &size) == 0 && size <= kRingBytes - ring.MsgCnt;
}

// takerOf(sender) is the port that a datagram is for, or -1.
template <class TakerOf>
void ReceiveDatagrams(int commid, int fds, TakerOf takerOf) {
  BYTE bytes[kRingBytes];
  ssize_t got = kFullDatagram;
  for (int i = 0; i < kDatagramsAtOnce && got >= kFullDatagram; ++i) {
    if (!NextDatagramFits(fds, SioParam[commid].RecvBuf)) return;
    SENDER sender;
    got = ReceiveDatagram(fds, bytes, sender);
    const int taker = got > 0 ? takerOf(sender) : -1;
    if (!IsVeloxPtr(taker)) continue;
    if (got > kRingBytes)
      VLOG("UdpRecv: port_%d, a datagram of %d bytes is dropped\n", taker + 1,
           static_cast<int>(got));
    else
      PutDataToBuf(&SioParam[taker].RecvBuf, bytes, static_cast<int>(got));
    if (taker != commid) return;  // its ring may have no room for another one
  }
}

}  // namespace

void UdpRecv(int commid, int fds) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const bool any = DriverOf(commid).TakesAnySender;
  const DWORD number = fds == port.CommSock ? port.NetPort : port.ReceiveNetPort;
  ReceiveDatagrams(commid, fds, [=](const SENDER& sender) {
    return any ? commid : PortOfSender(commid, number, sender);
  });
}

void UdpMultiCastRecv(int commid, int fds) {
  ReceiveDatagrams(commid, fds, [=](const SENDER& sender) {
    return IsFromFrontEnd(sender.address) ? -1 : commid;
  });
}

BOOL TcpRecv(int commid, int fds) {
  DATA_BUF& ring = SioParam[commid].RecvBuf;
  const bool keep = IsVeloxPtr(commid);
  const int room = keep ? kRingBytes - std::max<int>(+ring.MsgCnt, 0) : kRingBytes;
  if (room <= 0) return TRUE;

  BYTE bytes[kRingBytes];
  const ssize_t got = recv(fds, bytes, static_cast<std::size_t>(room), MSG_DONTWAIT);
  if (got > 0) {
    // A peer that answers is called again at once. The opener may never see a short connection.
    if (SioParam[commid].NetType == NET_TCP_CLIENT) SioParam[commid].iCreateFailCnt = 0;
    NoteCallerSpeaks(commid, fds);
    if (keep) PutDataToBuf(&ring, bytes, static_cast<int>(got));
    return TRUE;
  }
  const int error = got < 0 ? errno : 0;
  if (TryAgain(error)) {
    VLOG("TcpRecv: SioParam[%d].CommSock = %d, len = %d\n", commid + 1, fds, static_cast<int>(got));
    return FALSE;
  }
  // Rests are for peers that refuse at once. The opener has counted this call many times.
  if (error == ETIMEDOUT) SioParam[commid].iCreateFailCnt = 0;
  CloseNetPort(commid, got == 0 ? 1 : 0, static_cast<int>(got), error, "netio", __LINE__);
  return FALSE;
}

void UdpSend(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  const WR_DATA* frame = port.WriteData;
  if (!IsVeloxPtr(commid) || frame == nullptr) return;

  sockaddr_in to{};
  to.sin_family = AF_INET;
  to.sin_addr.s_addr = port.NetCommIpAddr;
  to.sin_port =
      htons(static_cast<WORD>(port.NetPort + (port.NetType == NET_UDP_PEER_NEXT ? 1 : 0)));
  if (sendto(port.CommSock, frame->MsgData, frame->MsgLen, MSG_DONTWAIT,
             reinterpret_cast<const sockaddr*>(&to), sizeof to) >= 0)
    DelNode(commid);
  else if (const int error = errno; !TryAgain(error))
    CloseNetPort(commid, 0, -1, error, "netio", __LINE__);
}

void TcpSend(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  if (port.OpenFlag != kPortOpen) {
    port.OpenFlag = kPortOpen;
    return;
  }
  WR_DATA* frame = port.WriteData;
  if (!IsVeloxPtr(commid) || frame == nullptr) return;

  for (std::size_t left; (left = frame->MsgLen - static_cast<DWORD>(frame->PLen)) > 0;) {
    const std::size_t piece = std::min(left, kSendPiece);
    const ssize_t sent =
        send(port.CommSock, frame->MsgData + frame->PLen, piece, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent <= 0) {
      const int error = errno;
      if (!TryAgain(error))
        CloseNetPort(commid, 0, static_cast<int>(sent), error, "netio", __LINE__);
      return;
    }
    frame->PLen += static_cast<int>(sent);
    if (static_cast<std::size_t>(sent) < piece) return;
  }
  DelNode(commid);
}
