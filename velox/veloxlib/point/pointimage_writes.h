// What the writes of the point image share.
#pragma once

#include "point/pointimage_kinds.h"

// A collecting point that is being written.
struct POINT_WRITE {
  const POINT_KIND& kind;
  int port;  // the port whose table holds the point
  int point;
  BYTE* stored;
  bool traffic;  // the write shows that the port's device is alive
};

// The port whose tables a collecting port's driver writes; -1 when there is none.
int MasterOf(int commid);

void RaiseChange(const POINT_KIND& kind, int port);  // the port's change flag of the kind
void CountAsTraffic(const POINT_WRITE& write);
// Tells masters and hosts the stored state of a digital point, which has changed. `known`: it had
// one before, valid now or not.
void TellStatus(const POINT_WRITE& write, bool wasValid, bool known);

// DI_DEF::Alter: what PNTCHG has to tell of a point, until it has.
enum CHANGE_MARK : std::int32_t {
  kEventAhead = -1,  // an event has told a change of an invalid point, whose state is to come
  kUnchanged = 0,
  kChanged = 1,
  kWasOn = 2,  // it has been 1 meanwhile, and isn't any more
};
// Whether a new state is a change for those who ask: the point was valid, or its event came ahead.
bool ReplacesKnownState(DI_DEF& point, BYTE status);
void StoreStatus(DI_DEF& point, BYTE status);

// PROV_DI_PNT::exp_timestart: a status that is held for a time.
enum HOLD : BYTE {
  kNotHeld = 0,
  kEnds = 1,    // when its time is over
  kStands = 2,  // the expression's last pass has asked for it
};

// An engineering value as the device would count it; a factor of 0 counts as 1.
DWORD RawFromValue(float value, float delta, float factor);

// The event attributes of digital and analog points.
int WriteDigitalEvent(const POINT_WRITE& write, const DI_DEF& record);
int WriteDigitalEvent(const POINT_WRITE& write, const SOE_DEF& event);
int WriteToSoeRing(const POINT_WRITE& write, SOE_DEF& event);
int StoreAnalogEvent(const POINT_WRITE& write, const SOA_DEF& event);
int WriteAnalogEvent(const POINT_WRITE& write, const SOA_DEF& event);

BYTE NormalisedStatus(const POINT_WRITE& write, BYTE status);
