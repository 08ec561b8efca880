// A served device's frames, points and request slots.
#include "base/time/xtime.h"
#include "drivers/protection/buban103/slave/slave.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"
#include "records/state.h"

namespace buban103 {
namespace {

int FirstOf(const Device& device, PNT_KIND kind) {
  if (kind == PNT_FIX) return device.firstFix;
  return kind == PNT_DI ? device.firstDi : kind == PNT_AI ? device.firstAi : device.firstPi;
}

}  // namespace

// A forwarding port has no event queue and tables of its own in use here, but those of its master
// port.
int TablePort(const Port& port) {
  const int master = SioParam[port.commid].MasterPort;
  return IsForwarding(master) ? master : port.commid;
}

SIO_PARAM_VELOX_DEF& TablesOf(const Port& port) { return *SioParam[TablePort(port)].m_psVelox; }

// 13 bits above the quality. Masters read them with or without their sign.
DWORD MeasurandOf(const kit::Source& source) {
  // Thirteen bits hold -4096 to 4095 with a sign and 0 to 8191 without, so both ranges together
  // are let through.
  constexpr int kLeast = -4096, kMost = 8191;
  constexpr int kOverflow = 1, kError = 2;
  // Counts that 32 bits don't hold are all ones, as -1 is.
  constexpr DWORD kAllOnes = 0xFFFFFFFF;
  // Only the value tells the two apart; a true -1 stays -1, and the other becomes 8192, one too
  // many, and is marked as overflow.
  const bool beyond = source.raw == kAllOnes && source.value >= 0x1p31F;
  const int value = beyond ? kMost + 1 : static_cast<int>(source.raw);
  const int held = std::clamp(value, kLeast, kMost);
  // Three low bits are left for the quality. 10000 is held at 8191, and 8191 * 8 + 1 gives 65529.
  return static_cast<DWORD>(held * 8 | (held != value ? kOverflow : 0) |
                            (source.valid ? 0 : kError));
}

void AppendTime(Octets& asdu, const DAY_TIME& time) {
  Append(asdu, Bytes(iec103::SevenOctets(time)).first(4));
}

Octets Served::genericHead(BYTE cause, BYTE inf, BYTE rii) const {
  Octets asdu = head(iec103::kGenericData, kOneObject, cause, iec103::kGenericFunction, inf);
  Append(asdu, Octets{rii, 0});
  return asdu;
}

std::size_t Served::frameLength(const Octets& asdu) const {
  return 6 + asdu.size() + (device.wideAddress ? 1 : 0);
}

bool Served::hasRoom(const Octets& asdu, const DBINFO& entry) const {
  // Asked before a set is appended: one with 4 bytes of data needs 12.
  return frameLength(asdu) + entry.u8DataLen + 8 <= kFullFrame;
}

void Served::answer(Octets asdu) const {
  // ProvMakeFrame also keeps the frame as the station's last answer, for a repeated request.
  ProvMakeFrame(port, device.m_uchLinkAddr, ft12::kData, device.toLine(std::move(asdu)));
}

void Served::noData() const { ProvMakeFrame(port, device.m_uchLinkAddr, ft12::kNoData); }

std::span<const DBINFO> Served::points(PNT_KIND kind) const {
  const std::span<const DBINFO> all = kind == PNT_DI   ? model().digitals
                                      : kind == PNT_AI ? model().analogs
                                                       : model().counters;
  // The port may serve fewer points than the model has. With 110 served and firstDi 100, 10 of 20
  // digitals remain; with 90 served, none.
  const int room = kit::ServedCount(port.commid, kind) - FirstOf(device, kind);
  return all.first(std::clamp(room, 0, static_cast<int>(all.size())));
}

kit::Source Served::source(PNT_KIND kind, int index) const {
  return kit::SourceOf(port.commid, kind, FirstOf(device, kind) + index);
}

// Meant for digitals and analogs only, as any other kind would land in the analog table.
bool Served::changed(PNT_KIND kind, int index) const {
  const int point = FirstOf(device, kind) + index;
  return (kind == PNT_DI ? ProvDiTable(TablesOf(port))[point].ChangeFlag
                         : ProvAiTable(TablesOf(port))[point].ChangeFlag) != 0;
}

// The change senders in polls.cpp take the mark before they read the value, so that a change in
// between is marked anew and told later.
bool Served::takeChange(PNT_KIND kind, int index) const {
  const bool was = changed(kind, index);
  const int point = FirstOf(device, kind) + index;
  if (kind == PNT_DI)
    ProvDiTable(TablesOf(port))[point].ChangeFlag = 0;
  else
    ProvAiTable(TablesOf(port))[point].ChangeFlag = 0;
  return was;
}

void Served::markChange(int digital) const {
  SIO_PARAM_VELOX_DEF& tables = TablesOf(port);
  ProvDiTable(tables)[device.firstDi + digital].ChangeFlag = 1;
  // Without the port's mark WithChangedDigital wouldn't look at the point's.
  tables.DiChange = 1;
}

PROV_MASTERPARAM* Served::stored(BYTE pollClass) const {
  // A slot's bNextNo is the poll class that fetches its answer; 0 means free.
  const auto slot = std::ranges::find(device.HaveInHand, pollClass, &PROV_MASTERPARAM::bNextNo);
  return slot == device.HaveInHand.end() ? nullptr : &*slot;
}

bool Served::canStore() const { return stored(0) != nullptr; }

PROV_MASTERPARAM* Served::store(Bytes asdu, BYTE pollClass) const {
  PROV_MASTERPARAM* slot = stored(0);
  // The slot is overwritten whole, so nothing of an earlier request remains. With no slot free the
  // result is null, and the link layer refuses the request.
  if (slot != nullptr)
    *slot = {.TransitorilyBuf = {asdu.begin(), asdu.end()},
             .bNextNo = pollClass,
             .u8GroupIdx = kFirstStep,
             .since = TimeEx2()};
  return slot;
}

}  // namespace buban103
