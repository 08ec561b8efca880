// Satellite and time clocks. A collecting port hears one and may set the gateway's clock by it; a
// forwarding port plays one for the devices on its line. layouts.cpp has the messages of all types.
#pragma once

extern const char* const gpStrClockProtocolInfo[49];
extern int gCheckTimeOk;  // 1 once any port of this driver has set the clock
