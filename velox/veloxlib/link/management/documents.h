// What the management link publishes, read from the framework's records at the moment of the call.
// Ports and points count from 0 here and from 1 in the documents. None: nothing to publish.
#pragma once

#include "base/text/json.h"
#include "base/types.h"
#include "records/events.h"

// "msgType" of a document.
enum MANAGEMENT_DOCUMENT {
  MSG_ONLINE = 1025,
  MSG_OFFLINE = 1026,
  MSG_HEARTBEAT = 1027,
  MSG_RUN_INFORMATION = 1028,
  MSG_CONFIGURATION = 1029,
  MSG_WATCH = 2103,
  MSG_RANGE = 2104,
  MSG_LIST = 2105,
  MSG_STATUS = 2106,
  MSG_CHANGE = 2109,
};

// The gateway and its ports.
Json build_device_online(int dev_status);
Json build_heartbeat_package();
Json build_device_runinfo();
Json build_allportconfigdata();
Json build_port_config(int commid);
Json build_port_and_rtu_status();
Json build_StatInfo();
Json build_watchdata_package(int port, WORD type, const BYTE* buf, int len);
Json build_ykytack_data(const BYTE* buf);
Json build_soedata(int port, const SOE_DEF* soeData);
Json build_soadata(int port, const SOA_DEF* soaData);
Json DocumentOfGateway();  // an object that begins with "guid"

// Points. `pntType` is 'A', 'D' or 'P'.
// The document of all points of a port is written piece by piece: thousands take too long for a
// step.
struct PortData {
  std::string text;  // stays empty for a port that doesn't collect
  std::size_t kind = 0;
  int point = 0;
};
// Goes on while there is `room`, of which each point takes one. True when the document is whole.
bool build_singleport_data(int commid, PortData& data, int& room);
// startPnt and endPnt count from 1, and both are served.
Json build_port_custom_data(int commid, char pntType, int startPnt, int endPnt);
Json build_listed_point(int commid, char pntType, int point);
Json build_changedata_package(int port, int point, const void* pntmsg, int pnttype);
