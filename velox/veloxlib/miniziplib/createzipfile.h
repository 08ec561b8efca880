// Disturbance records and setting tables leave the gateway as zip archives.
//
//     createzipfile("/opt/app/.../rec001.zip", "/opt/app/COMTRADE", "rec001.cfg", 1);
//
// packs the record's files (which ones: see the table in the .cpp). Result 0 when the
// archive is complete, kZipMissing when an argument or a file to pack is missing and
// nothing was written, kZipFailed when the archive could not be written; then there is
// no archive either, and an older one of that name is still there.
#pragma once

#include <ctime>

#include "base/types.h"

inline constexpr int kZipMissing = -104;
inline constexpr int kZipFailed = -1;

int createzipfile(const char* zipfile, const char* srcpath, const char* srcfile, int flag);

BOOL check_exist_file(const char* filename);
// The file's modification time as local fields; FALSE and the epoch when there is none.
BOOL filetime(const char* f, std::tm* date, unsigned long* dosdate);
int getFileCrc(const char* filename, void* buf, unsigned long size_buf, unsigned long* result_crc);
