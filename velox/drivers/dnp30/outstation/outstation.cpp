#include "drivers/dnp30/outstation/outstation.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/sender.h"
#include "driverkit/points/image.h"
#include "drivers/dnp30/clock.h"
#include "drivers/dnp30/link/link.h"
#include "drivers/dnp30/outstation/served.h"
#include "records/state.h"

namespace {

using enum kit::Control::Phase;

constexpr BYTE kRefused = 3;
constexpr BYTE kStatusNotSupported = 4;
constexpr BYTE kStatusRefused = 5;
constexpr WORD kProcessingDelay = 400;  // ms
constexpr double kRepeatedWithin = 10;  // seconds

ANSWERS& AnswersOf(int commid, int device) {
  return Dnp30Port(commid)->m_pDevParam[device].answers;
}

BYTE SequenceOf(int commid, int device) {
  return Dnp30Port(commid)->m_pDevParam[device].m_iALFrameNo;
}

void Dnp30TimeDelay(int commid, int index) {
  const BYTE sequence = SequenceOf(commid, index);
  BYTE room[11];
  ByteWriter response(room, sizeof room);
  response.u8(CTRL_FIRST | CTRL_LAST | CTRL_CONFIRM | sequence).u8(FUNC_RESPONSE).u16le(0);
  dnp3::PutHeader(response, *dnp3::TypeOf(52, 2), dnp3::COUNT_16);
  response.u16le(1).u16le(kProcessingDelay);
  Dnp30SendResponse(commid, index, room);
}

// The indications of its response. Only the time is taken, and there is no restart to clear.
WORD Dnp30Write(int commid, int index, kit::Bytes objects) {
  ByteReader in(objects);
  dnp3::ObjectHeader header;
  WORD indications = 0;
  do {
    if (!dnp3::ReadHeader(in, header)) return IIN_PERFORMING;
    if (header.all) continue;  // names objects without writing any
    const dnp3::ObjectType* type = dnp3::TypeOf(header.group, header.variation);
    if (type == nullptr) return IIN_NO_OBJECT;
    const bool whole = dnp3::ReadObjects(in, header, *type, [&](const dnp3::Object& object) {
      if (type->kind == dnp3::Kind::kTime)
        Dnp30Process_G50(commid, index, object);
      else if (type->kind != dnp3::Kind::kIndications)
        indications = IIN_NO_OBJECT;
    });
    if (!whole) return IIN_PERFORMING;
  } while (in.left() > 0);
  return indications;
}

// The response to a control, which repeats its object. Some drivers say 0 of an opening that is
// done.
void Answer(int commid, const ORDER& order, int object, int operation) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[order.station];
  const bool refused = operation == 3 || operation == 4;
  const BYTE status = !refused ? 0 : object < 0 ? kStatusNotSupported : kStatusRefused;
  BYTE room[32];
  ByteWriter response(room, sizeof room);
  response.u8(CTRL_FIRST | CTRL_LAST | order.sequence).u8(FUNC_RESPONSE).u16le(IIN_PERFORMING);
  dnp3::PutHeaderLike(response, order.header, static_cast<std::uint32_t>(object));
  YKCONBLOCK block = order.block;
  block.Status = static_cast<BYTE>((block.Status & 0x80) | status);
  block.put(response);
  const kit::Bytes fragment(response.data(), response.size());
  // A late answer isn't the one to a later request.
  if (order.sequence == device.m_iALFrameNo && device.answers.response.empty())
    device.answers.response.assign(fragment.begin(), fragment.end());
  Dnp30SendResponse(commid, order.station, fragment);
}

