// A readable trace of what a management platform asked a port's devices to do:
// /opt/<date>.log, one line an event.
#pragma once

// Nothing is written for a port without remote units.
void zvq_log(int commid, int devidx, const char* code, const char* content);
