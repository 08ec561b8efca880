// Remote controls of outstations.
#include "driverkit/controls/controls.h"

#include <iterator>

#include "base/log.h"
#include "driverkit/controls/passdown.h"
#include "drivers/dnp30/master/master.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

constexpr int kFailed = 3;

// By the relay mode of the configuration: how the relay moves to open and to close.
using RELAY_CODES = BYTE[4][2];
constexpr RELAY_CODES kRelayCodes = {
    {YKCONBLOCK::NONE, YKCONBLOCK::NONE},
    {YKCONBLOCK::PULSE_ON, YKCONBLOCK::PULSE_ON},
    {YKCONBLOCK::LATCH_OFF, YKCONBLOCK::LATCH_ON},
    {YKCONBLOCK::PULSE_OFF, YKCONBLOCK::PULSE_OFF},
};
constexpr RELAY_CODES kRelayCodesEx = {
    {YKCONBLOCK::NONE, YKCONBLOCK::NONE},
    {YKCONBLOCK::PULSE_OFF, YKCONBLOCK::PULSE_ON},
    {YKCONBLOCK::LATCH_OFF, YKCONBLOCK::LATCH_ON},
    {YKCONBLOCK::PULSE_OFF, YKCONBLOCK::PULSE_ON},
};

bool IsSelect(int step) { return step == 1 || step == 4; }

// Outstations of later versions want no direction before the execution, but for version 1.
bool NamesDirection(const DNP30DEVPARAM& device, int step) {
  if (device.sYKMessage.iYkMode == YK_DOUBLE_POINT) return false;  // the object says it
  return !IsSelect(step) || device.m_iFactoryAndVersion == 0 || device.m_iFactoryAndVersion == 1;
}

void Fill(DNP30DEVPARAM& device, int object, int step, int operation, const RELAY_CODES& codes) {
  YKMESSAGE& control = device.sYKMessage;
  const bool close = operation == 1;
  control.iYkPoint = object;
  if (control.iYkMode == YK_DOUBLE_POINT && close) control.iYkPoint += control.iYkFirstOpen;
  control.iYkOperStep = step;
  control.iYkOperation = operation;

  YKCONBLOCK& block = control.sYKControl;
  block.setTripOrClose(!NamesDirection(device, step) ? YKCONBLOCK::NO_DIRECTION
                       : close                       ? YKCONBLOCK::CLOSE
                                                     : YKCONBLOCK::TRIP);
  const int mode = control.iYkRelayMode;
  block.setCode(mode >= 0 && mode < static_cast<int>(std::size(codes)) ? codes[mode][close]
                                                                       : codes[0][close]);
}

// The object of a control as the configuration wants it. False when no outstation has such a
// one.
bool GenSelect(ByteWriter& out, const DNP30DEVPARAM& device) {
  const YKMESSAGE& control = device.sYKMessage;
  const bool close = control.iYkOperation == 1;
  if (control.iYkPoint < 0 || control.iYkPoint > 0xFFFF) return false;
  out.u8(device.bYkGroup).u8(device.bYkVarication).u8(dnp3::INDEXED_16).u16le(1);
  out.u16le(static_cast<WORD>(control.iYkPoint));
  if (device.bYkGroup == 12 && (device.bYkVarication == 1 || device.bYkVarication == 2)) {
    YKCONBLOCK block = control.sYKControl;
    block.Status &= 0x80;
    block.put(out);
  } else if (device.bYkGroup == 10 && device.bYkVarication == 1) {
    out.u8(close ? 1 : 0);
  } else if (device.bYkGroup == 10 && device.bYkVarication == 2) {
    out.u8(dnp3::FLAG_ONLINE | (close ? dnp3::FLAG_STATE : 0));
  } else {
    return false;
  }
  return true;
}

bool Send(int commid, int index, FUNCTION function, const kit::Control& control) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  const BYTE sequence = device.m_iALFrameNo;
  BYTE room[32];
  ByteWriter objects(room, sizeof room);
  if (!GenSelect(objects, device) ||
      !Dnp30MakeALCommand(commid, index, kit::kCommand, function, {objects.data(), objects.size()}))
    return false;
  device.m_requested[sequence].control = control;
  device.m_requested[sequence].object = device.sYKMessage.iYkPoint;
  return true;
}

// Whoever waits for another control still does.
void EndPending(int commid, int control) {
  PROV_YKYT_DEF& pending = SioParam[commid].m_psVelox->ProvYkYtMsg;
  if (&AskerOf(commid, control) == &pending) pending.m_iYkYtStep = 0;
}

}  // namespace

YKCONBLOCK YKCONBLOCK::Read(kit::Bytes bytes) {
  ByteReader in(bytes);
  return {.Control = in.u8(),
          .Count = in.u8(),
          .On_time = in.u32le(),
          .Off_time = in.u32le(),
          .Status = in.u8()};
}

void YKCONBLOCK::TellCutShort() {
  constexpr unsigned kCutShort = 0x0C010001;
  ConsolePrint("TIP_(%04d): error=0x%08x\n", ProcessId(), kCutShort);
}

void YKCONBLOCK::put(ByteWriter& out) const {
  out.u8(Control).u8(Count).u32le(On_time).u32le(Off_time).u8(Status);
}

