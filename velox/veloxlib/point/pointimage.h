// Reading and writing points. `type` is a PNT_KIND, `attr` a PNT_ATTR; the caller's
// record has the collecting layout of the kind (GetPntMsg, SetPntMsg) or the
// forwarding one (SetPorvPntMsg, GetPorvPntMsg). 1 when done, 0 when refused.
#pragma once

#include <atomic>
#include <string>

#include "base/types.h"
#include "records/events.h"
#include "records/points.h"

int GetPntMsg(int commid, int point, void* pntmsg, BYTE type, BYTE attr);
int SetPntMsg(int commid, int point, void* pntmsg, BYTE type, BYTE attr);
// The same write, not counted as traffic of the port: for a driver's own device-status
// point, which would make a dead line look alive.
int SetPntMsgSilent(int commid, int point, void* pntmsg, BYTE type, BYTE attr);
int SetPorvPntMsg(int port, int point, void* pntmsg, BYTE type, BYTE attr);
int GetPorvPntMsg(int port, int point, void* pntmsg, BYTE type);
void ClearPntValidFlag(int commid);
// Whether a collecting point is known: it has a valid value, or was told to have none since the
// start or the last ListenAnew(). Until then nobody has heard it.
bool IsPntHeard(int commid, int point, BYTE type);
// This unit takes over from its twin, and has heard no device that is asked.
void ListenAnew();
// What a digital shows for a state of its device, and the other way round. PNT_ATTR says which of
// them a write takes.
BYTE ShownStatus(int commid, int point, BYTE status);
// Grows when a collecting point's value, state or validity changes. Drivers' threads may do
// that while the main thread still sets up other ports, without a common lock.
extern std::atomic<unsigned> ImageChanges;
int get_according_point_by_name_complex(int commid, const char* name, int* master_port,
                                        int* pnt_type);

// Called when a port's point tables are allocated anew or freed, before or after: what
// the image keeps beside them (who feeds whom, and the points' event rings, which nobody
// else frees) is forgotten.
void ForgetPointLinks(int commid);

// One pass over the forwarding expressions of every port.
void provCal();

float plc_get_pntmsg(int port, int point, BYTE type);
void plc_set_pntmsg(int port, int point, BYTE type, float value);
void PLCExchange();
