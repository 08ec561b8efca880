// The line of a DL/T 645 port: frames come in, and what waits in the poll buffers goes out.
#include "drivers/meters/dlt645/dlt645.h"

#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "drivers/meters/dlt645/port.h"
#include "port/netport.h"
#include "records/drivertable.h"

using namespace dlt645;

// Compares all six bytes. Of two meters with the same address only the first is ever found.
int DLT645PORTDEF::find(const Address& address) const {
  const auto found = std::ranges::find(psDevices, address, &DLT645DEVDEF::bcd_addr);
  return found == psDevices.end() ? -1 : static_cast<int>(found - psDevices.begin());
}

// The bus gathers bytes until WholeFrame accepts a frame, and the lambda then runs for it: a
// forwarding port treats it as a request, a collecting port as an answer.
void DLT645RecvData(int commid, unsigned char* buf, int len) {
  DLT645PORTDEF* port = PortOf(commid);
  if (port == nullptr || !port->bus.open(commid)) return;
  meters::Receive(commid, port->bus, buf, len, WholeFrame, [&](kit::Bytes bytes) {
    const Frame frame(bytes);
    if (meters::Forwards(commid)) {
      kit::Answered(commid);  // any frame of the master acknowledges the last answer
      if (port->find(frame.address) >= 0) NoteGoodFrame(commid);
      return ProvDLT645DataProcess(commid, *port, frame);
    }
    // Another meter's late answer is still its own, but not the one that is awaited.
    if (port->asked >= 0 && port->find(frame.address) == port->asked) {
      kit::Answered(commid);
      port->psDevices[port->asked].missed = false;
    }
    DLT645ProcessData(commid, *port, frame);
  });
}

// Choosing comes before sending, so a request queued in this tick may leave in it. It also runs
// while the line is closed, because the roll call goes on and silent meters' commands must fall
// due.
void DLT645Timer(int commid) {
  static constexpr kit::SenderRules kRules{.shortest = 3};
  DLT645PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  const bool open = port->bus.open(commid);
  const double now = TimeEx2();
  const bool master = !meters::Forwards(commid);
  if (master) FindNextDLT645Command(commid, *port, now);
  if (!open) return;
  const auto wrap = [&](const kit::Command& command, ByteWriter& line) {
    line.bytes(command.frame);
    port->bus.sends(command.frame);
    if (!master) return;
    // Bytes left from an earlier answer would otherwise stand in front of the new one.
    port->bus.collector.reset();
    // Taken from the frame that really leaves. A broadcast address that no meter has gives -1, so
    // a timeout is then held against nobody.
    port->asked = port->find(Frame(command.frame).address);
  };
  // After a timeout, CountPeriods sees the line as held up by a silent meter and goes on counting
  // all shared commands.
  kit::SendNext(commid, now, kRules, wrap, {.timedOut = [&](bool) {
                  if (port->asked >= 0) port->psDevices[port->asked].missed = true;
                }});
}

void DLT645YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}

// Takes back what DLT645ReadConfig set for a forwarding port, then frees the port's block.
void DLT645Exit(int commid) {
  JudgeCallersByFrames(commid, false);
  meters::DeleteBlock<DLT645PORTDEF>(commid);
}

extern constinit const FUNCTION_CALL DLT645Driver = {
    .Account = "DLT645 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrDLT645ConfigInfo,
    .ReadProtocolConfig = DLT645ReadProtocolConfig,
    .ReadConfig = DLT645ReadConfig,
    .RecvData = DLT645RecvData,
    .Timer = DLT645Timer,
    .YkYtProcess = DLT645YkYtProcess,
    .SendSystemTime = DLT645SendSystemTime,
    .ProtocolExit = DLT645Exit,
};

// Differs in its configuration reader, which stores the variant that the shared functions go by.
extern constinit const FUNCTION_CALL QZ645Driver = {
    .Account = "Orvel DLT645 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrQZ645ConfigInfo,
    .ReadProtocolConfig = QZ645ReadProtocolConfig,
    .ReadConfig = DLT645ReadConfig,
    .RecvData = DLT645RecvData,
    .Timer = DLT645Timer,
    .YkYtProcess = DLT645YkYtProcess,
    .SendSystemTime = DLT645SendSystemTime,
    .ProtocolExit = DLT645Exit,
};
