// What is known of a port's points beside their records. It is forgotten with their tables, by
// ForgetPointLinks.
#pragma once

#include "records/points.h"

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

// Signals without an end: their device tells that they come, and never that they have gone. The
// next state that is read has the last word. One that comes again had gone in between, and one that
// nothing reads has gone half a minute later. Of any collecting port.
void NoteWithoutEnd(int port, int point, bool without);
// An "off" has come after all, or its device tells its state when it is asked. From now on it has
// an end, whatever NoteWithoutEnd says. Relays of IEC 60870-5-103 give each event without one, for
// many tell of a general trip or a pick-up only that it comes, and no interrogation tells these.
void NoteEnd(int port, int point);
bool IsWithoutEnd(int port, int point);
void EndSignalsThatNothingReads();  // on each tick

// Collecting points that were told to have no valid value, as those of a silent device are.
void NoteNoValue(PNT_KIND kind, int port, int point);
bool IsWithoutValue(PNT_KIND kind, int port, int point);

// When this unit took over from its twin, by ListenAnew(); 0 until then.
double TakenOverAt(int port);

// Behind the start and ListenAnew() a port's devices are read for the first time.
struct HEARING {
  double firstWord;  // when one of them has told something, a value or an event; 0: none has
  double roundEnds;  // by then all that answer have been read
};
HEARING HearingOf(int port);
void NoteWord(int port);
void NoteFirstValue(PNT_KIND kind, int port, int point);
// One of them is asked for the first time. Behind a row of dead ones others may still be to read.
void NoteFirstTry(int port);
// A digital point's first value is no reading then: a relay's rare signals have none before.
void NoteEventTold(int port, int point);

// Whether a point of this port that has no value may still be about to get its first one. What is
// computed waits for the ports that it is computed from.
bool IsInFirstRound(int port);
void NoteComputedFrom(int port, int source);

// Event rings of points; they live as long as the tables. Null when there is no memory.
SOE_DATA_BUFF_DEF* NewSoeRing(int port);
SOA_DATA_BUFF_DEF* NewSoaRing(int port);

void ForgetKnown(int port);
