// A port and its devices. The main loop and the devices' workers share them under velox_mutex;
// the prefix and the cipher never change once they are read.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "driverkit/devices/watch.h"
#include "driverkit/jobs/worker.h"
#include "drivers/cloud/payloadcipher.h"
#include "drivers/cloud/turns.h"
#include "mqtt/client.h"
#include "records/events.h"
#include "records/state.h"

enum UA_PubSubChannelState { UA_PUBSUB_CHANNEL_RDY = 0, UA_PUBSUB_CHANNEL_CLOSED = 5 };

namespace uapubsub {

inline constexpr char kProtocol[] = "MQTTPUBSUBUAOPC";

// The kinds of points, in the order in which they are searched and become fields.
inline constexpr std::array kKinds{PNT_AI, PNT_DI, PNT_PI, PNT_SAM, PNT_FIX};

struct Range {
  int start = 0;
  int count = 0;
};

struct MQTT_PUBSUBUAOPCDEVDEF {
  int index = 0;
  int m_iTypeIdx = 0;
  std::string m_szDeviceType;
  pubsub_opts opts;               // its role, topic and QoS
  double publish_key_cycle = 30;  // seconds
  double publish_meta_cycle = 900;
  std::array<Range, PNT_SAM + 1> points;         // its forwarding points, by kind
  std::optional<UA_PubSubChannelState> channel;  // while its worker has one open
  kit::Worker worker;
};
using Device = MQTT_PUBSUBUAOPCDEVDEF;

struct MQTT_PUBSUBUAOPCPORTPARAM {
  int commid = 0;
  SIO_PARAM_VELOX_DEF* m_psVelox = nullptr;
  kit::StatusPoints status;
  std::string m_szWgSn;
  std::string topicnameprefix;
  mqt_opts opts;  // `keypass` is the file that holds the password
  int enableServerCertAuth = 0;
  cloud::PayloadCipher cipher;

  std::unique_ptr<MqttClient> client;  // from the first channel that opens to the last that closes
  bool opening = false;                // a worker is making it
  bool connected = false;
  unsigned losses = 0;
  cloud::Turns turns{.apart = 0.75, .atOnce = 1};  // on a new connection

  // Events of the digital points that are still to be published, by the points' places. They are
  // taken out of the port's queue, which all devices share.
  std::map<int, std::deque<SOE_DEF>> events;

  std::deque<Device> m_psDevices;  // last: their workers end before the rest goes
};
using Port = MQTT_PUBSUBUAOPCPORTPARAM;

inline Port* PortOf(int commid) {
  return IsPort(commid) ? static_cast<Port*>(SioParam[commid].ExtInfo) : nullptr;
}

int MqttUaopcFindDevTypeIdx(std::string_view type);  // in any letter case; -1: unknown

}  // namespace uapubsub
