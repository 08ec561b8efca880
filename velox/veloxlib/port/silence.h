// When a line counts as silent, and the points of its devices with it. It is the last resort for
// drivers that don't watch their devices by themselves:
//
//     if (FallsSilent(commid, TimeEx2())) ClearPntValidFlag(SioParam[commid].MasterPort);
//
// Who isn't asked isn't silent: the count begins with the first request after the last word, or
// when the line closes. Where nobody asks (the row's `Listens`, a master's requests to a forwarding
// port) it begins with the last word itself. A driver with connections of its own knows by itself
// whether its peer is there: while its port is open it is.
//
// Both lines of a pair have one memory. A port whose Status is 0 has been judged already: by its
// driver, or because its twin has the right to send.
//
// Whether a pair stays on its line (port/switchover.h) goes by the same rule, for each line by
// itself: PortNoDataCnt counts only while that line owes a word.
#pragma once

// Whether this unit has lost the network: no device there answers any more. Its twin fell silent
// with them: one that was silent a minute before `twinHeard` is off, and tells nothing.
bool IsCutOff(double twinHeard);
bool IsDeviceOnNetwork(int commid);
// A twin that was there is silent. A driver with connections of its own, whose devices may say
// nothing for long, asks them for a word then, and notes it while that is missing.
bool MayBeCutOff();
void NoteMissingWord(int commid);

// True once, when the line has been silent for its driver's time. Its Status is 0 from then on.
bool FallsSilent(int commid, double now);

void NoteRequest(int commid);  // a frame has left that its device has to answer
void NoteAnswer(int commid);   // a device was understood, whatever it has answered
void NoteBytes(int commid);    // the driver has read what came

// Of the line that a pair has in use.
bool OwesWord(int commid);
int GarbledAnswers(int commid);  // of the last 50; 0 until there have been so many
