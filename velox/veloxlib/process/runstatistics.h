// How the board is doing: uptime, load, memory, disk and route, sampled once a second
// into the front end's record for whoever reports them.
#pragma once

#include "records/frontend.h"

void vtruninfo_stastics();

void get_cpuoccupy(CPU_OCCUPY* cpust);
int cal_cpuoccupy(const CPU_OCCUPY* o, const CPU_OCCUPY* n);  // percent between two samples
MEM_PACK get_memocupy();
void get_current_gateway_route(char* route);  // 32 characters of room
