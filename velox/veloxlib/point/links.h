// Who feeds whom. A collecting point keeps a list of the forwarding ports it feeds; what
// is kept here, beside the records, is the way from a source to its forwarding points,
// so that a change finds them without a look through the forwarding tables.
#pragma once

#include <functional>

#include "point/pointimage_kinds.h"

// Adds the forwarding point to the links of a collecting point. A point has one link for
// each forwarding port, which names the port's forwarding point registered last.
// 0 when every link is taken by other ports.
int RegisterLink(const POINT_KIND& kind, BYTE* source, WORD provport, WORD provpoint);

// Writes the source of a forwarding point into its record and into the index.
void SetSource(const POINT_KIND& kind, int provport, int point, BYTE* record, WORD sourcePort,
               WORD sourcePoint);

// Calls `visit` for the forwarding points of one port that a source feeds, as far as number `last`.
void ForEachFedPoint(const POINT_KIND& kind, int provport, int port, int point, int last,
                     const std::function<void(int)>& visit);
void MarkFedPoints(const POINT_KIND& kind, int provport, int port, int point, int last);

// Notes that a digital point has got a state. True when it had one before, valid now or not.
bool NoteStateKnown(int port, int point);
bool IsStateKnown(int port, int point);

// The last event of a digital point may tell another state than the one that stands there: it is
// ahead of its state, or an old one. The state that is read half a minute later is the last word:
// data concentrators pass events on at once, and their states later. Behind a trip and a reclosing
// the state has two changes to show, though it is the last event's already.
void NoteEventAhead(int port, int point, bool ahead);  // the states differ
void ForgetEventsAhead(int port, int point);
void NoteStateRead(int port, int point, bool changed);
bool IsEventAhead(int port, int point);  // of any collecting port

// Collecting points that were told to have no valid value, as those of a silent device are.
void NoteNoValue(PNT_KIND kind, int port, int point);
bool IsWithoutValue(PNT_KIND kind, int port, int point);

// When this unit took over from its twin, by ListenAnew(); 0 until then.
double TakenOverAt(int port);

// Since when this unit hears a port's devices, by the start or by ListenAnew(), and when the first
// of them has told something since: a value or an event.
struct HEARING {
  double since, firstWord;  // 0: none has
};
HEARING HearingOf(int port);
void NoteWord(int port);

// Event rings of points; they live until ForgetPointLinks. Null when there is no memory.
SOE_DATA_BUFF_DEF* NewSoeRing(int port);
SOA_DATA_BUFF_DEF* NewSoaRing(int port);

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
