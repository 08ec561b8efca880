// Protection messages between the relay drivers and the protection-data link. A message
// is handed over, never copied or queued: the driver that gets it decides. A closed port gets none,
// but a protection link hears what its host will have missed.
#pragma once

#include "records/commands.h"

void SendProtectCmdToDev(int commid, RTUMSG* rtumsg);   // to the device of the port
void PutVeloxDataToPort(RTUMSG* rtumsg);                // upward, to port PortIdx
void PutVeloxDataToPortEx(int commid, RTUMSG* rtumsg);  // upward, to port commid
void SendDataToAllLrworksProtectPort(RTUMSG* rtumsg);   // upward, to every link
BOOL LrworksProtectDataIsFull();
BOOL bLinkLrworksprotect();

// Whether the list of messages that wait in a protection link's port is full. The link's
// driver puts its answer in here; until then no list is full.
extern BOOL (*ProtectListIsFull)(int commid);
