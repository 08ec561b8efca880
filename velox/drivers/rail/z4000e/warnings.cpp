// Changes of forwarded points that the template names become texts in the panel's ring of slots.
// The image also marks a digital point whose state is known for the first time, or again, and an
// analog one at each small move: those are no changes.
#include "base/text/format.h"
#include "base/text/gbtext.h"
#include "base/time/xtime.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/image.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/rail/z4000e/port.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"
#include "port/portqueue.h"

namespace z4000e {
namespace {

constexpr int kSlots = 50;
constexpr int kSignalAddress = 0x00AB;

// What was last seen of the points, by either line of a pair.
struct Seen {
  struct Digital {
    bool known = false, away = false;
    BYTE status = 0;

    bool hasChanged(const kit::Source& now) const {
      return known && now.valid && (!away || now.status != status);
    }
    void take(const kit::Source& now) {
      away = !now.valid;
      if (now.valid) known = true, status = now.status;
    }
  };
  std::vector<Digital> digitals;
  std::vector<int> beyond;  // an analog's warning that stands; 0: none
};

template <class Unit, class Value>
const Unit* First(const kit::Table<Unit>& table, Value Unit::*member,
                  std::type_identity_t<Value> value) {
  const auto found = std::ranges::find(table.rows, value, member);
  return found == table.rows.end() ? nullptr : &*found;
}

bool IsBeyondLimits(const Z4000EAIWARNUNIT& unit, double value) {
  const double first = unit.criticalVal1, second = unit.criticalVal2;
  switch (unit.condition) {
    case '<':
      return value < first;
    case '>':
      return value > first;
    case '&':
      return first < value && value < second;
    case '$':
      return value > second || value < first;
    default:
      return false;
  }
}

// Limits are raw values, before any factor. A computed one has its sign, too.
double ValueOf(const kit::Source& source) {
  if (IsForwarding(source.port) || kit::IsSigned(source.port, source.point))
    return static_cast<std::int32_t>(source.raw);
  return source.raw;
}

// The warning that a value calls for: 1, or the number of its text; 0: none.
int WarningOf(const Port& port, const Z4000EAIWARNUNIT& unit, double value) {
  if (unit.condition != '#') return IsBeyondLimits(unit, value) ? 1 : 0;
  const auto* named =
      First(port.m_sProtectCfg, &Z4000EPROTECTUNIT::protectVal, static_cast<float>(value));
  return named != nullptr ? static_cast<int>(named - port.m_sProtectCfg.rows.data()) + 1 : 0;
}

std::string AnalogText(const Port& port, const Z4000EAIWARNUNIT& unit, double value, int warning) {
  const std::string front = unit.ainame + GbText(Format(" (值:%.2f) ", value));
  if (unit.condition != '#') return front + unit.content;
  return front + port.m_sProtectCfg.rows[warning - 1].content + "\n";
}

std::string DigitalText(const Z4000EDIWARNUNIT& unit, BYTE status) {
  return unit.diname + GbText(status == 1 ? " (状态:合) " : " (状态:分) ") + unit.content;
}

// All four frames, or none.
bool MakeZ4000EWarnInfo(int commid, Port& port, const std::string& warning) {
  const std::string text = warning + " " + TimeText(LocalNow());
  const bool queued = PutTogether(commid, kit::kAtOnce, [&] {
    return QueueFrame(commid, port, kText, port.warnStartAddr + port.warnIdx, kit::BytesOf(text)) &&
           QueueByte(commid, port, kWrite, port.itemChangeAddr + port.warnIdx, 1) &&
           QueueByte(commid, port, kSignal, kSignalAddress, 3) &&
           QueueByte(commid, port, kWrite, port.warnConfirmAddr, 1);
  });
  if (queued) port.warnIdx = (port.warnIdx + 1) % kSlots;
  return queued;
}

// Both are false when the poll buffer is full: the rest keep their flags for the next pass.
bool WarnOfAnalogs(int commid, Port& port, Seen& seen, PROV_AI_PNT* table) {
  seen.beyond.resize(kit::ServedCount(commid, PNT_AI));
  for (int i = 0; i < std::ssize(seen.beyond); ++i) {
    if (table[i].ChangeFlag == 0) continue;
    const auto* unit = First(port.m_sYcWarnCfg, &Z4000EAIWARNUNIT::aipnt, i);
    const kit::Source source = kit::SourceOf(commid, PNT_AI, i);
    if (unit != nullptr && source.valid) {
      const double value = ValueOf(source);
      const int warning = WarningOf(port, *unit, value);
      if (warning != 0 && warning != seen.beyond[i] &&
          !MakeZ4000EWarnInfo(commid, port, AnalogText(port, *unit, value, warning)))
        return false;
      seen.beyond[i] = warning;
    }
    table[i].ChangeFlag = 0;
  }
  return true;
}

bool WarnOfDigitals(int commid, Port& port, Seen& seen, PROV_DI_PNT* table) {
  for (int i = 0; i < std::ssize(seen.digitals); ++i) {
    if (table[i].ChangeFlag == 0) continue;
    const auto* unit = First(port.m_sYxWarnCfg, &Z4000EDIWARNUNIT::dipnt, i);
    const kit::Source source = kit::SourceOf(commid, PNT_DI, i);
    if (unit != nullptr && !MakeZ4000EWarnInfo(commid, port, DigitalText(*unit, source.status)))
      return false;
    seen.digitals[i].take(source);
    table[i].ChangeFlag = 0;
  }
  return true;
}

SIO_PARAM_VELOX_DEF& TablesOf(int commid) {
  const int master = SioParam[commid].MasterPort;  // a pair has its tables there
  return *SioParam[IsForwarding(master) ? master : commid].m_psVelox;
}

}  // namespace

void FollowStates(int commid) {
  auto& digitals = kit::OfPair<Seen>(commid, 0).digitals;
  const int count = kit::ServedCount(commid, PNT_DI);
  PROV_DI_PNT* table = ProvDiTable(TablesOf(commid));
  const bool begins = std::ssize(digitals) != count;
  if (begins) digitals.assign(count, {});
  for (int i = 0; i < count; ++i) {
    if (!begins && table[i].ChangeFlag == 0) continue;
    const kit::Source source = kit::SourceOf(commid, PNT_DI, i);
    if (digitals[i].hasChanged(source)) continue;
    digitals[i].take(source);
    table[i].ChangeFlag = 0;
  }
}

void Z4000EProvWarnDataProcess(int commid, Port& port) {
  // The flags are both lines': one that is only the reserve mustn't use them up.
  if (SioParam[commid].MasterPort != commid && SioParam[commid].CurrentPort != commid) return;
  SIO_PARAM_VELOX_DEF& tables = TablesOf(commid);
  Seen& seen = kit::OfPair<Seen>(commid, 0);
  if (tables.AiChange != 0 && WarnOfAnalogs(commid, port, seen, ProvAiTable(tables)))
    tables.AiChange = 0;
  if (tables.DiChange != 0 && WarnOfDigitals(commid, port, seen, ProvDiTable(tables)))
    tables.DiChange = 0;
}

}  // namespace z4000e
