// An MQTTPUBSUB port and its devices. A device is a run of the port's forwarding points that one
// cloud sees as one thing; its flavour says what it publishes, when, and what it obeys.
#pragma once

#include <array>
#include <map>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "driverkit/devices/watch.h"
#include "driverkit/points/firstvalues.h"
#include "drivers/cloud/mqtt_pubsub/announcements.h"
#include "drivers/cloud/mqtt_pubsub/outbox.h"
#include "drivers/cloud/mqtt_pubsub/upload.h"
#include "drivers/cloud/payloadcipher.h"
#include "drivers/cloud/turns.h"
#include "mqtt/options.h"
#include "records/frontend.h"
#include "records/ports.h"

struct MQTTDEVTYPE;

struct ORVEL_PROPERTIES {
  std::string meterid;
  std::string addr;
};

// Where a zvq device's template says that its logs go. The commands bring their own server.
struct ZVQ_PROPERTIES {
  std::string method;
  std::string url;
  std::string username;
  std::string passwd;
  std::string rsa_path;
};

// A property of the gateway, or of a gate, at the dov platform.
struct DOV_PROPERTIES {
  std::string name;
  double value = 0;
  char vtype = 0;  // 's' text; 'f', 'i' and 'l' numbers
  std::string valuestring;
  bool changed = false;  // waits to be reported
};

// A gate that the dov platform knows as a child of the gateway.
struct DOV_SUBDEVICE {
  std::string childDeviceSn;
  std::string productId;
  std::string deviceId;
  bool dov_sub_register_flag = false;
  int tries = 0;  // to register it
  bool dov_sub_device_props_send_flag = false;
  std::vector<DOV_PROPERTIES> props;
};

struct MQTT_SUBDEVDEF {
  int index = 0;  // on its port, and that of its remote unit

  // Its configuration items. An empty text is none.
  std::string m_szDeviceType;
  struct {
    int publisher = 0;  // 1 publishes, 0 subscribes, any other does both
    std::string topic;
    int qos = 0;  // not used: the port's client has one for all
  } opts;
  std::string devId;
  double publish_cycle = 0;  // seconds
  std::string m_szDeviceTag;
  std::string watercom_code, manufactor_code, manufactor_sn;
  int addrstart_ai = 0, addrstart_di = 0, addrstart_pi = 0;
  std::string m_szTemplateName;

  // Null from the first device of an unknown flavour on: these neither publish nor obey.
  const MQTTDEVTYPE* flavour = nullptr;
  // Its runs of the port's forwarding tables.
  int ai_num = 0, di_num = 0, pi_num = 0;
  int aipntstart = 0, dipntstart = 0, pipntstart = 0;

  kit::FirstValues firstValues;
  bool ready = true;               // its points have been read, and what it publishes isn't lost
  bool mayBegin = false;           // its next cycle
  double waited = 0;               // for the cycles of others
  double alldatapublishTime = 0;   // when its cycle was due last
  double realdatapublishTime = 0;  // when its changes were
  int m_iOnlineFlag = 0;           // on a port that doesn't forward: 1 online, 2 offline
  double donlinetime = 0;
  std::vector<SOA_DEF> events;  // of its analog points, taken out of the port's queue
  bool changesWait = false;     // those of its points haven't left yet

  std::vector<ZVQ_PROPERTIES> zvq_properties;
  bool zvq_pub_Pause = false;
  bool zvq_pub_now = false;
  double zvq_getstatustime = 0;

  ORVEL_PROPERTIES orvel_properties;
  bool orvel_configreportedflag = false;

  std::string deviceSn, productId, deviceId;  // at the dov platform
  bool dov_register_flag = false;
  double dov_heartbeat_time = 0;  // of orvel devices, too
  std::array<DOV_SUBDEVICE, 2> dov_child;
  // What the platform's replies have made it subscribe to. Each topic has its place, which a new
  // name takes over: three of the gateway, or four of each child.
  std::array<std::string, 8> dovTopics;

