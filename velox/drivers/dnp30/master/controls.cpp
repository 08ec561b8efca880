// Remote controls of outstations.
#include "driverkit/controls/controls.h"

#include <iterator>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/line/sender.h"
#include "drivers/dnp30/master/master.h"
#include "records/state.h"

namespace {

// By the relay mode of the configuration: how the relay moves to open and to close.
using RELAY_CODES = BYTE[4][2];
// Pulses are the same for both directions here, so only the trip or close bits tell them apart.
constexpr RELAY_CODES kRelayCodes = {
    {YKCONBLOCK::NONE, YKCONBLOCK::NONE},
    {YKCONBLOCK::PULSE_ON, YKCONBLOCK::PULSE_ON},
    {YKCONBLOCK::LATCH_OFF, YKCONBLOCK::LATCH_ON},
    {YKCONBLOCK::PULSE_OFF, YKCONBLOCK::PULSE_OFF},
};
// Here the code itself differs by direction for pulses, too, and modes 1 and 3 come to the same.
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

// Leaves the order in the device's sYKMessage, where GenSelect and Send pick it up, so it must run
// before them. With two numbers to a breaker and iYkFirstOpen at 1, object 4 opens it and object 5
// closes it.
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
  // The mode comes from the configuration unchecked; one outside the table gets the first row,
  // which has NONE for both directions.
  const int mode = control.iYkRelayMode;
  block.setCode(mode >= 0 && mode < static_cast<int>(std::size(codes)) ? codes[mode][close]
                                                                       : codes[0][close]);
}

