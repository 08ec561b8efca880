// The master's generic reads: the titles of the groups, and what is known of a group's entries.
#include "drivers/protection/buban103/slave/slave.h"
#include "drivers/protection/hosttext.h"

namespace buban103 {
namespace {

constexpr std::size_t kLongestName = 64;
constexpr BYTE kKinds[] = {iec103::kActualValue, iec103::kRange, iec103::kPrecision,
                           iec103::kDimension, iec103::kName};

struct Entry {
  const DBINFO* info;
  PNT_KIND kind;
  int index;
};

std::vector<Entry> EntriesOf(const Served& served, BYTE group) {
  std::vector<Entry> entries;
  const auto add = [&](const auto& points, PNT_KIND kind) {
    for (int i = 0; i < std::ssize(points); ++i)
      if (points[i].generic() && points[i].u8Group == group)
        entries.push_back({&points[i], kind, i});
  };
  for (const PNT_KIND kind : {PNT_DI, PNT_AI, PNT_PI}) add(served.points(kind), kind);
  add(served.model().settings, PNT_FIX);
  return entries;
}

Octets TextSet(BYTE group, BYTE entry, BYTE kod, std::string_view text) {
  Octets set{group, entry, kod, iec103::kAscii, static_cast<BYTE>(text.size()), 1};
  Append(set, {reinterpret_cast<const BYTE*>(text.data()), text.size()});
  return set;
}

Octets NumberSet(const DBINFO& info, BYTE kod, std::span<const float> numbers) {
  Octets set{
      info.u8Group, info.u8ItemNo, kod, iec103::kShortReal, 4, static_cast<BYTE>(numbers.size())};
  for (const float number : numbers)
    Append(set, GetOneValueIntoPackage(iec103::kShortReal, 4, number));
  return set;
}

double ValueOf(const kit::Source& source, PNT_KIND kind) {
  if (kind == PNT_FIX && source.dataType == 2) return source.status == 2 ? 1 : 0;
  if (kind == PNT_DI || (kind == PNT_FIX && source.dataType == 1)) return source.on() ? 1 : 0;
  return kind == PNT_PI ? source.reading() : source.value;
}

// Empty for a kind of description that the entry doesn't have, and for a value that nobody knows.
Octets SetOf(const Served& served, const Entry& entry, BYTE kod) {
  const DBINFO& info = *entry.info;
  const kit::Source source = served.source(entry.kind, entry.index);
  const GROUPDATADEF* setting =
      entry.kind == PNT_FIX ? &served.model().settings[entry.index] : nullptr;
  if (kod == iec103::kActualValue)
    return source.valid ? ServedSet(info, ValueOf(source, entry.kind)) : Octets{};
  if (kod == iec103::kName)
    return TextSet(info.u8Group, info.u8ItemNo, kod,
                   setting != nullptr && !setting->m_szName.empty()
                       ? setting->m_szName
                       : protection::HostText(source.name.empty() ? source.sourceName : source.name,
                                              kLongestName));
  if (setting == nullptr) return {};
  if (kod == iec103::kDimension)
    return TextSet(info.u8Group, info.u8ItemNo, kod, setting->m_szUnit);
  if (kod == iec103::kRange) return NumberSet(info, kod, RangeOf(*setting));
  if (kod != iec103::kPrecision) return {};
  return NumberSet(info, kod,
                   std::array<float, 2>{2, static_cast<float>(DecimalsOf(setting->m_fPrecision))});
}

// All data sets of the answer.
std::vector<Octets> SetsFor(const Served& served, const Asdu& read) {
  std::vector<Octets> sets;
  if (read.inf() == iec103::kReadHeadings) {
    for (const GROUPINFO& group : served.model().groups)
      sets.push_back(TextSet(group.m_iGroupNo, 0, iec103::kName, group.cTitle));
    return sets;
  }
  for (const Entry& entry : EntriesOf(served, read.firstGroup())) {
    if (read.inf() != iec103::kReadGroup && entry.info->u8ItemNo != read.firstEntry()) continue;
    for (const BYTE kod : kKinds)
      if (read.inf() == iec103::kReadDirectory || kod == read.firstKod())
        sets.push_back(SetOf(served, entry, kod));
  }
  std::erase(sets, Octets{});
  return sets;
}

// An ASDU 11 names the entry once, in front of the number of its descriptions.
Octets ProvMakeDirOfItem(const Served& served, const Asdu& read, const std::vector<Octets>& sets) {
  Octets asdu = served.head(iec103::kGenericDirectory, kOneObject,
                            sets.empty() ? iec103::kReadRefused : iec103::kRead,
                            iec103::kGenericFunction, read.inf());
  Append(asdu, Octets{read.rii(), read.firstGroup(), read.firstEntry(), 0});
  for (const Octets& set : sets) {
    if (served.frameLength(asdu) + set.size() > kFullFrame) break;
    ++asdu[9];
    Append(asdu, Bytes(set).subspan(2));
  }
  return asdu;
}

}  // namespace

void ProvGCprocess(const Served& served, PROV_MASTERPARAM& request) {
  constexpr BYTE kContinues = 0x80, kCount = 0x40;
  const Asdu read{request.TransitorilyBuf};
  const BYTE inf = read.inf();
  const bool known = inf == iec103::kReadHeadings || inf == iec103::kReadGroup ||
                     inf == iec103::kReadDirectory || inf == iec103::kReadEntry;
  if (!known || read.cot() != iec103::kRead) {
    served.noData();
  } else if (const std::vector<Octets> sets = SetsFor(served, read);
             inf == iec103::kReadDirectory) {
    served.answer(ProvMakeDirOfItem(served, read, sets));
  } else {
    Octets asdu =
        served.genericHead(sets.empty() ? iec103::kReadRefused : iec103::kRead, inf, read.rii());
    int& next = request.u8ItemIdx;
    while (next < std::ssize(sets) && served.frameLength(asdu) + sets[next].size() <= kFullFrame)
      AppendSet(asdu, sets[next++]);
    const bool more = next < std::ssize(sets);
    const bool odd = (request.u8GroupIdx++ - kFirstStep) % 2 != 0;
    asdu[7] |= (more ? kContinues : 0) | (odd ? kCount : 0);
    served.answer(asdu);
    if (more) return;
  }
  request = {};
}

}  // namespace buban103
