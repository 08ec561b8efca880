// The driver's records, and what its files call of each other.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "driverkit/jobs/worker.h"
#include "stacks/opcua/client.h"

// An entry of a template's section.
struct UAOPCCLIENTNODEID {
  int m_iNameSpaceIdx = 0;
  std::string m_szIdentifierType, m_szIdentifier;
  int m_iPointNo = 0;  // in "YK" and "YS": the control or set point
};

// A write that waits for its device's thread.
struct UAOPC_YKYTPARAM_INFO {
  enum Type { kControl, kSetPoint };

  int ykytpoint;
  Type ykyttype;
  ua::NodeId nodeId;
  ua::Variant write_val;
  double since;        // ua::Milliseconds
  unsigned given = 0;  // which control it is
};

struct UAOPCCLIENTDEVDEF {
  std::string devicemodel;
  std::string uaopcclient_remoteaddress;
  int uaopcclient_remoteport = 0;
  int securityMode = 0;           // 1 none, 2 signed, 3 encrypted too; 0: none, and no login
  int securityPolicyUriMode = 0;  // see UA_SECURITY_POLICY_URI_ARRAY
  std::string uriconfig;
  std::string client_cert, client_private_key, trust_server_cert[2];  // in "uaopcclient/"
  std::string username, password;
  int isautogetsoeflag = 0;  // nothing depends on these two
  double alldatatimedurration = 0;
  std::string m_szTemplateName;
  // Only the last two are used.
  std::vector<UAOPCCLIENTNODEID> m_pAiNodeId, m_pDiNodeId, m_pPiNodeId, m_pEventNodeId, m_pYkNodeId,
      m_pYsNodeId;

  // Shared with the thread, under the lock.
  bool connected = false;
  std::deque<UAOPC_YKYTPARAM_INFO> dblYkYtYsParam;
  ua::ClientPtr client;
  kit::Worker worker;
};

struct UAOPCCLIENTPORTDEF {
  int m_iPortOfDevStatus = 0, m_iPntOfDevStatus = 0;  // from 0; no point shows a server's state
  std::deque<UAOPCCLIENTDEVDEF> m_psDevices;
};

namespace uaopcclient {

UAOPCCLIENTPORTDEF* PortOf(int commid);  // null without a driver block

// config.cpp
void UAOpcClientGetDevParamFromTemplateFile(int commid, int iDevIdx,
                                            const std::string& ptrTemplate);
// The last device that lists the number, with its node; -1: none, or one of several alike.
int FindUAOpcClientDevFromYkYtPnt(const UAOPCCLIENTPORTDEF& port, int iYkYtPnt,
                                  ua::NodeId& bNodeId);
int FindUAOpcClientDevFromYsPnt(const UAOPCCLIENTPORTDEF& port, int iYsPnt, ua::NodeId& bNodeId);

// worker.cpp
int uaopcclient_main(int commid, int idevidx, kit::Stop& stop);
// A line in the log for a value that hasn't reached its node.
void LogUnwritten(int commid, const UAOPC_YKYTPARAM_INFO& write, const char* why);

}  // namespace uaopcclient
