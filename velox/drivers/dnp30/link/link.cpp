/*
 * Turns the bytes of a line into frames, gives each to the device whose address it comes from, and
 * queues frames the other way. Dnp30Receive feeds a collector, which asks Measure where a sound
 * frame ends; a primary frame is then answered or its data passed to the transport layer, while a
 * secondary one only updates what is known of the link. The link's state lives in the device's
 * record, and Dnp30LinkLost and Dnp30ForgetBrokenLine take it back when the peer falls silent or
 * the connection ends.
 */
#include "drivers/dnp30/link/link.h"

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/dnp30/link/transport.h"
#include "drivers/dnp30/master/master.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

constexpr BYTE kFromMaster = 0x80;
constexpr WORD kEverybody = 0xFFFF;

void Reply(int commid, int device, LINK_FUNCTION function) {
  Dnp30MakeCommand(commid, device, function, !IsForwardingPort(commid), kit::kAtOnce);
}

// What follows a piece comes at once, and on a two-wire line a request would destroy it.
void AwaitRest(int commid, const DNP30DEVPARAM& device) {
  // The flag is set again for each piece, so the last one, which ends the assembling, also lifts
  // the wait. If the rest stays away, RetryTime bounds it.
  SIO_PARAM_VELOX_DEF& line = *SioParam[commid].m_psVelox;
  line.ForceWaitFlag = device.m_bAssembling ? 1 : 0;
  line.ForceWaitCnt = TimeEx2();
  line.ForceWaittime = +line.RetryTime;
}

void ProcessPrimary(int commid, DNP30PORTPARAM& port, int index, const dnp3::Frame& frame) {
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  // The function has only four bits here, so the primary bit is put back to meet the enumerators,
  // and those with 0x10 in them are masked. Control byte 0xD3 gives 3, then 0x43, which is
  // LINK_CONFIRMED_DATA & 0x4F.
  switch (frame.function() | 0x40) {
    case LINK_RESET:
      device.m_bDataLinkOk = true;
      [[fallthrough]];
    case LINK_RESET_USER:
      Dnp30InitParam(device);
      return Reply(commid, index, LINK_ACK);
    case LINK_TEST & 0x4F:
      return Reply(commid, index, LINK_ACK);
    case LINK_REQUEST_STATUS:
      return Reply(commid, index, LINK_STATUS);
    case LINK_CONFIRMED_DATA & 0x4F:
      // The acknowledgement is queued before the data is worked on, so before anything that the
      // data brings about.
      Reply(commid, index, LINK_ACK);
      return ProcessDataOfTransportLayer(commid, index, frame.data);
    case LINK_USER_DATA:
      ProcessDataOfTransportLayer(commid, index, frame.data);
      return AwaitRest(commid, device);
  }
}

// Any secondary frame counts as a sign of life, but only LINK_ACK brings the link up. A LINK_NACK
// says something about being busy only while the link is up.
void ProcessSecondary(DNP30DEVPARAM& device, const dnp3::Frame& frame) {
  device.m_dAnswered = TimeEx2();
  switch (frame.function()) {
    case LINK_ACK:
      device.m_bDataLinkOk = true;
      device.m_bDataLinkBusy = frame.busy();
      break;
    case LINK_NACK:
      if (device.m_bDataLinkOk) device.m_bDataLinkBusy = frame.busy();
      break;
    case LINK_STATUS:
      device.m_bDataLinkBusy = frame.busy();
      break;
  }
}

// False for a frame between others.
bool ProcessDataOfDataLinkLayer(int commid, DNP30PORTPARAM& port, kit::Bytes bytes) {
  std::array<BYTE, dnp3::kMostUserData> room;
  const dnp3::Frame frame = dnp3::UnPacked(bytes, room);
  const int device = Dnp30FindDevIdxFromAddr(port, frame.source);
  if (device < 0) return false;
  if (frame.destination != kEverybody && frame.destination != port.wSourAddr) return false;
  port.m_sDevStatus.show(device, true);
  port.roll.answered(TimeEx2(), device, port.m_pDevParam[device].watch);
  if (frame.primary())
    ProcessPrimary(commid, port, device, frame);
  else
    ProcessSecondary(port.m_pDevParam[device], frame);
  Dnp30AwaitAnswers(commid, port, port.m_pDevParam[device]);
  return true;
}

// What the collector wants to know of the bytes held: the length of a sound frame.
int Measure(int commid, kit::Bytes held) {
  const int length = dnp3::SoundFrame(held);
  if (length >= 0) return length == 0 ? kit::Collector::kMore : length;
  // SoundFrame gives 0 for no bytes at all, so there is a first byte to look at here.
  if (held[0] != dnp3::kStart1) {
    SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + 1;
    return kit::Collector::kNoStart;
  }
  kit::CountBadFrame(commid, 1);  // what follows is looked at again, and counted when it goes
  if (held.size() >= dnp3::kHeaderBytes && held[1] == dnp3::kStart2) {
    DebugPrint("dnp30 CheckCRC() is Error");
    WatchDataPutDispBuf(commid, kWatchReceived, held.data(), static_cast<int>(held.size()));
  }
  return kit::Collector::kNoStart;
}

