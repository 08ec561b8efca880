// The driver's records, and what its files call of each other.
#pragma once

#include <atomic>
#include <deque>
#include <string>

#include "driverkit/jobs/worker.h"
#include "records/points.h"
#include "stacks/opcua/client.h"
#include "stacks/opcua/server.h"

struct UAOPCSERVERDEVDEF {
  int devicetypeidx = 0;           // the run variant: 0 to 3, any other is guarded
  int uaopcserver_listenport = 0;  // of all but the gateway's first server
  std::string discovery_url;       // nothing depends on it
  int allowaiwriteflag = 0, allowdiwriteflag = 0, allowpiwriteflag = 0, allowfixwriteflag = 0,
      allowsamwriteflag = 0;
  int isusesecuritymode = 0;  // above 0: only the two logins get in
  std::string server_cert, private_key;
  std::string username1, password1, username2, password2;

  std::atomic<bool> uaopcserverrunning = false;  // not while the twin serves
  kit::Worker worker;
};

struct UAOPCSERVERPORTDEF {
  int m_iPortOfDevStatus = 0, m_iPntOfDevStatus = 0;  // from 0; no point shows a server's state
  std::deque<UAOPCSERVERDEVDEF> m_psDevices;
};

namespace uaopcserver {

UAOPCSERVERPORTDEF* PortOf(int commid);  // null without a driver block

// worker.cpp
// Serves for as long as the device's flag says. False: it never will.
bool uaopcserver_main(int commid, int idevidx);
int ListenPortOf(int commid, int idevidx);

// addressspace.cpp
inline const ua::NodeId zovivarTypeId{1, 1001};
void BuildAddressSpace(int commid, int idevidx, ua::Server& server);
// For events of "SoeEventType", of which none is emitted yet.
ua::Status setUpEvent(ua::Server& server, const ua::NodeId& event);
ua::Status generateEventMethodCallback(const ua::NodeId& method);

// values.cpp. A variable's id names its point: "005_002a0012" is analog 12 of port 2, served by
// port 5.
std::optional<ua::Variant> ReadPoint(int port, int point, PNT_KIND kind);
ua::Status readCurrentDataValue(const ua::NodeId& node, ua::DataValue& value);
ua::Status writeCurrentDataValue(const ua::NodeId& node, const ua::DataValue& value);

// discovery.cpp
void serverOnNetworkCallback(const std::string& discoveryUrl, bool isServerAnnounce);
std::string AnnouncedDiscoveryUrl();  // empty until a discovery server has announced itself
void PrepareRegistration(const std::string& discoveryUrl);

}  // namespace uaopcserver
