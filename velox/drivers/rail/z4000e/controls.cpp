// A key on the panel becomes the execution of a control, without a selection. The panel hears
// nothing of the outcome.
#include "base/debugtext.h"
#include "base/text/format.h"
#include "device/shmmem.h"
#include "driverkit/controls/passdown.h"
#include "drivers/rail/z4000e/port.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"
#include "route/commands.h"

namespace z4000e {
namespace {

// The panel's "open" (0) is operation 1, by which devices' drivers close, and its "close" (1) is
// operation 2. Installed panels may be set up around that, so it stays.
constexpr int kOperationOfOpen = 1, kOperationOfClose = 2;

void Say(const std::string& text) {
  DebugPrint(text.c_str());
  UdpSendDebug(text.c_str(), kDebugProtocol);
}

// Returns nothing, so that a check in Execute can refuse and leave in one statement.
void Refuse(const char* why) { Say(Format("WARN(%04d): %s.\n", ProcessId(), why)); }

int FindUnit(const Port& port, Z4000EYKPARAM asked) {
  // Without this, any code above 1 would be looked up among the closing directions.
  if (asked.m_wControlCode > 1) return -1;
  const auto& units = port.m_sYkConfig.rows;
  // A direction that the template left out is an empty optional and equals no request. Register
  // and code must both match, and of equal rows the first wins.
  const auto found = std::ranges::find(
      units, std::optional(asked),
      asked.m_wControlCode == 0 ? &Z4000EYKUNIT::m_sYkOpen : &Z4000EYKUNIT::m_sYkClose);
  // The row's place, from 0 on, is the control's number.
  return found == units.end() ? -1 : static_cast<int>(found - units.begin());
}

// Goes from the control's number to the forwarded point and on to the port and point behind it.
// Every check leaves before pass(), so a refused key passes nothing down.
void Execute(int commid, int number, int operation) {
  const int provPoint = FindProvPntFromYkYtPnt(commid, number);
  UdpSendDebugF(kDebugProtocol, "TIP_(%04d): commid =%d provpnt=%d.\n", ProcessId(), commid + 1,
                provPoint);
  PROV_DI_PNT served{};
  if (provPoint < 0 || !GetPorvPntMsg(ProvControlPort(commid), provPoint, &served, PNT_DI))
    return Refuse("所遥控的点号不是转发遥控点");
  // Must come before the next check, which uses PortNo as an index.
  if (!IsVeloxPtr(served.PortNo)) return Refuse("需要转发的端口没有数据可以转发");
  if (DiTable(*SioParam[served.PortNo].m_psVelox) == nullptr)
    return Refuse("希望转发数据的端口没有遥控点");
  const auto way = kit::FindWay(commid, number);
  if (!way) return Refuse("对应点没有控点或者控点不相等");
  if (way->selecting()) return Refuse("Time Out failed");
  if (GetFendTxdFlag() <= 0) return Refuse(ReasonOf(SendResult::kNoSendRight));
  if (!way->open()) return Refuse(ReasonOf(SendResult::kLineClosed));

  // Looked up for the message below only; the control itself goes by `way`.
  DI_DEF source{};
  GetPntMsg(way->port, way->point, &source, PNT_DI, PNT_CTRL_NO);
  Say(Format("Z4000E : ykytcommid=%d, diprovptr[%d].PntNo=%d, ControlNo=%d\r\n", way->port + 1,
             provPoint, way->point, source.ControlNo));
  way->pass(commid, kit::Control::kExecute, operation);
}

}  // namespace

void ProvZ4000EYkYtProcess(int commid, const Port& port, kit::Bytes frame) {
  // The length counts the command too, so one less is left behind it: with length 4, two bytes of
  // register and one of code. The caller makes sure that the length isn't 0, which would ask for
  // -1 bytes.
  ByteReader data(frame.subspan(4, frame[2] - 1));
  // Braces evaluate from left to right, so the register is read before the code.
  const Z4000EYKPARAM asked{data.u16le(), data.u8()};
  // Data too short for both is treated like an unknown register.
  const int number = data.ok() ? FindUnit(port, asked) : -1;
  UdpSendDebugF(kDebugProtocol, "WARN(%04d): commid=%d,wRegAddr=%d,wOperCode=%d,ykytpnt=%d.\n",
                ProcessId(), commid + 1, asked.m_wRegister, asked.m_wControlCode, number);
  if (number < 0)
    return UdpSendDebugF(kDebugProtocol, "WARN(%04d): YK register addr error.\n", ProcessId());
  if (ShmGetDispYkYtFlag() != 0)
    UdpSendDebugF(kDebugProtocol, "TIP_(%04d): commid =%d recv ykyt select.\n", ProcessId(),
                  commid + 1);
  Execute(commid, number, asked.m_wControlCode == 0 ? kOperationOfOpen : kOperationOfClose);
}

}  // namespace z4000e
