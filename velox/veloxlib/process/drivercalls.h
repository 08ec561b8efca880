// The moments at which the framework calls a port's driver, beyond configuration and
// commands: every 30 ms, when bytes have arrived, and at the end.
#pragma once

#include "records/ports.h"

void TimerProc();            // every 30 ms, each port's Timer
void PortRecvDataProcess();  // every 10 ms, received bytes to RecvData
void SystemRtuTime();        // clock messages, at second 0 of a local minute
void sendreport_now(int commid);

// A worker thread may reach into any port, so all have ended before anything is taken down,
// whether their drivers have an exit or not. The kit says how.
void JoinWorkersWith(void (*join)());
void JoinWorkers();

// The orderly stop: the workers, each port's ProtocolExit, once, and then the tables. Drivers may
// wait for threads here, so the lock isn't held.
void CloseAllPort();
// Everything that the configuration hung on a port.
void PortMemoryFree(int commid, SIO_PARAM_DEF* pGenParam);

// Says once a row that a site asks for a driver that isn't built.
void LogMissingDrivers();