// The object of a control as the configuration wants it. False when no outstation has such a
// one.
bool GenSelect(ByteWriter& out, const DNP30DEVPARAM& device) {
  const YKMESSAGE& control = device.sYKMessage;
  const bool close = control.iYkOperation == 1;
  // The index goes out in 16 bits, so a larger one would reach another object.
  if (control.iYkPoint < 0 || control.iYkPoint > 0xFFFF) return false;
  out.u8(device.bYkGroup).u8(device.bYkVarication).u8(dnp3::INDEXED_16).u16le(1);
  out.u16le(static_cast<WORD>(control.iYkPoint));
  if (device.bYkGroup == 12 && (device.bYkVarication == 1 || device.bYkVarication == 2)) {
    YKCONBLOCK block = control.sYKControl;
    // Only the top bit of the copy is kept: in a response the lower seven bits are the result, and
    // a request has none yet.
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

using REQUESTED = DNP30DEVPARAM::REQUESTED;

bool Send(int commid, int index, FUNCTION function, const kit::Control& control) {
  DNP30PORTPARAM& port = *Dnp30Port(commid);
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  // Orders without an end leave a sequence to the readings, too.
  if (port.commands.areEndless(TimeEx2()) &&
      Dnp30IsInUse(commid, device, (device.m_iALFrameNo + 1) & 0x0F))
    return false;
  // Picked before the request is made, because MeantBy later finds the slot by the sequence in the
  // response.
  REQUESTED& request = device.m_requested[device.m_iALFrameNo];
  // The largest object takes 18 bytes: 7 for header and index, 11 for the control block.
  BYTE room[32];
  ByteWriter objects(room, sizeof room);
  if (!GenSelect(objects, device) ||
      !Dnp30MakeALCommand(commid, index, kit::kCommand, function, {objects.data(), objects.size()}))
    return false;
  request.control = control;
  request.object = device.sYKMessage.iYkPoint;
  // A copy, since the next order overwrites sYKMessage while this one may still be waiting for its
  // answer.
  request.block = device.sYKMessage.sYKControl;
  request.selected = function == FUNC_OPERATE && device.m_bYkSelectFlag;
  request.state = REQUESTED::kWaits;
  port.m_dLastOrder = request.time;
  return true;
}

// Which control a response means. Most outstations answer with the sequence of the request; what
// others say is about the last one that has left. A late answer isn't the next order's: it names
// an earlier request, or another object, or says the other direction.
REQUESTED* MeantBy(DNP30DEVPARAM& device, std::uint32_t object, const YKCONBLOCK& block) {
  // The sequence of the response is tried first. A request that is over still matches for
  // kLongestWait: a repeated answer then ends there, where Dnp30EndControl ignores it, and isn't
  // taken for the last control's. Direction 0 means unknown and fits either; 1 against 2 doesn't
  // fit.
  for (const int sequence : {device.m_sLastResponse[0] & 0x0F, device.m_iLastControl}) {
    REQUESTED& request = device.m_requested[sequence];
    const int said = block.direction(), asked = request.block.direction();
    const bool old =
        request.state == REQUESTED::kOver && TimeEx2() - request.time > kit::kLongestWait;
    if (request.control.point >= 0 && request.state != REQUESTED::kWaits &&
        request.state != REQUESTED::kDropped && !old &&
        object == static_cast<std::uint32_t>(request.object) &&
        (said == asked || said == 0 || asked == 0))
      return &request;
  }
  return nullptr;
}

}  // namespace

// Initializers in braces are evaluated from left to right, so the fields must stay in the order of
// the line, which put() shares.
YKCONBLOCK YKCONBLOCK::Read(kit::Bytes bytes) {
  ByteReader in(bytes);
  return {.Control = in.u8(),
          .Count = in.u8(),
          .On_time = in.u32le(),
          .Off_time = in.u32le(),
          .Status = in.u8()};
}

// 1 closes, 2 opens, 0 is unknown. Without trip or close bits only the latch codes tell; a pulse
// gives 0, and MeantBy then relies on the object's number.
int YKCONBLOCK::direction() const {
  switch (tripOrClose()) {
    case CLOSE:
      return 1;
    case TRIP:
      return 2;
    case NO_DIRECTION:
      return code() == LATCH_ON ? 1 : code() == LATCH_OFF ? 2 : 0;
    default:
      return 0;
  }
}

void YKCONBLOCK::PrintCutShort() {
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

// sYKControl is left alone, because the configured pulse times are kept in it.
void Dnp30ClearYkFlag(DNP30DEVPARAM& device) {
  device.sYKMessage.iYkPoint = device.sYKMessage.iYkOperStep = device.sYKMessage.iYkOperation = 0;
  device.m_dYkSelectTimeOut = 0;
  device.m_bYkSelectFlag = false;
}

// Reports the outcome of an order once: a request that is over or dropped is passed by. One that
// never left becomes kDropped instead of kOver, which keeps MeantBy from matching it.
void Dnp30EndControl(int commid, DNP30DEVPARAM& device, REQUESTED& request, bool done) {
  if (request.state == REQUESTED::kOver || request.state == REQUESTED::kDropped) return;
  request.state = request.state == REQUESTED::kWaits ? REQUESTED::kDropped : REQUESTED::kOver;
  const kit::Control control = request.control;
  const bool last = &request == &device.m_requested[device.m_iLastControl];
  // Only the last control may take the selection back; the failure of an older one must not undo a
  // newer selection.
  if (!done && last && control.phase() == kit::Control::kSelect) Dnp30ClearYkFlag(device);
  kit::Ended(commid, control, done);
}

// A negative control means all of them. Requests that still wait are reported as failed at once,
// while those already sent stay open for their answer.
void Dnp30DropControls(int commid, DNP30DEVPARAM& device, int control) {
  Dnp30ClearYkFlag(device);
  for (REQUESTED& request : device.m_requested) {
    if (control >= 0 && request.control.point != control) continue;
    // MeantBy counts a request's age from this time, so a finished one is treated as old.
    request.time = 0;
    if (request.state == REQUESTED::kWaits) Dnp30EndControl(commid, device, request, false);
  }
}

void Dnp30ForgetControls(int commid, DNP30DEVPARAM& device) {
  Dnp30DropControls(commid, device);
  for (REQUESTED& request : device.m_requested) {
    // Those that waited have been ended above and are passed by; this ends the ones already sent.
    Dnp30EndControl(commid, device, request, false);
    request.state = REQUESTED::kOver;
  }
}

// Carries out one step of an order. Each refusal is reported through kit::Ended, while a request
// that was queued is reported later, by Dnp30EndControl. A cancellation passes even when the
// device takes no commands.
void Dnp30ControlOutstation(int commid, const kit::Control& control) {
  DNP30PORTPARAM& port = *Dnp30Port(commid);
  const int index = Dnp30FindDevIdxFromControl(port, control.point);
  const auto refuse = [&] { kit::Ended(commid, control, false); };
  if (SioParam[commid].OpenFlag != kPortOpen || index < 0) return refuse();
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  const kit::Control::Phase phase = control.phase();
  if (phase != kit::Control::kCancel && !port.roll.takesCommand(index, device.watch))
    return refuse();
  // A selection would hold the line until its time is over.
  if (phase == kit::Control::kSelect && device.watch.state == kit::DeviceWatch::kSilent)
    return refuse();
  FillControlBlock(device, device.controls.placeOf(control.point), control.step, control.operation);
  const bool direct = device.sYKMessage.iYkMode == YK_DIRECT;
  bool sent = true;
  switch (phase) {
    case kit::Control::kSelect:
      // The execution will go as FUNC_DIRECT_OPERATE, which needs no selection, so this step is
      // reported as done and nothing is sent. With m_iFactoryAndVersion at 0 the selection does go
      // out.
      if (direct && device.m_iFactoryAndVersion != 0) {
        kit::Ended(commid, control, true);
        return;
      }
      device.m_dYkSelectTimeOut = 0;
      device.m_bYkSelectFlag = sent = Send(commid, index, FUNC_SELECT, control);
      break;
    case kit::Control::kExecute:
      sent = Send(commid, index, direct || control.step >= 7 ? FUNC_DIRECT_OPERATE : FUNC_OPERATE,
                  control);
      // Must come after Send, which still reads the object and notes in the request whether a
      // selection was in force.
      Dnp30ClearYkFlag(device);
      break;
    case kit::Control::kCancel:
      // Nothing is sent to the outstation for this; the selection is forgotten here and waiting
      // requests are dropped.
      Dnp30DropControls(commid, device, control.point);
      kit::Ended(commid, control, true);
      break;
    case kit::Control::kNone:
      break;
  }
  if (sent) return;
  Dnp30ClearYkFlag(device);
  refuse();
}

// A response that fits no request is ignored. The top bit of the status doesn't count: 0x80 is a
// success, 0x04 a failure.
void Dnp30AnswerYkytAck(int commid, int index, std::uint32_t object, const YKCONBLOCK& block) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  if (REQUESTED* request = MeantBy(device, object, block))
    Dnp30EndControl(commid, device, *request, (block.Status & 0x7F) == 0);
}
