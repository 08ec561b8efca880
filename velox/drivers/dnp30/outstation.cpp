#include "drivers/dnp30/outstation.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/xtime.h"
#include "driverkit/image.h"
#include "driverkit/passdown.h"
#include "driverkit/watch.h"
#include "drivers/dnp30/clock.h"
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

// Which way a breaker moves. A pulse doesn't say it: the same pulse trips and closes. 0: nowhere.
int DirectionOf(const YKCONBLOCK& block) {
  switch (block.tripOrClose()) {
    case YKCONBLOCK::CLOSE:
      return 1;
    case YKCONBLOCK::TRIP:
      return 2;
    case YKCONBLOCK::NO_DIRECTION:
      return block.code() == YKCONBLOCK::LATCH_ON    ? 1
             : block.code() == YKCONBLOCK::LATCH_OFF ? 2
                                                     : 0;
    default:
      return 0;
  }
}

// The response to a control, which repeats its block.
void Answer(int commid, int index, BYTE sequence, int object, int operation, YKCONBLOCK block) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  const bool done = operation == 1 || operation == 2;
  const BYTE status = done ? 0 : object < 0 ? kStatusNotSupported : kStatusRefused;
  BYTE room[22];
  ByteWriter response(room, sizeof room);
  response.u8(CTRL_FIRST | CTRL_LAST | sequence).u8(FUNC_RESPONSE);
  response.u16le(operation != 0 ? IIN_PERFORMING : 0);
  dnp3::PutHeader(response, *dnp3::TypeOf(12, 1), dnp3::INDEXED_16);
  response.u16le(1).u16le(static_cast<WORD>(object));
  block.Status = static_cast<BYTE>((block.Status & 0x80) | status);
  block.put(response);
  // A late answer to a selection isn't the one to a later request.
  if (sequence == device.m_iALFrameNo && device.answers.response.empty())
    device.answers.response.assign(room, room + sizeof room);
  Dnp30SendResponse(commid, index, room);
}

// One control block, the first. False when the port has no points to control.
bool ProcessControl(int commid, int index, kit::Bytes objects, kit::Control::Phase phase,
                    bool answered) {
  if (SioParam[commid].m_psVelox->DiPtr == nullptr) {
    ConsolePrint("pid=%04d: commid_%02d DiPtr is NULL.\n", ProcessId(), commid);
    return false;
  }
  ByteReader in(objects);
  dnp3::ObjectHeader header;
  if (!dnp3::ReadHeader(in, header) || header.group != 12) return true;
  const dnp3::ObjectType* type = dnp3::TypeOf(header.group, header.variation);
  if (type == nullptr || header.count == 0) return true;
  dnp3::Object object;
  if (!dnp3::ObjectReader(in, header, *type).next(object)) {
    YKCONBLOCK::TellCutShort();
    return true;
  }

  const YKCONBLOCK block = YKCONBLOCK::Read(object.bytes);
  const int control = static_cast<int>(object.index);
  const BYTE sequence = SequenceOf(commid, index);
  const auto way = kit::FindWay(commid, control);
  int operation = DirectionOf(block);
  if (phase == kSelect) {
    ConsolePrint("TIP_(%04d): ykstart=%d, provpnt=%d\n", ProcessId(), control,
                 way ? way->provPoint : -1);
    // Nothing moves yet, and some masters name the direction only when they execute.
    if (way && operation == 0) operation = kit::StateOf(way->port, way->point) == 1 ? 1 : 2;
  }
  bool refused = !way || operation == 0 || (phase == kSelect ? way->selecting() : !way->open());
  if (!refused) {
    if (phase == kSelect) Dnp30Port(commid)->m_selections[control] = {index, sequence, block};
    refused = !way->pass(commid, phase, operation);
    if (phase == kSelect) return true;  // the device answers
  }
  if (answered) Answer(commid, index, sequence, control, refused ? kRefused : operation, block);
  if (refused) AnswersOf(commid, index).request.clear();  // nothing moved: it may be tried again
  return true;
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

// False for a request that can't be carried out.
bool Dispatch(int commid, int index, BYTE function, kit::Bytes objects) {
  switch (function) {
    case FUNC_READ:
      return Dnp30Read(commid, index, objects);
    case FUNC_ENABLE_UNSOLICITED:
      // Version 2 reads the classes it names. Other masters would confirm events that come in
      // this response, and throw them away.
      if (Dnp30Port(commid)->m_pDevParam[index].m_iFactoryAndVersion == 2)
        return Dnp30Read(commid, index, objects);
      Dnp30EnableUnsolicited(commid, index);
      return true;
    case FUNC_WRITE:
      Dnp30MakeResponseOnlyIIN(commid, index, Dnp30Write(commid, index, objects));
      return true;
    case FUNC_SELECT:
      return ProcessControl(commid, index, objects, kSelect, true);
    case FUNC_OPERATE:
    case FUNC_DIRECT_OPERATE:
      return ProcessControl(commid, index, objects, kExecute, true);
    case FUNC_DIRECT_OPERATE_NO_ACK:
      return ProcessControl(commid, index, objects, kExecute, false);
    case FUNC_FREEZE:
    case FUNC_FREEZE_CLEAR:
    case FUNC_FREEZE_AT_TIME:
    case FUNC_ASSIGN_CLASS:
      return false;
    case FUNC_DISABLE_UNSOLICITED:
      Dnp30Port(commid)->m_pDevParam[index].m_iEnableAutoSendFlag = false;
      Dnp30MakeResponseOnlyIIN(commid, index, 0);
      return true;
    case FUNC_DELAY_MEASUREMENT:
      Dnp30TimeDelay(commid, index);
      return true;
    default:
      return true;
  }
}

}  // namespace

void Dnp30ProcessRequest(int commid, int index, kit::Bytes fragment, bool inSequence) {
  const BYTE function = fragment[1];
  if (inSequence && function == FUNC_CONFIRM)
    return Dnp30Confirm(commid, index, fragment[0] & CTRL_SEQUENCE);
  // Whatever is asked now ends an answer that is still on its way.
  ANSWERS& answers = AnswersOf(commid, index);
  answers.waiting.clear();
  answers.awaited = -1;
  if (inSequence && IsRepeated(commid, index, fragment)) return;
  if (!inSequence || !Dispatch(commid, index, function, fragment.subspan(2)))
    Dnp30MakeResponseOnlyIIN(commid, index, IIN_PERFORMING);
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
  const auto waiting = Dnp30Port(commid)->m_selections.extract(control.point);
  if (waiting.empty()) return;
  const SELECTION& selection = waiting.mapped();
  Answer(commid, selection.station, selection.sequence, control.point, control.operation,
         selection.block);
}

void Dnp30EnableUnsolicited(int commid, int index) {
  Dnp30Port(commid)->m_pDevParam[index].m_iEnableAutoSendFlag = true;
  Dnp30MakeResponseOnlyIIN(commid, index,
                           (Dnp30ProvHaveClass1Data(commid) ? IIN_CLASS1 : 0) |
                               (Dnp30ProvHaveClass2Data(commid) ? IIN_CLASS2 : 0));
}
