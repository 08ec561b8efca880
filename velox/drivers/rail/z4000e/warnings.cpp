// Changes of forwarded points that the template names become texts in the panel's ring of slots.
#include "driverkit/format.h"
#include "driverkit/frame.h"
#include "driverkit/gbtext.h"
#include "driverkit/image.h"
#include "driverkit/source.h"
#include "drivers/rail/z4000e/port.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"
#include "port/portqueue.h"

namespace z4000e {
namespace {

constexpr int kSlots = 50;
constexpr int kSignalAddress = 0x00AB;

template <class Unit, class Value>
const Unit* First(const rail::Table<Unit>& table, Value Unit::*member,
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

// Limits are raw values, before any factor. Empty: no warning.
std::string AnalogWarning(const Port& port, int point, const kit::Source& source) {
  const auto* unit = First(port.m_sYcWarnCfg, &Z4000EAIWARNUNIT::aipnt, point);
  if (unit == nullptr) return {};
  double value = source.raw;
  if (kit::IsSigned(source.port, source.point)) value = static_cast<std::int32_t>(source.raw);
  const auto text = [&](const std::string& content) {
    return unit->ainame + kit::GbText(kit::Format(" (值:%.2f) ", value)) + content;
  };
  if (unit->condition != '#') return IsBeyondLimits(*unit, value) ? text(unit->content) : "";
  const auto* named =
      First(port.m_sProtectCfg, &Z4000EPROTECTUNIT::protectVal, static_cast<float>(value));
  return named != nullptr ? text(named->content) + "\n" : "";
}

std::string DigitalWarning(const Port& port, int point, const kit::Source& source) {
  const auto* unit = First(port.m_sYxWarnCfg, &Z4000EDIWARNUNIT::dipnt, point);
  if (unit == nullptr) return {};
  return unit->diname + kit::GbText(source.status == 1 ? " (状态:合) " : " (状态:分) ") +
         unit->content;
}

// All four frames, or none.
bool MakeZ4000EWarnInfo(int commid, Port& port, const std::string& warning) {
  const std::string text = warning + " " + kit::TimeText(kit::LocalNow());
  const bool queued = PutTogether(commid, kit::kAtOnce, [&] {
    return QueueFrame(commid, port, kText, port.warnStartAddr + port.warnIdx, kit::BytesOf(text)) &&
           QueueByte(commid, port, kWrite, port.itemChangeAddr + port.warnIdx, 1) &&
           QueueByte(commid, port, kSignal, kSignalAddress, 3) &&
           QueueByte(commid, port, kWrite, port.warnConfirmAddr, 1);
  });
  if (queued) port.warnIdx = (port.warnIdx + 1) % kSlots;
  return queued;
}

// False when the poll buffer is full: the rest keep their flags for the next pass.
template <class Served, class Warning>
bool WarnOfChanges(int commid, Port& port, PNT_KIND kind, Served* table, Warning&& warningOf) {
  for (int i = 0; i < kit::ServedCount(commid, kind); ++i) {
    if (table[i].ChangeFlag == 0) continue;
    const std::string warning = warningOf(port, i, kit::SourceOf(commid, kind, i));
    if (!warning.empty() && !MakeZ4000EWarnInfo(commid, port, warning)) return false;
    table[i].ChangeFlag = 0;
  }
  return true;
}

}  // namespace

void Z4000EProvWarnDataProcess(int commid, Port& port) {
  const int master = SioParam[commid].MasterPort;  // a pair has its tables there
  // The flags are both lines': one that is only the reserve mustn't use them up.
  if (master != commid && SioParam[commid].CurrentPort != commid) return;
  SIO_PARAM_VELOX_DEF& tables = *SioParam[IsForwarding(master) ? master : commid].m_psVelox;
  if (tables.AiChange != 0 &&
      WarnOfChanges(commid, port, PNT_AI, ProvAiTable(tables), AnalogWarning))
    tables.AiChange = 0;
  if (tables.DiChange != 0 &&
      WarnOfChanges(commid, port, PNT_DI, ProvDiTable(tables), DigitalWarning))
    tables.DiChange = 0;
}

}  // namespace z4000e
