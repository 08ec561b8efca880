// What a transfer of a configuration, a program or a kernel image holds on to, and
// how it is let go when the tool has gone silent.
#pragma once

extern double downloadTime;  // system uptime at the last transfer step
extern int lastIdx;          // the session that holds the transfer, -1 for none

// Seconds since boot; left as it is when the system doesn't tell.
void get_system_run_time(double* PRunTime);

void init_sem_update();           // makes the upgrade lock's semaphore when it is missing
int check_set_shm_update_flag();  // 0: the caller holds the lock now, 1: somebody else does
void clear_shm_update_flag();     // lets other sessions and processes upgrade

// Frees what the transfers hold in memory; the transfers put themselves in here.
extern void (*FreeTransferBuffers)();

// Ends a transfer that was left half way: buffers, temporary image, lock.
void heap_free_update_backup_resource();
