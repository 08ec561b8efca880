// Whole files between the tool and the front end: the configuration archive, the raw
// configuration, the program and its libraries, the kernel image.
#pragma once

#include "link/tool/toolservice.h"

// One block of a transfer, either way.
void TransferBlock(const ToolRequest& request);
// Answers the last block of an upload once the file has taken its place; every 10 ms.
void FinishUpload();

// Check values of the streams. `last` is the value of the pieces before, 0 at the start.
WORD MakeLargeFileCRC16(const void* data, std::size_t len, WORD last);
DWORD MakeLargeFileCRC32(const void* data, std::size_t len, DWORD last);
WORD CountCRC16(const void* data, std::size_t len);
DWORD crc32_make(const void* data, std::size_t len);
// The one of `width` bytes.
DWORD TransferCheck(std::size_t width, const void* data, std::size_t len, DWORD last);

// The file operations underneath: opening and moving all bytes, whatever interrupts them.
// What the tool uploads may be replaced by its owner only.
int __open(const char* path, int flags, mode_t mode = 0644);
ssize_t __read(int fd, void* buf, std::size_t n);
ssize_t __write(int fd, const void* buf, std::size_t n);
bool ReadAt(int fd, std::size_t offset, void* to, std::size_t count);