// Whether the other line of a pair is the one in use and has its link to the device.
bool IsHeardInUse(int commid, int device) {
  const int inUse = SioParam[commid].CurrentPort;
  // Dnp30Port casts ExtInfo to this driver's record, so the other line must be known to run the
  // same protocol before it is asked.
  if (inUse == commid || SioParam[inUse].ProtocolIdx != SioParam[commid].ProtocolIdx) return false;
  const DNP30PORTPARAM* other = Dnp30Port(inUse);
  // The two lines are configured separately, and the other one may have fewer devices.
  return other != nullptr && device < static_cast<int>(other->m_pDevParam.size()) &&
         other->m_pDevParam[device].m_bDataLinkOk;
}

}  // namespace

void Dnp30Receive(int commid, DNP30PORTPARAM& port, const BYTE* bytes, int count) {
  port.m_sDataLinkDataBuf.feed(
      bytes, count, [=](kit::Bytes held) { return Measure(commid, held); },
      [commid, &port](kit::Bytes frame) {
        // A sound frame for somebody else is still consumed and counted as good, but it doesn't
        // count as an answer to this port.
        const bool ours = ProcessDataOfDataLinkLayer(commid, port, frame);
        kit::CountGoodFrame(commid, frame);
        if (ours) {
          kit::Answered(commid);
          NoteGoodFrame(commid);
        }
        return kit::Collector::kGood;
      });
}

bool Dnp30MakeCommand(int commid, int device, LINK_FUNCTION function, bool direct,
                      kit::Buffer buffer, kit::Bytes data) {
  DNP30PORTPARAM* port = Dnp30Port(commid);
  if (port == nullptr) return false;
  DNP30DEVPARAM& peer = port->m_pDevParam[device];
  BYTE room[dnp3::kLongestFrame];
  ByteWriter frame(room, sizeof room);
  dnp3::Packed(frame, {.control = static_cast<BYTE>(function | (direct ? kFromMaster : 0)),
                       .destination = peer.wDestAddr,
                       .source = port->wSourAddr,
                       .data = data});
  if (!PutPollCmdToBuf(commid, buffer, 0, frame.data(), static_cast<int>(frame.size()), commid))
    return false;
  // Our side starts anew together with the peer, but only once the reset is queued: when the
  // buffer is full, numbers and assembly stay as they were.
  if (function == LINK_RESET) Dnp30InitParam(peer);
  return true;
}

double Dnp30TimeOnSharedLine(int commid, std::size_t bytes) {
  constexpr int kBitsPerByte = 10;
  if (SioParam[commid].NetType != NET_SERIAL || !IsSerialPtr(commid)) return 0;
  const SIO_PARAM_SERIAL_DEF& serial = *SioParam[commid].m_psSerial;
  if (serial.WorkMode < 2 || serial.Baud == 0) return 0;
  // The longest frame, 292 bytes, takes 2920 bits, about 0.3 seconds at 9600 baud.
  return static_cast<double>(bytes) * kBitsPerByte / serial.Baud;
}

void Dnp30LinkLost(int commid, int device) {
  DNP30PORTPARAM* port = Dnp30Port(commid);
  if (port == nullptr) return;
  port->m_pDevParam[device].m_bDataLinkOk = false;
  port->m_pDevParam[device].m_iAwaited = -1;
  port->m_pDevParam[device].m_bYkSelectFlag = false;  // nothing is selected there any more
  // With a pair of lines the device stays shown as online as long as the line in use has its link.
  if (!IsHeardInUse(commid, device)) port->m_sDevStatus.show(device, false);
}

void Dnp30ForgetBrokenLine(int commid) {
  DNP30PORTPARAM* port = Dnp30Port(commid);
  if (port == nullptr) return;
  // Goes on only when a connection has ended; otherwise each call from the timer or the receiver
  // would wipe the talk in progress.
  if (!port->m_sConnection.forgetEnded(commid, port->m_sDataLinkDataBuf)) return;
  port->m_orders.clear();
  for (std::size_t i = 0; i < port->m_pDevParam.size(); ++i) {
    DNP30DEVPARAM& device = port->m_pDevParam[i];
    device.answers.forgetTalk();
    device.m_iAwaited = -1;
    device.m_open.clear();
    // Orders still open are reported as failed, since their answers can't come on the new
    // connection.
    Dnp30ForgetControls(commid, device);
    device.m_iRetryTimeCntOffline = port->m_iRetryConstTimeOffline;  // tried at once
    if (device.m_bDataLinkOk) Dnp30LinkLost(commid, static_cast<int>(i));
  }
}
