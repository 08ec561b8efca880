// Protection messages between the relay drivers and the protection-data link.
#pragma once

#include "records/commands.h"

void SendProtectCmdToDev(int commid, RTUMSG* rtumsg);
void PutVeloxDataToPort(RTUMSG* rtumsg);
void PutVeloxDataToPortEx(int commid, RTUMSG* rtumsg);
void SendDataToAllLrworksProtectPort(RTUMSG* rtumsg);
BOOL LrworksProtectDataIsFull();
BOOL bLinkLrworksprotect();
