// Who feeds whom. A collecting point keeps a list of the forwarding ports it feeds; what
// is kept here, beside the records, is the way from a source to its forwarding points,
// so that a change finds them without a look through the forwarding tables.
#pragma once

#include "base/functionref.h"
#include "point/pointimage_kinds.h"

// Adds the forwarding point to the links of a collecting point. A point has one link for
// each forwarding port, which names the port's forwarding point registered last.
// 0 when every link is taken by other ports.
int RegisterLink(const POINT_KIND& kind, BYTE* source, WORD provport, WORD provpoint);

// Writes the source of a forwarding point into its record and into the index.
void SetSource(const POINT_KIND& kind, int provport, int point, BYTE* record, WORD sourcePort,
               WORD sourcePoint);

// Calls `visit` for the forwarding points of one port that a source feeds, as far as number `last`.
// `port` is the main one of the source's pair, as a write has it.
void ForEachFedPoint(const POINT_KIND& kind, int provport, int port, int point, int last,
                     FunctionRef<void(int)> visit);
void MarkFedPoints(const POINT_KIND& kind, int provport, int port, int point, int last);

// Calls `visit(PROV_PNT)` for every link of a collecting record. Links fill their list
// from the front, so the first free one ends it.
template <class Visit>
void ForEachLink(const POINT_KIND& kind, const BYTE* source, Visit&& visit) {
  for (int i = 0; i < kProvLinks; ++i) {
    const auto link = LoadAt<PROV_PNT>(source, kind.linksAt + i * sizeof(PROV_PNT));
    if (!link.Enable) return;
    visit(link);
  }
}