  bool publishes() const { return opts.publisher != 0; }
  bool subscribes() const { return opts.publisher != 1; }
  // Documents and replies that cover several devices cover these.
  bool isListed() const {
    return flavour != nullptr && (opts.publisher == 1 || opts.publisher == 2);
  }
  // True when its cycle is over, and it has its turn; the next one begins, whatever becomes of the
  // document.
  bool takeCycle(double now);
};

struct MQTT_SUBPORTPARAM {
  int commid = 0;
  SIO_PARAM_VELOX_DEF* m_psVelox = nullptr;
  kit::StatusPoints status;  // every device shows the port's one connection
  std::vector<MQTT_SUBDEVDEF> m_psDevices;
  int turn = 0;            // who publishes first in the next tick
  bool lastFirst = false;  // they count from the last one on
  cloud::Turns cycles{.apart = 0.2, .atOnce = 3};
  cloud::Turns changes{.apart = 0.2, .atOnce = 4, .partOfShare = 1};

  std::string m_szWgSn;    // the gateway's serial number, as the cloud knows it
  std::string devNo;       // its number in the documents of some flavours
  int m_iPeerPortNo = -1;  // gets the commands that name no point; only JSON configures one
  mqt_opts opts;
  std::vector<std::string> moreTopics;  // beyond those that fit into `opts`
  int enableServerCertAuth = 0;         // not used: a broker's certificate is always checked
  cloud::PayloadCipher cipher;
  bool connected = false;  // as of this tick
  // Otherwise what falls due waits until the broker is back, or until the outbox has tried a
  // document alone: its period doesn't end.
  bool delivers() const { return connected ? !outbox.isTrying() : opts.reback != 0; }
  double lostAt = 0;  // what has fallen due since then lies in the offline folder, and is due again
  // Topics of too large messages, as the log has them.
  std::map<std::string, double> refusedAt;
  // What the log has said of commands lately: why they were refused, and which points aqara's name.
  std::map<std::string, double> refusals, pointsNamed;
  std::set<std::tuple<PNT_KIND, int, int>> strays;  // points of other devices that it has moved
  // Hashes of the commands that move something, in order. Making the commands takes long, so each
  // port's are made once.
  std::vector<std::size_t> obeyed;

  int m_iWgPlus = 0;  // seconds between two heartbeats of rvlp; 0: none
  double dheartbeattime = 0;
  double dofflinetime = 0;
  int m_iSubWgSequenceNo = 0;  // ends the message ids of the gates' packets
  CPU_OCCUPY cpu_stat0{};      // the load is measured from this sample on

  std::string productId, deviceId;  // of the gateway at the dov platform
  bool dov_register_flag = false;
  std::vector<DOV_PROPERTIES> dov_prop;

  pubsub::Outbox outbox;
  std::map<std::pair<PNT_KIND, int>, double> told;  // of points, by the last changes that have left
  pubsub::Announcements announcements;
  pubsub::Uploads uploads;
};

namespace pubsub {

using Port = MQTT_SUBPORTPARAM;
using Device = MQTT_SUBDEVDEF;

Port* PortOf(int commid);  // null for a port whose protocol line wasn't read
// The remote unit at the device's index, or null.
const RTUMEASUREDEF* UnitOf(const Port& port, const Device& device);
// That unit's name in UTF-8; without a unit, the device's id.
std::string UnitNameOrId(const Port& port, const Device& device);

// True once `period` has passed since `last`, which then becomes `now`.
inline bool TakePeriod(double now, double& last, double period) {
  if (!kit::Passed(now, last, period)) return false;
  last = now;
  return true;
}

}  // namespace pubsub

inline bool MQTT_SUBDEVDEF::takeCycle(double now) {
  return mayBegin && pubsub::TakePeriod(now, alldatapublishTime, publish_cycle);
}
