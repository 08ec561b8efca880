// Daily files of what went to the hosts and which events the ports reported. Lines are
// gathered and written once in a turn of the main loop, so a flood of events costs it one
// write for each file.
#pragma once

#include <string_view>

enum HOST_LOG {
  HOST_LOG_SEND,     // send_<date>.txt
  HOST_LOG_SOE,      // port<nnn>_soe<date>.txt
  HOST_LOG_SOE_EXT,  // port<nnn>_soeext<date>.txt
};
void AddToHostLog(HOST_LOG kind, int port, std::string_view text);
void WriteHostLogs();
