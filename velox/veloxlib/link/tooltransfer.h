// Whole files between the tool and the front end: the configuration archive, the raw
// configuration, the program and its libraries, the kernel image.
#pragma once

#include "link/toolservice.h"

// One block of a transfer, either way.
void TransferBlock(const ToolRequest& request);

// Check values of the streams. `last` is the value of the pieces before, 0 at the start.
WORD MakeLargeFileCRC16(const void* data, std::size_t len, WORD last);
DWORD MakeLargeFileCRC32(const void* data, std::size_t len, DWORD last);
WORD CountCRC16(const void* data, std::size_t len);
DWORD crc32_make(const void* data, std::size_t len);

// The file operations underneath: opening and moving all bytes, whatever interrupts them.
int __open(const char* path, int flags);
ssize_t __read(int fd, void* buf, std::size_t n);
ssize_t __write(int fd, const void* buf, std::size_t n);