void FillControlBlock(DNP30DEVPARAM& device, int object, int step, int operation) {
  Fill(device, object, step, operation, kRelayCodes);
}

void FillControlBlockEx(DNP30DEVPARAM& device, int object, int step, int operation) {
  Fill(device, object, step, operation, kRelayCodesEx);
}

void Dnp30ClearYkFlag(DNP30DEVPARAM& device) {
  device.sYKMessage.iYkPoint = device.sYKMessage.iYkOperStep = device.sYKMessage.iYkOperation = 0;
  device.m_dYkSelectTimeOut = 0;
  device.m_bYkSelectFlag = false;
}

void Dnp30DropControls(DNP30DEVPARAM& device, int control) {
  for (DNP30DEVPARAM::REQUESTED& request : device.m_requested)
    if (control < 0 || request.control.point == control) request.time = 0;
  Dnp30ClearYkFlag(device);
}

void Dnp30ControlUnanswered(int commid, int index) {
  const DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  // What comes of it later is told to nobody.
  if (!device.m_bSelecting && kit::TellWaitingPort(commid, device.m_sLastControl.control, false))
    EndPending(commid, device.m_sLastControl.control.point);
}

void Dnp30ControlOutstation(int commid, const kit::Control& control) {
  DNP30PORTPARAM& port = *Dnp30Port(commid);
  const int index = Dnp30FindDevIdxFromControl(port, control.point);
  const auto answer = [&](int operation) {
    kit::AnswerControl(commid, control.step, control.point, operation);
  };
  if (SioParam[commid].OpenFlag != kPortOpen) {
    // Where two channels get every control, the other one may carry it out and answer.
    if (SioParam[commid].YkDoubleChannelFlag == 0) answer(kFailed);
    return;
  }
  if (index < 0) return answer(kFailed);
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  const bool cancels = control.phase() == kit::Control::kCancel;
  if (!cancels && !port.roll.takesCommand(index, device.watch)) return answer(kFailed);
  FillControlBlock(device, device.controls.placeOf(control.point), control.step, control.operation);
  const bool direct = device.sYKMessage.iYkMode == YK_DIRECT;
  bool sent = true;
  switch (control.phase()) {
    case kit::Control::kSelect:
      if (direct && device.m_iFactoryAndVersion != 0) return answer(control.operation);
      device.m_iSelectedControl = control.point;
      device.m_iSelectedObject = device.sYKMessage.iYkPoint;
      device.m_dYkSelectTimeOut = 0;
      device.m_bYkSelectFlag = sent = Send(commid, index, FUNC_SELECT, control);
      break;
    case kit::Control::kExecute:
      sent = Send(commid, index, direct || control.step >= 7 ? FUNC_DIRECT_OPERATE : FUNC_OPERATE,
                  control);
      Dnp30ClearYkFlag(device);
      break;
    case kit::Control::kCancel:
      Dnp30DropControls(device, control.point);
      kit::TellWaitingPort(commid, control, true);
      break;
    case kit::Control::kNone:
      break;
  }
  if (sent) return;
  Dnp30ClearYkFlag(device);
  answer(kFailed);
}

void Dnp30AnswerYkytAck(int commid, int index, std::uint32_t object, const YKCONBLOCK& block) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  // A report lets the next control leave before this one's answer. Then the sequence tells.
  const auto& request = device.m_requested[device.m_sLastResponse[0] & 0x0F];
  const bool earlier = request.control.point >= 0 &&
                       request.object != device.m_sLastControl.object &&
                       object == static_cast<std::uint32_t>(request.object);
  const kit::Control last = earlier ? request.control : device.m_sLastControl.control;
  const PROV_YKYT_DEF asker = AskerOf(commid, last.point);
  const bool refused = (block.Status & 0x7F) != 0;
  if (asker.m_iYkYtStep != kit::Control::kSelect) {
    // Not every outstation answers with the sequence of the request, so none is demanded. But the
    // second answer to a selection differs in nothing else from the one to its execution.
    const bool own =
        earlier || (!device.m_bSelecting &&
                    object == static_cast<std::uint32_t>(device.m_sLastControl.object) &&
                    (device.m_sLastResponse[0] & CTRL_SEQUENCE) != device.m_iRepeatedControl);
    const bool told = own && kit::TellWaitingPort(commid, last, !refused);
    // Another control may be selected by now.
    if (SioParam[commid].m_psVelox->ProvYkYtMsg.m_iYkYtStep != kit::Control::kSelect)
      Dnp30ClearYkFlag(device);
    if (told || asker.m_iCmdFrom != CMD_FROM_PROV_PORT) EndPending(commid, last.point);
    return;
  }
  // An earlier control is answered while the selection still waits for the line.
  if (!device.m_bSelecting) return;
  // The object may be the close object of a double point: the requester knows only the control.
  if (object != static_cast<std::uint32_t>(device.m_iSelectedObject)) return;
  if (refused) Dnp30ClearYkFlag(device);
  kit::AnswerControl(commid, kit::Control::kSelect, device.m_iSelectedControl,
                     refused ? kFailed : +asker.m_iYkYtOperate);
}
