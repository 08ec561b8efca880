// What a peer hasn't acknowledged. TCP keeps it and delivers it when the network is back, minutes
// later: a breaker would move long after its control was told as failed. Or it gives up, and what
// is told only once would be lost.
#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "base/types.h"

// Bytes that a socket has taken and its peer hasn't acknowledged; below 0 when it can't say.
int UnheardBytes(int sock);

// While that is on, whatever ends the connection resets it, be it the end of this process.
void ResetWhenClosed(int commid, bool on);
// What the port has been given since its connection began, and what the peer has acknowledged of
// it. Lines that aren't TCP acknowledge all that leaves.
std::uint64_t GivenBytes(int commid);
std::uint64_t HeardBytes(int commid);
bool HasUnheard(int commid);
// Resets the port's connection if the peer hasn't acknowledged all that has left, so that the rest
// never arrives. False when there was nothing to drop.
bool DropUnheard(int commid);

// A dead connection takes what is sent until TCP gives it up. So the frame that was queued last is
// kept until the peer's end has acknowledged it. What was lost leaves again on the next connection,
// before anything new is told:
//
//     while (SendLostAgain(commid))
//       if (!CanSend(commid)) return;
//     if (SendDataToPort(commid, event, len) != 0) KeepUntilHeard(commid);
//
// No more is kept than one connection can hold. Lines that aren't TCP acknowledge nothing.
void KeepUntilHeard(int commid);
bool SendLostAgain(int commid);  // the next ones; false when there are none
// Nobody is there: it leaves on the next connection, too, behind what the last one has lost. A port
// keeps as many of these as it keeps events.
void KeepForNext(int commid, std::vector<BYTE> frame);
void ForgetKept(int commid);
void MoveKept(int from, int to);  // what one line of a pair has lost leaves over the other one
// The port says what it has been given, and when its socket is about to be closed: that one knows
// what the peer has got.
void NoteGiven(int commid, int bytes);
void NoteConnectionEnds(int commid);

// What is kept has an `end`: where it ends in what the connection has been given; 0: not yet.
template <class Kept>
void ForgetHeard(std::deque<Kept>& kept, std::uint64_t heard) {
  while (!kept.empty() && kept.front().end != 0 && kept.front().end <= heard) kept.pop_front();
}
