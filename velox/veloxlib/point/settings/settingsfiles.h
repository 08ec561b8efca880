// Protection settings as tables that people open: for each device one file with every
// setting's value and one with what has changed, zipped for the cloud ports that forward
// the device. And the lookups and limits of the folders that cloud drivers keep.
//
// Paths given to these functions are opened as they stand.
#pragma once

#include <cstdint>
#include <string>

#include "base/types.h"

// Records one setting (number `point` of `fixnum`) that was read from a device. The flags
// are the caller's, one pair for each device: they carry from one setting to the next what
// the last one's archives need. The name is normalised in place.
void WriteFixDataToCsvFile(int commid, int devidx, const char* devicename, int point, int fixnum,
                           int fixdatatype, char* fixdataname, BYTE bStatus, float fixdatavalue,
                           const char* fixdataunit, int samedevidx, int* fixwritedflag,
                           int* fixchangewritedflag);

// The same for a driver that names its files or words its values in another way.
struct SETTING_LINE {
  const char* writer;  // the function named in the log
  int commid;          // collecting port
  int devidx;          // its device
  std::string files;   // what both files' names start with: "port001_relay"
  std::string name;
  std::string value;  // as the table shows it: "0.5A", "open"
  bool last;          // the device's last setting: the files leave as archives
  std::string trace;  // the call's arguments, for the log
};
void RecordSetting(const SETTING_LINE& line, int* fixwritedflag, int* fixchangewritedflag);
// What the table calls a setting point of the device whose first one is `first`. A table finds its
// lines by their names, so the second "delay" is "delay (2)", and one without a name "setting 7".
std::string SettingName(int commid, int first, int point);
std::string SettingFileName(std::string name);  // a device's name without path separators

// The device of a forwarding port that serves a collecting port's device: 0 when the
// forwarding port has no device list, -1 when it forwards none of the device's points.
int findMqttPubSubUaOpcProvPortNo(int commid, int port, int destdevidx);

// The device that a point belongs to, or null.
const char* get_provport_devicename(int port, int point, int pnt_type);

// 1 when the first file is missing, or newer than the second; otherwise -1.
int CompareFileCreateTime(const char* filepath1, const char* filepath2);

// The bytes in a folder and below. Each folder that holds more than 20 MB loses its oldest
// file. -1 when the folder can't be read.
std::int64_t ManageDirectorySize(const char* dir);
