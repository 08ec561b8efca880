// What the process shares with its neighbours on the gateway through small files: the
// local digital inputs and outputs, the packet log of the gate drivers, their counters.
#pragma once

#include "base/types.h"

int is_file_exist(const char* fname);  // 1 when the path exists

// The gateway's I/O process publishes its inputs and outputs under /var/run.
// 0 on success, -1 after a console line.
int get_di_num(int* n);
int get_do_num(int* n);
int get_di_value(int n, int* status);
int get_do_value(int n, int* status);
int exec_do_set(int n, int value);  // 1 on success, -1 after a console line

// Serial devices that can be opened, of the 32 that a gateway may have.
int GetComPortNum();

// Appends to today's packet log when its folder exists, and keeps few old ones.
// idirrection: 0 received, 1 sent, else something that happened to the line.
void WriteCpsbSmzzjLogDataToFile(int commid, int peercommid, int idirrection, const char* notedata,
                                 const char* databuf, int datalen);
// Counts an exception or an image transfer of the gate terminal.
void WriteCpsbCommDataToFile(BOOL exceptflag, BOOL imagecommflag);
