// The client's records, and what its files call of each other.
#pragma once

#include <chrono>
#include <deque>
#include <set>
#include <string>
#include <vector>

#include "driverkit/jobs/worker.h"
#include "records/points.h"

namespace xmlda::client {

// An entry of a template's section. Entry n of "YC", "YX" and "YM" feeds the port's point n.
struct OPCXMLDACLIENTNODEID {
  int m_iMaxAge = 0;  // no request uses these two
  std::string m_szIsOnlyWriteDataValue;
  std::string m_szItemName;  // empty: nothing is asked for it
  int m_iSamplingRate = 0, m_fDeadband = 0;
  int m_iPointNo = 0;            // in "YK" and "YS": the control or set point
  std::string m_szItemDataType;  // as the server has told it; under the lock
};
using Table = std::vector<OPCXMLDACLIENTNODEID>;

// A write that waits for its device's thread.
struct OPCXMLDACLIENT_YKYTPARAM_INFO {
  enum Type { kSwitch, kSetPoint };

  int ykytpoint;
  Type ykyttype;
  float write_val;
  std::string itemName;
  std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();
  unsigned given = 0;  // which control it is
};
using Order = OPCXMLDACLIENT_YKYTPARAM_INFO;

struct OPCXMLDACLIENTDEVDEF {
  std::string devicemodel;
  std::string opcxmldaclient_remoteaddress;                            // the server's URL
  int opcxmldaclient_remoteport = 0;                                   // not used
  int hold_time = 0, TimeZone = 0, SubscriptionPolledRefreshTime = 0;  // seconds
  int wait_time = 0, m_iSamplingRate = 0, SubscriptionPingRate = 0;    // milliseconds
  float m_fDeadband = 0;
  std::string m_szTemplateName;
  std::string ClientRequestHandle;
  Table m_pAiNodeId, m_pDiNodeId, m_pPiNodeId, m_pEventNodeId, m_pYkNodeId, m_pYsNodeId;

  // Shared with the threads, and changed under the lock.
  std::atomic<bool> m_u8Online = false;
  std::set<PNT_KIND> refused;  // what the server doesn't let us subscribe
  std::deque<Order> dblYkYtYsParam;
  kit::Worker worker, writer;
};
using Device = OPCXMLDACLIENTDEVDEF;

struct OPCXMLDACLIENTPORTDEF {
  int m_iPortOfDevStatus = 0, m_iPntOfDevStatus = 0;  // from 0; no point shows a server's state
  std::deque<Device> m_psDevices;
};

OPCXMLDACLIENTPORTDEF* PortOf(int commid);  // null without a driver block

// config.cpp
void OpcXmlDaClientGetDevParamFromTemplateFile(int commid, Device& device,
                                               const std::string& ptrTemplate);

// worker.cpp
void opcxmldaclient_thread_code(int commid, Device& device, kit::Stop& stop);
void RunWriter(int commid, Device& device, kit::Stop& stop);
// A line in the log for a value that hasn't reached its item, or may not have.
void LogUnwritten(int commid, const Order& order, const char* why);

}  // namespace xmlda::client
