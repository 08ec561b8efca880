// Serial lines.
#pragma once

#include "base/types.h"

int OpenSerialPort(int commid, int access);
void CloseSerialPort(int commid);
void LeaveSerialPort(int commid);  // to the twin: what waits here never leaves
BOOL ReadSerialPort(int commid);
BOOL WriteSerialPort(int commid);
BOOL WriteMaskSpaceSerialPort(int commid);
int set_linecontrol(int fd, int data_bits, int stop_bits, int parity);
int dscom_linetype(int port, int linetype);
int ConvBaudRate(int oldbaud);
DWORD StandardSpeed(DWORD baud);  // the fastest that a line may have and that isn't above it
BOOL is_dev_of_fd_deleted(int fd);