// One control block, the first. What comes of it is answered when the device has answered; the
// indications tell why none was found.
WORD ProcessControl(int commid, int index, kit::Bytes objects, kit::Control::Phase phase,
                    bool answered) {
  if (ServedTables(commid).DiPtr == nullptr) {
    ConsolePrint("pid=%04d: commid_%02d DiPtr is NULL.\n", ProcessId(), commid);
    return IIN_PERFORMING;
  }
  ByteReader in(objects);
  dnp3::ObjectHeader header;
  if (!dnp3::ReadHeader(in, header)) return IIN_PERFORMING;
  const dnp3::ObjectType* type = dnp3::TypeOf(header.group, header.variation);
  if (type == nullptr || type->kind != dnp3::Kind::kControl || type->variation != 1)
    return IIN_NO_OBJECT;
  dnp3::Object object;
  if (!dnp3::ObjectReader(in, header, *type).next(object)) {
    YKCONBLOCK::PrintCutShort();
    return IIN_PERFORMING;
  }

  // A second one would stay behind while the answer shows no error.
  if (in.left() > 0) return IIN_OUT_OF_RANGE;

  const YKCONBLOCK block = YKCONBLOCK::Read(object.bytes);
  const int control = static_cast<int>(object.index);
  const ORDER order{phase, index, SequenceOf(commid, index), header, block};
  const auto way = kit::FindWay(commid, control);
  int operation = block.direction();
  if (phase == kSelect) {
    ConsolePrint("TIP_(%04d): ykstart=%d, provpnt=%d\n", ProcessId(), control,
                 way ? way->provPoint : -1);
    // Nothing moves yet, and some masters name the direction only when they execute.
    if (way && operation == 0) operation = kit::StateOf(way->port, way->point) == 1 ? 1 : 2;
  }
  bool refused = !way || operation == 0 || (phase == kSelect ? way->selecting() : !way->open());
  if (refused) {
    if (way && phase != kSelect) way->giveUp(commid);
    if (answered) Answer(commid, order, control, kRefused);
  } else {
    auto& orders = Dnp30Port(commid)->m_orders;
    orders.erase(control);
    if (answered) orders[control] = order;
    refused = !way->pass(commid, phase, operation);
  }
  if (refused) AnswersOf(commid, index).request.clear();  // nothing moved: it may be tried again
  return 0;
}

// A master repeats a control whose answer it missed. It gets the answer again, and nothing
// moves a second time. Later the same bytes are a new control: some tools always count from 0.
bool IsRepeated(int commid, int index, kit::Bytes fragment) {
  ANSWERS& answers = AnswersOf(commid, index);
  const double now = TimeEx2();
  const bool late = kit::Passed(now, std::exchange(answers.requested, now), kRepeatedWithin);
  if (IsControl(fragment[1]) && !late && std::ranges::equal(fragment, answers.request)) {
    if (!answers.response.empty()) Dnp30SendResponse(commid, index, answers.response);
    return true;
  }
  answers.request.assign(fragment.begin(), fragment.end());
  answers.response.clear();
  return false;
}

// The indications of a request that can't be carried out; 0 when its answer is given, or is to
// come.
WORD Dispatch(int commid, int index, BYTE function, kit::Bytes objects) {
  const auto read = [&]() -> WORD {
    return Dnp30Read(commid, index, objects) ? 0 : IIN_PERFORMING;
  };
  switch (function) {
    case FUNC_READ:
      return read();
    case FUNC_ENABLE_UNSOLICITED:
      // Version 2 reads the classes it names. Other masters would confirm events that come in
      // this response, and throw them away.
      if (Dnp30Port(commid)->m_pDevParam[index].m_iFactoryAndVersion == 2) return read();
      Dnp30EnableUnsolicited(commid, index);
      return 0;
    case FUNC_WRITE:
      Dnp30MakeResponseOnlyIIN(commid, index, Dnp30Write(commid, index, objects));
      return 0;
    case FUNC_SELECT:
      return ProcessControl(commid, index, objects, kSelect, true);
    case FUNC_OPERATE:
    case FUNC_DIRECT_OPERATE:
      return ProcessControl(commid, index, objects, kExecute, true);
    case FUNC_DIRECT_OPERATE_NO_ACK:
      ProcessControl(commid, index, objects, kExecute, false);
      return 0;
    case FUNC_FREEZE:
    case FUNC_FREEZE_CLEAR:
    case FUNC_FREEZE_AT_TIME:
    case FUNC_ASSIGN_CLASS:
      return IIN_PERFORMING;
    case FUNC_DISABLE_UNSOLICITED:
      Dnp30Port(commid)->m_pDevParam[index].m_iEnableAutoSendFlag = false;
      Dnp30MakeResponseOnlyIIN(commid, index, 0);
      return 0;
    case FUNC_DELAY_MEASUREMENT:
      Dnp30TimeDelay(commid, index);
      return 0;
    case FUNC_FREEZE_NO_ACK:
    case FUNC_FREEZE_CLEAR_NO_ACK:
    case FUNC_FREEZE_AT_TIME_NO_ACK:
      return 0;
    default:
      return function < FUNC_RESPONSE ? IIN_NO_FUNCTION : 0;
  }
}

}  // namespace

