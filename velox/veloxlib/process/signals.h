// Signals. Handlers set flags and the main loop does the rest; only a fault, and a stop
// signal that comes while a stop is already pending, are dealt with on the spot.
#pragma once

#include "base/types.h"

inline constexpr DWORD kStopPending = 0xAA55ABEF;

BOOL exit_notification();  // the process has been told to stop
void set_exit_notification();

void signal_ignore(int sig);
void setup_user_notification_handler();  // SIGUSR1 and SIGUSR2 ask for a heap report
void setup_exit_notification_handler();
void _user_notification_signal_handler(int sig_no);
void _exit_notification_signal_handler(int sig_no);

// The signal that asked for a heap report since the last call, or 0.
int TakeHeapReportRequest();
// The signal that asked for the stop, or 0.
int StopSignal();
