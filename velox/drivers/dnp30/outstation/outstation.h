// What an outstation does: it answers a master from the port's forwarding points and passes
// its controls on to the ports that own them.
#pragma once

#include "driverkit/controls/controls.h"
#include "drivers/dnp30/application.h"
#include "drivers/dnp30/objects.h"

// Counts the time without a clock from the master, and lets what waits leave.
void Dnp30OutstationTick(int commid, DNP30PORTPARAM& port);

void Dnp30ProcessRequest(int commid, int device, kit::Bytes fragment, bool inSequence);

// Reads; false for a request that makes no sense.
bool Dnp30Read(int commid, int device, kit::Bytes objects);
// The master has the response of this sequence.
void Dnp30Confirm(int commid, int device, BYTE sequence);
BOOL Dnp30ProvHaveClass1Data(int commid);
BOOL Dnp30ProvHaveClass2Data(int commid);
BOOL Dnp30ProvHaveClass3Data(int commid);

// Responses. They leave in the order in which they are made.
void Dnp30SendResponse(int commid, int device, kit::Bytes fragment);
void Dnp30MakeResponseOnlyIIN(int commid, int device, WORD indications);
// A device's answer to a control, for the master station that gave it.
void Dnp30ProvMakeYkYtCommand(int commid, const kit::Control& control);
void Dnp30EnableUnsolicited(int commid, int device);