void Dnp30OutstationTick(int commid, DNP30PORTPARAM& port) {
  if (!port.m_pDevParam.empty()) port.m_pDevParam.front().sAskCheckTimeOfSlave.count();
  TellInvalidPoints(commid, port);
  TellAgainBehindEvents(commid, port);
  const kit::SenderRules rules{.shortest = dnp3::kHeaderBytes, .urgentTogether = true};
  kit::SendNext(commid, TimeEx2(), rules, [&](kit::Command& command, ByteWriter& line) {
    line.bytes(command.frame);
    // On a shared line it keeps off until its frame has gone.
    const double time = Dnp30TimeOnSharedLine(commid, command.frame.size() + 2);
    if (time > 0) SioParam[commid].m_psVelox->WaitTime = time;
  });
}

void Dnp30ProcessRequest(int commid, int index, kit::Bytes fragment, bool inSequence) {
  const BYTE function = fragment[1];
  if (inSequence && function == FUNC_CONFIRM)
    return Dnp30Confirm(commid, index, fragment[0] & CTRL_SEQUENCE);
  // Whatever is asked now ends an answer that is still on its way.
  ANSWERS& answers = AnswersOf(commid, index);
  answers.waiting.clear();
  answers.awaited = -1;
  if (inSequence && IsRepeated(commid, index, fragment)) return;
  const WORD refusal =
      inSequence ? Dispatch(commid, index, function, fragment.subspan(2)) : +IIN_PERFORMING;
  if (refusal == 0) return;
  answers.request.clear();
  Dnp30MakeResponseOnlyIIN(commid, index, refusal);
}

void Dnp30SendResponse(int commid, int index, kit::Bytes fragment) {
  ANSWERS& answers = AnswersOf(commid, index);
  if (answers.awaited >= 0) {
    answers.waiting.emplace_back(fragment.begin(), fragment.end());
    return;
  }
  if ((fragment[0] & CTRL_LAST) == 0) answers.awaited = fragment[0] & CTRL_SEQUENCE;
  Dnp30TLSplitFrame(commid, index, false, kit::kAtOnce, fragment);
}

void Dnp30MakeResponseOnlyIIN(int commid, int index, WORD indications) {
  BYTE room[4];
  ByteWriter(room, sizeof room)
      .u8(CTRL_FIRST | CTRL_LAST | SequenceOf(commid, index))
      .u8(FUNC_RESPONSE)
      .u16le(indications);
  Dnp30SendResponse(commid, index, room);
}

void Dnp30ProvMakeYkYtCommand(int commid, const kit::Control& control) {
  auto& orders = Dnp30Port(commid)->m_orders;
  const auto order = orders.find(control.point);
  if (order == orders.end() || (order->second.phase == kSelect) != control.confirmation) return;
  Answer(commid, orders.extract(order).mapped(), control.point, control.operation);
}

void Dnp30EnableUnsolicited(int commid, int index) {
  Dnp30Port(commid)->m_pDevParam[index].m_iEnableAutoSendFlag = true;
  Dnp30MakeResponseOnlyIIN(commid, index,
                           (Dnp30ProvHaveClass1Data(commid) ? IIN_CLASS1 : 0) |
                               (Dnp30ProvHaveClass2Data(commid) ? IIN_CLASS2 : 0));
}
