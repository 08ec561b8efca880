// The offline folder: messages that could not be published, one file each below
// /opt/zvq_offlinedata/<port from 1>/, named by the local time of storing to the millisecond.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// A file of exactly these bytes, under the next free name. False when nothing was written.
bool StoreOfflineFile(int commid, std::string_view content);
// The content of one of the owner's files, which is removed.
std::optional<std::string> TakeOfflineFile(int commid);
// Creates the owner's folder; a failure is shown on the console.
void MakeOfflineFolder(int commid);

// The topic, a line feed and the payload. The payload's length, or 0 when nothing was stored.
int save_offline_data(int commid, std::string_view msg, std::string_view topic);
// Takes one such message out again: its payload, and its topic.
std::optional<std::string> check_if_mqtt_cache_data_exists(int commid, std::string* topic);

// All folders together keep 20 MB of the disk, the newest. They are trimmed beside the loop; this
// waits for that.
void FinishTrimming();
