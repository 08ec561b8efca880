/*
 * Checks the shortcut from a source point to the forwarding points that it feeds. A source record
 * keeps one link for each served port, and writing a new value through SetPntMsg must mark exactly
 * the points that take their value from it. A random run makes, breaks and resets such links, and
 * compares the marks with those of a plain search through the table. A second test fills the links
 * of one point up to their limit.
 */
#include "point/links.h"

#include <random>

#include "point_fixture.h"

namespace {

class Links : public PointFixture {};

// What a change must mark, found the long way: through the whole forwarding table.
std::vector<bool> Scan(const POINT_KIND& kind, const BYTE* source, int port, int point,
                       int served) {
  const SIO_PARAM_VELOX_DEF& velox = *SioParam[served].m_psVelox;
  const int count = LoadAt<WORD>(&velox, kind.countAt);
  std::vector<bool> marked(count);
  for (int i = 0; i < kProvLinks; ++i) {
    const auto link = LoadAt<PROV_PNT>(source, kind.linksAt + i * sizeof(PROV_PNT));
    if (!link.Enable || link.PortNo != served) continue;
    for (int p = 0; p < count && p <= link.PntNo; ++p) {
      const BYTE* record = LoadAt<BYTE*>(&velox, kind.tableAt) + p * kind.provSize;
      marked[p] = record[kProvEnableAt] && LoadAt<WORD>(record, kSourcePortAt) == port &&
                  LoadAt<WORD>(record, kSourcePointAt) == point;
    }
  }
  return marked;
}

TEST_F(Links, AChangeMarksWhatAScanWouldMark) {
  constexpr int kPoints = 12;
  constexpr int kSources[] = {0, 1};
  constexpr int kServed[] = {2, 3};
  const TABLES tables{kPoints, kPoints, kPoints, kPoints};
  for (const int port : kSources) AddPort(port, PORT_COLLECTING, tables);
  for (const int port : kServed) AddPort(port, PORT_FORWARDING, tables);
  // The fixed seed repeats the same steps, so the step number in a failure message can be found
  // again.
  std::mt19937 random(1);
  const auto any = [&](int below) { return static_cast<int>(random() % below); };

  float value = 0;
  for (int step = 0; step < 20000; ++step) {
    const BYTE type = std::array{PNT_AI, PNT_DI, PNT_PI, PNT_SAM}[any(4)];
    const POINT_KIND& kind = *KindOf(type);
    const int port = kSources[any(2)];
    const int point = any(4);  // few sources, so that they share forwarding points
    const int served = kServed[any(2)];
    const int target = any(kPoints);
    // One buffer serves all four kinds. It is zeroed, so a record written without a source names
    // none.
    BYTE record[sizeof(AI_DEF)] = {};
    switch (any(8)) {
      case 0:  // the point becomes its own
        SetPorvPntMsg(served, target, record, type, PNT_NAME);
        break;
      case 1:
        if (any(100) == 0) {  // a table allocated anew
          auto& velox = *SioParam[served].m_psVelox;
          StoreAt(&velox, kind.tableAt, Own<PROV_AI_PNT>(kPoints * 2));
          StoreAt(&velox, kind.countAt, static_cast<WORD>(kPoints));
          // The new table is empty and lies elsewhere. What was remembered about the old one must
          // go, or a change would mark points that are no longer linked.
          ForgetPointLinks(served);
        }
        break;
      case 2:
      case 3:
      case 4:
        StoreAt(record, kSourcePortAt, static_cast<WORD>(port));
        StoreAt(record, kSourcePointAt, static_cast<WORD>(point));
        SetPorvPntMsg(served, target, record, type, PNT_PROV_LINK);
        break;
      default:
        BYTE* stored = StoredPoint(kind, port, point, 0);
        // Taken from the tables as they stand, before the write that is to be checked.
        const auto expected = Scan(kind, stored, port, point, served);
        const int count = kPoints;
        const BYTE* table = nullptr;
        // Marks stay until someone clears them, so those of earlier steps would count as wrong
        // ones here.
        for (const int p : kServed)
          for (int i = 0; i < count; ++i) StoredPoint(kind, p, i, 0)[kind.provChangeAt] = 0;
        if (type == PNT_DI) {
          DI_DEF di{};
          di.DiState = 1;
          // The status is flipped and the value below counted up, so each write is a real change.
          // An equal one might rightly mark nothing.
          di.Status = !reinterpret_cast<DI_DEF*>(stored)->Status;
          SetPntMsg(port, point, &di, type, PNT_STATUS);
        } else {
          StoreAt(record, kind.valueAt, ++value);
          SetPntMsg(port, point, record, type, PNT_EU_VALUE);
        }
        table = StoredPoint(kind, served, 0, 0);
        // Every point is compared, so a mark too many fails as well as one that is missing.
        for (int i = 0; i < count; ++i)
          ASSERT_EQ(table[i * kind.provSize + kind.provChangeAt], expected[i])
              << "step " << step << ", kind " << int{type} << ", point " << i;
    }
  }
}

TEST_F(Links, APointFeedsAtMostAllPortsButOne) {
  AddPort(0, PORT_COLLECTING, {.ai = 1});
  AI_DEF record{};
  for (int port = 1; port <= kProvLinks; ++port) {
    record.Prov[0] = {static_cast<WORD>(port), 7, 1};
    // Each new port takes a link of its own, while only Prov[0] of the given record is filled in.
    ASSERT_EQ(SetPntMsg(0, 0, &record, PNT_AI, PNT_PROV_LINK), 1);
  }
  record.Prov[0] = {kProvLinks + 1, 7, 1};
  // All links are taken, so one more port is refused with 0 and no older link is replaced.
  EXPECT_EQ(SetPntMsg(0, 0, &record, PNT_AI, PNT_PROV_LINK), 0);
  record.Prov[0] = {kProvLinks, 9, 1};
  // A port that has a link needs no new one: its highest point rises from 7 to 9 in the last
  // place, where it was entered.
  EXPECT_EQ(SetPntMsg(0, 0, &record, PNT_AI, PNT_PROV_LINK), 1);
  GetPntMsg(0, 0, &record, PNT_AI, PNT_PROV_LINK);
  EXPECT_EQ(int{record.Prov[kProvLinks - 1].PntNo}, 9);
}

}  // namespace
