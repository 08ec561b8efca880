// What a peer hasn't acknowledged. TCP keeps it and delivers it when the network is back, minutes
// later: a breaker would move long after its control was told as failed.
#pragma once

// While that is on, whatever ends the connection resets it, be it the end of this process.
void ResetWhenClosed(int commid, bool on);
bool HasUnheard(int commid);
// Resets the port's connection if the peer hasn't acknowledged all that has left, so that the rest
// never arrives. False when there was nothing to drop.
bool DropUnheard(int commid);
