/*
 * Finds the points that a device or a whole port publishes, by range or by name, and keeps track
 * of which values the cloud has yet to hear. Each device owns one run per kind in the table that
 * its port serves, and most functions start from that run. Lookups by name go through Search(),
 * which scans the table or, while a NamesAtHand lives, soon changes to a sorted index.
 * ForgetChange() records what was told, and Said::changeAgain() relies on that record when it
 * marks values as outdated.
 */
#include "drivers/cloud/mqtt_pubsub/points.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/bytes.h"
#include "base/text/charset.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "point/pointimage.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"
#include "records/state.h"
#include "route/bysource.h"

namespace pubsub {
namespace {

constexpr BYTE kShownOld = 2;  // a change flag: the cloud has an old value in place of a newer one

// Places in the served table, without `end`. A start beyond the table gives an end before it:
// first 10, count 5 and 8 served make {10, 8}. So emptiness is tested with >=, not with ==.
struct Run {
  int first;
  int end;
};

// As far as the port's table reaches.
Run RunOf(const Port& port, const Device& device, PNT_KIND kind) {
  const Point any{{}, kind};
  const int first = any.byKind(device.aipntstart, device.dipntstart, device.pipntstart);
  const int count = any.byKind(device.ai_num, device.di_num, device.pi_num);
  return {first, std::min(first + count, kit::ServedCount(port.commid, kind))};
}

bool IsEmpty(Run run) { return run.first >= run.end; }

void AddPoints(const Port& port, Run run, PNT_KIND kind, std::vector<Point>& points) {
  points.reserve(points.size() + std::max(run.end - run.first, 0));
  for (int i = run.first; i < run.end; ++i)
    points.push_back({kit::SourceOf(port.commid, kind, i), kind, i - run.first, i});
}

// Of an analog or a digital; its source isn't looked at.
std::string_view NameOf(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND kind, int point) {
  return kind == PNT_AI ? TextOf(ProvAiTable(tables)[point].name)
                        : TextOf(ProvDiTable(tables)[point].name);
}

// Names with their points, of each port and kind that was searched.
using SortedNames = std::vector<std::pair<std::string_view, int>>;
struct Sorted {
  int searches = 0;
  std::map<std::pair<int, PNT_KIND>, SortedNames> names;
};
// Engaged only while a NamesAtHand lives. The names are views into the tables, which must not be
// replaced meanwhile.
std::optional<Sorted> atHand;

const SortedNames& NamesOf(const Port& port, PNT_KIND kind) {
  SortedNames& names = atHand->names[{port.commid, kind}];
  if (!names.empty()) return names;
  const SIO_PARAM_VELOX_DEF& tables = ServedTables(port);
  for (int i = 0; i < kit::ServedCount(port.commid, kind); ++i)
    names.emplace_back(NameOf(tables, kind, i), i);
  std::ranges::sort(names);
  return names;
}

// The first of the run that has the name, or its end.
int FindIn(const Port& port, Run run, std::string_view name, PNT_KIND kind) {
  constexpr int kFewSearches = 10;
  // Sorting a whole table doesn't pay for a few names, so the first ten searches scan. Without a
  // NamesAtHand each one does.
  if (!atHand || ++atHand->searches <= kFewSearches) {
    const SIO_PARAM_VELOX_DEF& tables = ServedTables(port);
    while (run.first < run.end && NameOf(tables, kind, run.first) != name) ++run.first;
    return run.first;
  }
  const SortedNames& names = NamesOf(port, kind);
  // Equal names are sorted by place, so this finds the first one from the run's start on. With a
  // name at 3 and 12, the run {10, 20} gets 12; the run {4, 10} gets 12 too, which min() turns
  // into its end: not found.
  const auto found = std::ranges::lower_bound(names, std::pair(name, run.first));
  return found != names.end() && found->first == name ? std::min(found->second, run.end) : run.end;
}

std::optional<kit::Source> Search(const Port& port, Run run, std::string_view name, PNT_KIND kind) {
  // Unnamed points would all match an empty name.
  if (name.empty() || run.first >= run.end) return std::nullopt;
  int found = FindIn(port, run, name, kind);
  // A cloud may write it as the configuration does.
  if (const std::string converted = ToUtf8(name); converted != name && !converted.empty())
    found = std::min(found, FindIn(port, run, converted, kind));
  return found < run.end ? std::optional(kit::SourceOf(port.commid, kind, found)) : std::nullopt;
}

// The last name of the run, for the console.
std::string LastName(const Port& port, Run run, PNT_KIND kind) {
  const SIO_PARAM_VELOX_DEF& tables = ServedTables(port);
  while (run.first < run.end && NameOf(tables, kind, run.end - 1).empty()) --run.end;
  return run.first < run.end ? std::string(NameOf(tables, kind, run.end - 1)) : "";
}

std::optional<kit::Source> FindNamed(const Port& port, Run run, std::string_view name,
                                     PNT_KIND kind) {
  // A view needn't end in a zero, which %s depends on.
  const std::string asked(name);
  if (const auto source = Search(port, run, name, kind)) {
    const std::string found(source->name);
    ConsolePrint("find %s %s [%s](%s)\n", kind == PNT_AI ? "ai" : "di", asked.c_str(),
                 found.c_str(), found.c_str());
    return source;
  }
  if (kind == PNT_AI)
    ConsolePrint("%s not in the port ai config\n", asked.c_str());
  else
    ConsolePrint("%s (%s)not in the port di config\n", asked.c_str(),
                 LastName(port, run, kind).c_str());
  return std::nullopt;
}

// The flag lies in the served tables, so a port with a forwarding master reads and writes its
// master's flags.
BYTE& ChangeFlagOf(const Port& port, const Point& point) {
  const SIO_PARAM_VELOX_DEF& tables = ServedTables(port);
  if (point.kind == PNT_AI) return ProvAiTable(tables)[point.served].ChangeFlag;
  if (point.kind == PNT_DI) return ProvDiTable(tables)[point.served].ChangeFlag;
  return ProvPiTable(tables)[point.served].ChangeFlag;
}

}  // namespace

// Lookups share one index, so these must not be nested: the inner one's end would take the index
// from the outer one, too.
NamesAtHand::NamesAtHand() { atHand.emplace(); }
NamesAtHand::~NamesAtHand() { atHand.reset(); }

std::string Point::nameOrNumbered() const {
  if (!name.empty()) return std::string(name);
  // Counted from 1 within the device's run: the analog at place 6 is "0007号遥测点".
  return Printed("%04d号%s点", place + 1, byKind("遥测", "遥信", "电度"));
}

std::string Point::nameOrLabel(const Port& port) const {
  if (!name.empty()) return std::string(name);
  const char letter = byKind('a', 'd', 'p');
  // On the port with commid 2, the analog at place 4 is "ai_3a5".
  return Printed("%ci_%d%c%d", letter, port.commid + 1, letter, place + 1);
}

std::vector<Point> PointsOf(const Port& port, const Device& device, Kinds kinds) {
  std::vector<Point> points;
  for (const PNT_KIND kind : kinds) AddPoints(port, RunOf(port, device, kind), kind, points);
  return points;
}

SIO_PARAM_VELOX_DEF& ServedTables(const Port& port) {
  const int master = SioParam[port.commid].MasterPort;
  return IsForwarding(master) ? *SioParam[master].m_psVelox : *port.m_psVelox;
}

bool HasChanged(const Port& port, const Point& point) {
  const BYTE flag = ChangeFlagOf(port, point);
  // An outdated value is told again even if the point has become invalid since; any other change
  // waits until the point is valid.
  return flag == kShownOld || (point.valid && flag != 0);
}
// Belongs to the moment when the point's present number is told: it is this number that
// changeAgain() compares with later.
void ForgetChange(Port& port, const Point& point) {
  ChangeFlagOf(port, point) = 0;
  port.told[{point.kind, point.served}] = point.number();
}

Said::Said(const std::vector<Point>& points) {
  for (const Point& point : points) numbers_.push_back({point.kind, point.served, point.number()});
}

// Call it when the document with these numbers may have arrived after a younger one. If it said 5
// and the point now shows 7, the cloud is left with 5, so the point is marked and HasChanged()
// reports it. An invalid point is marked only if it still shows what was told last. That lookup
// needs an entry, so ForgetChange() must have run for the points before.
bool Said::changeAgain(const Port& port) const {
  bool any = false;
  for (const auto& [kind, served, number] : numbers_) {
    const Point point{kit::SourceOf(port.commid, kind, served), kind, 0, served};
    const double shown = point.number();
    // Bad readings are never told: an invalid point may show one.
    if (shown == number || (!point.valid && shown != port.told.at({kind, served}))) continue;
    ChangeFlagOf(port, point) = kShownOld;
    any = true;
  }
  return any;
}

int SetPointNumberOf(const kit::Source& source) {
  AI_DEF record{};
  return GetPntMsg(source.port, source.point, &record, PNT_AI, PNT_ALL) ? record.AoCtrlNo : -1;
}

bool TakesCommands(const Point& point) {
  if (point.digital()) return SourceControlNo(point.port, point.point).has_value();
  AI_DEF record{};
  return point.kind == PNT_AI && GetPntMsg(point.port, point.point, &record, PNT_AI, PNT_ALL) &&
         record.AoCtrlEnable != 0;
}

bool IsSourceUp(const kit::Source& source) {
  return IsPort(source.port) && SioParam[source.port].Status != 0;
}

// The first collecting source decides at once if its port is down; otherwise one valid reading
// from a collecting port is enough to disprove silence. Points from forwarding ports don't count
// as readings. If there are no others, the state of the very first source's port decides, and a
// device without points isn't silent.
bool IsSilent(const Port& port, const Device& device) {
  std::optional<kit::Source> first;
  bool collects = false;
  for (const PNT_KIND kind : {PNT_AI, PNT_DI, PNT_PI}) {
    const Run run = RunOf(port, device, kind);
    for (int i = run.first; i < run.end; ++i) {
      const kit::Source source = kit::SourceOf(port.commid, kind, i);
      if (!first) first = source;
      if (!IsPort(source.port) || IsForwarding(source.port)) continue;
      if (!std::exchange(collects, true) && !IsSourceUp(source)) return true;
      if (source.valid) return false;
    }
  }
  return collects || (first && !IsSourceUp(*first));
}

std::optional<kit::Source> get_according_point_by_name(const Port& port, std::string_view name,
                                                       PNT_KIND kind) {
  // NameOf() takes whatever isn't an analog for a digital, so other kinds would be searched in the
  // wrong table.
  if (kind != PNT_AI && kind != PNT_DI) return std::nullopt;
  return FindNamed(port, {0, kit::ServedCount(port.commid, kind)}, name, kind);
}

std::optional<kit::Source> get_according_point_by_name(const Port& port, const Device& device,
                                                       std::string_view name, PNT_KIND kind) {
  if (kind != PNT_AI && kind != PNT_DI) return std::nullopt;
  return FindNamed(port, RunOf(port, device, kind), name, kind);
}

// `addressed` rates how surely the message means a device; 0 is not at all. Of the devices that
// have the name the best rated wins, and the earlier one in a tie. If none of them is rated above
// 0, a single owner will do, or a point outside all devices, but several owners are ambiguous and
// the command is refused.
std::optional<kit::Source> PointMeant(const Port& port, std::string_view name, PNT_KIND kind,
                                      const std::function<int(const Device&)>& addressed,
                                      Orders& orders) {
  const Device* meant = nullptr;
  int surest = 0, owners = 0;
  int lacking = 0;  // how surely a device is meant that has points, but none of that name
  for (const Device& device : port.m_psDevices) {
    const Run run = RunOf(port, device, kind);
    if (IsEmpty(run)) continue;
    const int how = addressed(device);
    if (!Search(port, run, name, kind)) {
      lacking = std::max(lacking, how);
      continue;
    }
    ++owners;
    if (how > surest) {
      surest = how;
      meant = &device;
    }
  }
  if (meant == nullptr && owners > 1) {
    orders.refuse(name, Printed("%d devices have that name", owners));
    return std::nullopt;
  }
  const auto found = meant != nullptr ? get_according_point_by_name(port, *meant, name, kind)
                                      : get_according_point_by_name(port, name, kind);
  if (!found)
    orders.refuse(name, kind == PNT_AI ? "no analog has that name" : "no digital has that name");
  else if (owners > 0 && lacking > surest)
    orders.logStray(name, kind, found->port, found->point);
  return found;
}

std::vector<std::string> CommandsByName(const Port& port, const Device& device, Kinds kinds,
                                        const std::string& topic) {
  std::vector<Point> points;
  for (const PNT_KIND kind : kinds) {
    const Run own = RunOf(port, device, kind);
    // A device without points of this kind stands for the whole port.
    AddPoints(port, IsEmpty(own) ? Run{0, kit::ServedCount(port.commid, kind)} : own, kind, points);
  }
  std::vector<std::string> commands;
  for (const Point& point : points)
    if (!point.name.empty() && TakesCommands(point))
      commands.push_back(std::string(point.name) + " on " + topic);
  return commands;
}

}  // namespace pubsub
