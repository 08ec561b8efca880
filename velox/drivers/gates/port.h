// The records of a gate-relay port. CPSB uses the part of them that is about vehicles.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/types.h"
#include "stacks/http/reader.h"

namespace gates {

// A gate record stands for up to four gates. Keys and registrations also know a fifth kind.
enum Lane { kEntry, kExit, kPersonEntry, kPersonExit, kPersonBoth, kLanes };

// What is sent about a passage.
enum Topic {
  kIncome,
  kOutcome,
  kIncomeImage,  // CPSB keeps the answers to both kinds of pictures here
  kOutcomeImage,
  kSuppledData,
  kSuppledImage,
  kInPerson,
  kOutPerson,
  kInPersonImage,
  kOutPersonImage,
  kTopics
};

// The last request of one kind, and the platform's answer.
struct PlatformCall {
  double time = 0;
  bool received = false;  // CPSB: it was accepted. CPSBANDSMZZJ: it was answered.
  std::string code, message, content;
};

// Texts are as they were configured or received: GB2312 or UTF-8.
struct Passage {
  std::string recordId;
  std::string time;  // of the lift or the pass, and of its picture
  int imageType = 0;
  std::string imageName;
};

struct Vehicle : Passage {
  std::string plate;
  int plateColor = 0;
  int liftType = 0;
};

struct Person : Passage {
  int type = 0;
  std::string id, name;
  int direction = 0;
};

struct CPSBDEVDEF {
  std::array<std::string, kPersonBoth> number;  // by Lane
  std::array<int, kPersonBoth> type{};
  std::array<Vehicle, 2> vehicle;  // kEntry and kExit
  Person person;
  std::array<bool, 2> hasKey{};  // CPSB
  std::array<PlatformCall, kTopics> sent;
};

// A finished request or answer that waits for the line.
struct Outgoing {
  std::string text;
  int from = 0;             // the port that it comes from; this one for its own
  unsigned connection = 0;  // of the terminal that asked
  int type = 0;             // its packet type, if the port that it comes from has told it
  int gate = 0;
  bool secret = false;   // its body holds a key
  bool command = false;  // made of Downlink::command
  unsigned failedTries = 0;
  int linesLeft = 0;  // since they carried nothing
};

struct Line {
  http::Reader reader{http::Options{}};
  double lastBytes = 0;
  unsigned ended = 0;       // EndedConnections when it was last looked at
  unsigned connection = 0;  // grows whenever one is over
  // Not the poll buffers: a closed port loses those, and a time-out closes this one.
  std::deque<Outgoing> waiting;
  bool inFlight = false;  // the first of them
  int m_iSendCmdIdx = 0;  // its packet type
  double lastSend = 0;
  double lastOpen = 0;
  bool isLeft = false;  // the other line of its pair carries what terminals ask
};

// A command from the cloud, out of the ring and not yet answered.
struct Command {
  std::string text;
  int kind = 0;  // kit::PACKET_KIND
  bool last = false;
  int sensorDeviceId = 0, portId = 0;  // the gate's
  std::string messageId;
  double arrived = 0, taken = 0;  // in the ring, and out of it; or when a face leaves again
  int tries = 0;                  // that have failed
};

// A terminal's own HTTP server.
struct Server {
  DWORD address = 0;  // 0: not known yet
  int port = 0;       // 0: as the port that calls it is configured
  auto operator<=>(const Server&) const = default;
};

struct Arrival {
  double time = 0;
  std::optional<std::pair<int, int>> gate;  // its numbers, if the command can be used
  bool isControl = false;
};

// Since when others have waited for a turnstile in vain, when they last did, and how it was then.
enum class Found { kAway, kSilent, kBusy };
struct Vain {
  double since = 0, last = 0;
  Found found = Found::kAway;
};

struct Downlink {
  std::deque<Arrival> arrivals;  // of the packets in the ring
  int rear = 0;                  // the ring's, when it was last looked at
  std::optional<Command> command;
  bool messageOpen = false;       // answers have gone up, and their message has no last one yet
  Server lastHeard;               // of the registered gate that spoke last
  int ownPort = 0;                // the port's configured number
  std::map<Server, Vain> inVain;  // until it answers a command, or registers
};

enum class Online { kOff, kHeard, kProbing };

struct CPSBPORTDEF {
  int commid = 0;
  bool smzzj = false;  // the port runs CPSBANDSMZZJ
  bool forwarding = false;

  int iPortOfDevStatus = 0, iPntOfDevStatus = 0;  // not used
  int m_iCommStackType = 0;                       // not used
  double m_iRetryTimeOffline = 0;                 // ticks
  double dofflinetime = 0;                        // seconds of silence that close the connection
  int m_iPeerPortNo = 0;
  std::string m_szHostAddress, m_szInterfaceName;
  int m_iVersion = 0;  // 0: requests go to a platform. Others: gates register here.
  // Periods, in seconds.
  double m_dGetSecretKeyTimeDurration = 0, m_dHeartDuration = 0;
  double m_dIncomeDataTimeDurration = 0, m_dOutcomeDataTimeDurration = 0;
  double m_dInAndOutPersonTimeDurration = 0;
  std::string m_szRegionNo, m_szIOTGateNo;
  int m_iRegionType = 0;
  std::vector<CPSBDEVDEF> gates;  // terminals are known by the first only
  std::string defaultKey;

  std::array<PlatformCall, kLanes> registration, secret;
  std::array<std::string, kLanes> key;

  int m_iIOTGateStatus = 0;  // heartbeat periods without a word from the terminals
  bool m_iIOTGateStatusChangeFlag = false;
  std::string m_szIOTGateUpdateTime;
  std::map<std::string, int> m_iGateStatus;  // by number, as the terminals have reported them
  std::string m_szGateDescription, m_szGateUpdateTime;
  double m_dHeartTime = 0;
  unsigned HeartFlag = 0;  // a bit for each Lane that has had its turn
  int m_iSendDevIdx = 0;   // the gate that is served next

  // All gates of a port share its connection, so they are heard or silent together.
  Online m_u8Online = Online::kOff;
  double dLastOnlineTime = 0;
  int m_iRetryTimeCntOffline = 0;

  bool InitFlag = false;  // closed, and reset since
  bool peerPrinted = false;
  Line line;
  Downlink downlink;

  const char* name() const { return smzzj ? "CPSBSMZZJ" : "CPSB"; }  // in texts
  void heard(double now) { m_u8Online = Online::kHeard, dLastOnlineTime = now; }
};

using Port = CPSBPORTDEF;
using Gate = CPSBDEVDEF;

Port* PortOf(int commid);  // null unless it is a gate-relay port with its record
// The peer, if it is a forwarding port of the same driver.
Port* ForwarderOf(const Port& port);
// The port, and behind it the other line of its pair, if it has one.
std::vector<Port*> LinesOf(Port& port);
// The collecting ports of the same driver, in the order of the configuration.
std::vector<Port*> CollectorsLike(const Port& port);
bool RunsMqtt(int commid);

// Forgets what belonged to the last connection. Keys from the platform stay.
void InitCommandBuffer(Port& port);

}  // namespace gates
