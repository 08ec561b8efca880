#include "drivers/dnp30/application.h"

#include "drivers/dnp30/master/master.h"
#include "drivers/dnp30/outstation/outstation.h"

namespace {

constexpr BYTE kUnsolicited = 0x10;

// Confirms when that is asked for. False when the fragment isn't the one that goes on.
bool MakeALAck(int commid, int index, BYTE control) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  const BYTE sequence = control & CTRL_SEQUENCE;
  if ((control & CTRL_FIRST) == 0 && sequence != device.m_iExpectALFrameNo) return false;
  device.m_iExpectALFrameNo =
      static_cast<BYTE>(((sequence + 1) & 0x0F) | (sequence & kUnsolicited));
  if ((control & CTRL_CONFIRM) != 0) {
    const BYTE confirm[] = {static_cast<BYTE>(CTRL_FIRST | CTRL_LAST | sequence), FUNC_CONFIRM};
    Dnp30TLSplitFrame(commid, index, true, kit::kAtOnce, confirm);
  }
  return true;
}

}  // namespace

void ProcessDataOfApplicationLayer(int commid, int index, kit::Bytes fragment) {
  DNP30PORTPARAM& port = *Dnp30Port(commid);
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  port.m_iALWaiting = 0;
  if (fragment.size() < 2) return;
  const BYTE control = fragment[0];
  const BYTE function = fragment[1];
  // An outstation answers with the number of the request. A master of version 2 goes on with
  // that of the response.
  if (IsForwardingPort(commid) ? function != FUNC_CONFIRM : device.m_iFactoryAndVersion == 2)
    device.m_iALFrameNo = control & 0x0F;
  const bool inSequence = MakeALAck(commid, index, control);
  if (IsForwardingPort(commid)) {
    Dnp30ProcessRequest(commid, index, fragment, inSequence);
  } else if (inSequence && (function == FUNC_RESPONSE || function == FUNC_UNSOLICITED_RESPONSE)) {
    if ((control & CTRL_LAST) == 0) Dnp30AwaitMore(commid);
    Dnp30Response(commid, index, fragment);
  }
}
