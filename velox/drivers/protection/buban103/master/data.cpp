// What a relay says, by the type of its ASDU, and its values on their way into the point image.
#include "base/time/xtime.h"
#include "driverkit/line/checksum.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/protection/brought103.h"
#include "drivers/protection/buban103/master/master.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "port/portqueue.h"

namespace buban103 {
namespace {

using iec103::Value;

// Calls use(the port's point) for each of a device's points that `is` picks.
template <class Is, class Use>
void ForPoints(const std::vector<DBINFO>& points, int first, Is&& is, Use&& use) {
  // An entry with ASDU 0 is passed over but keeps its number: with a first point of 100 and the
  // second of three entries empty, points 100 and 102 are left. The search doesn't stop at a
  // match, so two entries with the same address both get the value.
  for (int i = 0; i < std::ssize(points); ++i)
    if (points[i].u8Asdu != 0 && is(points[i])) use(first + i, points[i]);
}

// Goes with a state that has just changed. Where it is absent, the state is stored without an
// event.
struct Change {
  DAY_TIME time;
  kit::EventDetails details;
};

// A contact that is neither off (1) nor on (2) keeps its state, which isn't valid then.
void WriteDoublePoint(int commid, int point, int dpi, std::optional<Change> change) {
  // Values 0 and 3 end here, before an event or a state is written.
  if (dpi != 1 && dpi != 2) return kit::MarkInvalid(commid, PNT_DI, point, 1);
  const BYTE status = dpi == 2;
  if (change) {
    change->details.ends = false;
    kit::WriteEvent(commid, point, status, change->time, kit::kByItself, change->details);
  } else {
    NoteEnd(commid, point);
  }
  kit::WriteState(commid, point, status);
}

// ASDUs 1 and 2. What a relay says in test mode, or about a command, is no state of the plant.
void Buban103TMprocess(const Port& port, const DEVDEF& device, const Asdu& asdu,
                       const iec103::Silence& silence) {
  const BYTE cause = asdu.cot();
  // These three causes make an event with the relay's time. An interrogated or cyclic state is
  // stored without one, and any other cause ends the method.
  const bool change =
      cause == iec103::kSpontaneous || cause == kLocalOperation || cause == kRemoteOperation;
  if (!change && cause != iec103::kInterrogated && cause != iec103::kCyclic) return;
  ByteReader in{asdu.from(6)};
  const int dpi = in.u8() & 3;
  kit::EventDetails details{.type = asdu.type(), .fun = asdu.fun(), .inf = asdu.inf()};
  // The longer ASDU has these four octets between the state and the clock time, so they must be
  // taken before the time is read.
  if (asdu.type() == kRelativeTimeTagged) {
    details.relativeTime = in.u16le();
    details.faultNo = in.u16le();
  }
  const DAY_TIME now = LocalNow();
  // Asked while the reader still stands at the time, since the next line reads on past it.
  const bool doubted = iec103::IsDoubted(in);
  const DAY_TIME told = iec103::Dated(iec103::ReadTimeOfDay(in), now);
  const DAY_TIME time = doubted ? iec103::Undoubted(told, now, silence) : told;
  // One check covers all reads above. An ASDU that is cut short writes nothing, not even the state
  // that was read in full.
  if (!in.ok()) return;
  ForPoints(
      device.model->digitals, device.firstDi,
      [&](const DBINFO& info) {
        // The ASDU type isn't compared, so a point whose template says 1 is also set by ASDU 2,
        // and the other way round.
        return !info.generic() && info.u8Fun == asdu.fun() && info.u8Inf == asdu.inf();
      },
      [&](int point, const DBINFO&) {
        WriteDoublePoint(port.commid, point, dpi,
                         change ? std::optional{Change{time, details}} : std::nullopt);
      });
}

void CopyToProvPort(const Port& port, Bytes frame) {
  // A port that is its own target would get its relays' frames sent back onto its line.
  if (port.provport < 0 || port.provport == port.commid) return;
  Octets copy(frame.begin(), frame.end());
  // The checksum covers the frame as it was received and comes after its last octet: 20 octets
  // leave as 22.
  AppendWord(copy, kit::ModbusCRC(frame));
  SendDataToPort(port.provport, copy.data(), static_cast<int>(copy.size()));
}

// ASDUs 3 and 9: 13 bits with a sign, above the bits for overflow and error. An overloaded relay
// sends the greatest number that fits, with the overflow bit: that stands, for alarms go by it.
void WriteMeasurands(const Port& port, const DEVDEF& device, const Asdu& asdu) {
  constexpr WORD kError = 2;
  // The announced count isn't trusted beyond the octets that are there: 9 announced with 10 octets
  // of values gives 5.
  const std::size_t count = std::min<std::size_t>(asdu.vsq() & 0x7F, asdu.from(6).size() / 2);
  ForPoints(
      device.model->analogs, device.firstAi,
      [&](const DBINFO& info) {
        return info.u8Asdu == asdu.type() && info.u8Fun == asdu.fun() && info.u8Inf == asdu.inf() &&
               info.position >= 1 && info.position <= count;
      },
      [&](int point, const DBINFO& info) {
        // Positions count from 1 and the values begin at octet 6: position 1 is read at 6,
        // position 3 at 10.
        const WORD word = asdu.word(4 + 2 * std::size_t{info.position});
        if ((word & kError) != 0) return kit::MarkInvalid(port.commid, PNT_AI, point, 1);
        // The shift drops the three low bits and keeps the sign: 0xFFF8 is -8 and gives -1, while
        // 0x7FF9, the greatest number with its overflow bit, gives 4095.
        kit::WriteRaw(port.commid, PNT_AI, point,
                      static_cast<DWORD>(static_cast<std::int16_t>(word) >> 3));
      });
}

void WriteNumber(int commid, PNT_KIND kind, int point, const Value& value) {
  if (value.error) return kit::MarkInvalid(commid, kind, point, 1);
  if (value.iDataType == Value::kFloat) {
    kit::WriteValue(commid, kind, point, value.fValue);
  } else if (value.number()) {
    const bool sign = value.iDataType == Value::kSigned;
    // Widened by its own kind, so that an unsigned 4000000000 stays positive and a signed -1 stays
    // -1.
    const std::int64_t number = sign ? std::int64_t{value.iValue} : value.uValue;
    kit::WriteRaw(commid, kind, point, static_cast<DWORD>(number));
    // A counter also gets the wide number, as the raw value above is cut to a DWORD. A float
    // doesn't come this way.
    if (kind == PNT_PI) kit::WriteCounter(commid, point, number);
  }
}

// An event carries its own time, but becomes a Change just when the relay sent it by itself. Two
// bits are taken as a double point, so 0 and 3 make the state invalid. A single bit or a number is
// on for anything but zero, and can't become invalid. Other types leave the point as it is.
void WriteGenericState(int commid, int point, const Value& value, bool spontaneous) {
  if (value.iDataType == Value::kEvent)
    WriteDoublePoint(commid, point, static_cast<int>(value.uValue),
                     spontaneous ? std::optional{Change{value.systime, {}}} : std::nullopt);
  else if (value.iBinaryNum == 2)
    WriteDoublePoint(commid, point, static_cast<int>(value.uValue), std::nullopt);
  else if (value.iBinaryNum == 1 || value.number())
    WriteDoublePoint(commid, point, FloatOf(value) != 0 ? 2 : 1, std::nullopt);
}

// Null both for a number that the template lacks and for a group of another type, so callers need
// one test.
GROUPDEF* SettingsGroup(DEVDEF& device, BYTE number) {
  const auto group = std::ranges::find(device.m_saGroupDef, number, &GROUPDEF::number);
  const bool settings =
      group != device.m_saGroupDef.end() && group->info->m_iDataType == GROUP_SETTINGS;
  return settings ? &*group : nullptr;
}

void WriteGenericValues(Port& port, DEVDEF& device, const Asdu& asdu,
                        const iec103::Silence& silence) {
  static constexpr iec103::Dialect kStandard{.bitsCounted = true, .ownType = iec103::kOtherInteger};
  const Model& model = *device.model;
  const DAY_TIME now = LocalNow();
  const bool news = asdu.cot() == iec103::kSpontaneous;
  iec103::SetWalk walk{asdu, kStandard};
  for (iec103::DataSet set; walk.next(set);) {
    if (set.kod != iec103::kActualValue) continue;
    // The set isn't used up by this: its values still go to any points that the template has for
    // the same entries.
    if (GROUPDEF* group = SettingsGroup(device, set.group))
      KeepReportedSettings(port, device, *group, asdu, set);
    for (const Value& value :
         iec103::Values(set, kStandard, now, news ? std::optional(silence) : std::nullopt)) {
      const auto is = [&](const DBINFO& info) {
        // One set may bring several values, which belong to successive entries: the value with
        // index 2 in a set for entry 5 is that of entry 7.
        return info.isEntry(set.group, set.entry + value.index);
      };
      ForPoints(model.analogs, device.firstAi, is,
                [&](int point, auto&) { WriteNumber(port.commid, PNT_AI, point, value); });
      ForPoints(model.counters, device.firstPi, is,
                [&](int point, auto&) { WriteNumber(port.commid, PNT_PI, point, value); });
      ForPoints(model.digitals, device.firstDi, is, [&](int point, auto&) {
        if (asdu.cot() != iec103::kInterrogated)
          return WriteGenericState(port.commid, point, value, news);
        // As of those of ASDU 1, a relay may tell the raised ones only.
        const auto storing = kit::BroughtBy(port.commid, device.index).changes();
        // The object above is named so that it lives until this write is over. As a temporary it
        // would be gone before.
        WriteGenericState(port.commid, point, value, news);
      });
    }
  }
}

// An answer is of the group that was read. What a relay tells by itself, and what an interrogation
// brings, is of any groups.
bool IsReport(const Asdu& asdu) {
  const bool unasked = asdu.cot() == iec103::kSpontaneous || asdu.cot() == iec103::kCyclic ||
                       asdu.cot() == iec103::kInterrogated;
  // An answer to a write is no report, even with one of these causes. Reading all groups is one
  // with any cause.
  return asdu.inf() == iec103::kReadAllGroups || (unasked && asdu.inf() < iec103::kWriteEntry);
}

void Buban103GDprocess(Port& port, DEVDEF& device, const Asdu& asdu,
                       const iec103::Silence& silence) {
  const BYTE inf = asdu.inf();
  const bool passed = port.uVeloxCmdFlag == Port::kForwardingSide;
  if (inf == iec103::kWriteExecute || inf == iec103::kWriteAbort) {
    const bool kept = inf == iec103::kWriteExecute && asdu.cot() == iec103::kWriteRefused;
    Held& held = HeldBy(port, device);
    // While executes has a value the answer to an execution is due, otherwise that to an abort. An
    // answer of the other sort changes neither held.write nor held.executes.
    const bool awaited = held.executes.has_value() == (inf == iec103::kWriteExecute);
    // Must come before the reset below it. A refused execution leaves the write as kNobodys, while
    // an accepted one or an abort leaves kNothing.
    if (held.write == Held::kEnds && awaited) held.write = kept ? Held::kNobodys : Held::kNothing;
    if (awaited) held.executes.reset();
    if (passed) Buban103WriteFIXGDprocess(port, device, asdu);
    if (inf == iec103::kWriteAbort) device.abortedAt.reset();
    if (!passed && inf == iec103::kWriteAbort) WriteGivenUp(port, device);
    if (!passed && inf == iec103::kWriteExecute)
      WriteExecuted(port, device, asdu.cot() != iec103::kWriteRefused);
    return;
  }
  const bool report = IsReport(asdu);
  // An answer may come in several ASDUs. The read is over with the one that announces no more, and
  // until then it stays marked as under way.
  if (inf == iec103::kReadGroup && !report && !asdu.continues()) {
    device.readingSince.reset();
    device.reads = {};
  }
  if (inf == iec103::kReadAllGroups && asdu.cot() == iec103::kInterrogationOver)
    EndFirstInterrogation(port, device);

  // Only the first group in the ASDU decides the way it takes, since an answer concerns the one
  // group that was asked for.
  GROUPDEF* group = SettingsGroup(device, asdu.firstGroup());
  if (report || group == nullptr) {
    // Answers to writes and refused reads hold no values for the points, so they end here.
    if (inf < iec103::kWriteEntry && asdu.cot() != iec103::kReadRefused)
      WriteGenericValues(port, device, asdu, silence);
  } else if (passed && inf == iec103::kWritePrepare) {
    Buban103WriteAckFIXGDprocess(port, device, asdu);
  } else {
    // Reads of settings come here, and so does the answer to a prepared write unless the command
    // is from the forwarding side.
    Buban103GDprocessWithPFIX(port, device, *group, asdu);
  }
}

void Buban103IRCprocess(Port& port, DEVDEF& device, const Asdu& asdu) {
  if (device.ProtocolVersion != Family::kMalata) {
    // Here the interrogation is just marked as due, whereas a kMalata relay is sent its clock and
    // its query at once, in that order.
    if (asdu.cot() == kPowerOn) device.interrogationDue = true;
  } else if (asdu.cot() == kRestart) {
    MakeTimeSyn_CAsdu6(port, device, true);
    Malata103_MakeAllQuery_asdu21(port, device);
  }
}

}  // namespace

// Takes one frame from its relay to the image. The relay is found first, because it is what turns
// the line's form of the ASDU into the plain one that all later steps read. Frames from an address
// that the station doesn't have are dropped.
void ProcessAsdu(Port& port, const Station& station, const ft12::Frame& frame) {
  const auto found =
      std::ranges::find(station.relays, Asdu{frame.asdu}.address(), &Device::m_u8DevAddr);
  if (found == station.relays.end()) return;
  DEVDEF& device = **found;
  const Octets plain = device.fromLine(frame.asdu);
  const Asdu asdu{plain};
  // The steps below read the function and information numbers, which end with the sixth octet.
  if (asdu.size() < 6) return;
  // Lives until the method returns, so that it spans every write made below.
  const auto storing = protection::Brings(port.commid, device.index, asdu);
  const bool states = protection::TellsStates(asdu);
  // A relay for which this holds owes a full interrogation, and its group reads start afresh.
  if (device.presence.tells(asdu.cot() == iec103::kCyclic)) {
    device.interrogationDue = true;
    device.reads = {};
  }
  if (states) {
    kit::OfPair<Interrogable>(port.commid, device.index).answers = true;
    device.statesSince.reset();
    device.states.hears(true, TimeEx2());
  }
  const iec103::Silence silence = station.watch.lastSilence(TimeEx2());
  // Comes before the answers to controls, since a relay answers a general command with ASDU 1. The
  // port for copies thus gets that answer too, and gets the frame as it came from the line, not
  // the plain ASDU.
  if (asdu.type() == kTimeTagged || asdu.type() == kRelativeTimeTagged) {
    Buban103TMprocess(port, device, asdu, silence);
    CopyToProvPort(port, frame.whole);
  }
  // An answer to a control goes no further. A generic one would otherwise be taken for the outcome
  // of a write of settings.
  if (TakeControlAnswer(port, device, asdu)) return;
  switch (asdu.type()) {
    case kMeasurandsI:
    case kMeasurandsII:
      return WriteMeasurands(port, device, asdu);
    case iec103::kIdentification:
      return Buban103IRCprocess(port, device, asdu);
    case iec103::kInterrogationEnd:
      return EndFirstInterrogation(port, device);
    case iec103::kGenericData:
      return Buban103GDprocess(port, device, asdu, silence);
    case kSettings:
      return Buban103XujiSettingprocess(port, device, asdu);
    default:
      // Time-tagged ASDUs that answered no control arrive here too, after their states have been
      // stored.
      return TakeRecordAsdu(port, device, asdu);
  }
}

}  // namespace buban103
