// The poll master of building and site equipment. Its drivers share one port block, one
// configuration, one poll cycle and one way of a control; what differs is a constant Member:
//
//     constexpr building::Member kCurtains{.name = "DOOYA3", .models = kModels,
//                                          .request = MakeRequest, .receive = Receive};
//     void DOOYA3ReadProtocolConfig(int commid, char* text, int len) {
//       building::ReadProtocolConfig(commid, text, len, kCurtains);
//     }
//
//   config.cpp     the port's items, device lines, where the devices' points stand
//   template.cpp   device templates
//   poll.cpp       ticks: whom to ask, and the sender
//   receive.cpp    what the receivers share
//   controls.cpp   remote controls
//
// BAMS and QZMODBUS add to the block and take the pieces that fit them.
#pragma once

#include <array>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "driverkit/controls/underway.h"
#include "driverkit/devices/exchange.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/lineecho.h"
#include "driverkit/points/share.h"
#include "driverkit/setup/block.h"
#include "drivers/building/controls.h"
#include "drivers/building/template.h"

namespace building {

using kit::Bytes;
using kit::Collector;
using kit::Share;
struct Port;

struct Model {
  std::string_view m_pDevType;  // in lower case
  int m_iVersion = 0;
  const ControlKind* controls = nullptr;  // null: it carries out none
};

struct Device {
  WORD m_u8DevAddr = 0;  // frames carry its low byte
  int m_iProvAddr = 0;   // its second address
  int m_iRegBitNum = 16;
  kit::ByteOrder m_iHILOProcess = kit::ByteOrder::kLowFirst;
  std::string m_szDeviceType;
  std::string m_szTemplateName;
  std::string m_szDeviceName;

  const Model* model = nullptr;
  std::shared_ptr<const Template> map;  // never null once the templates are read
  Share ai, di, pi;

  kit::DeviceWatch watch;
  int letter = 0;                     // its position in the port's send sequence
  std::array<int, kGroups> cursor{};  // the request of each group that is sent next

  BYTE address() const { return static_cast<BYTE>(m_u8DevAddr); }
  // Its two addresses fit their bytes. Cut off, they would be another device's.
  bool reachable() const { return m_u8DevAddr <= 0xFF && m_iProvAddr >= 0 && m_iProvAddr <= 0xFF; }
};

struct Member {
  const char* name;  // in its texts
  std::span<const Model> models;
  // Writes the frame that asks for a request of the template, or nothing. Null: it polls nobody.
  void (*request)(const Device&, const kit::Request&, ByteWriter& frame) = nullptr;
  WORD requestPause = 0;  // ms
  void (*receive)(int commid, Port&, Bytes piece) = nullptr;
  // A reply that surely answers the request on the line.
  void (*reply)(int commid, Port&, Bytes frame) = nullptr;
  // What a request will have its reply show, and what a reply shows.
  kit::Shown (*shows)(BYTE function, WORD address, WORD count) = kit::ModbusShown;
  kit::Shown (*shownBy)(Bytes frame) = kit::ModbusShownBy;
  bool anonymous = false;       // its replies don't say whose they are
  bool repeatsControls = true;  // nothing else answers one
  // For members whose points aren't where the templates put them.
  void (*placePoints)(Port&) = nullptr;
  void (*silent)(int commid, Port&) = nullptr;  // one of its devices has gone offline
  // Hears of every control first; false refuses it.
  bool (*admits)(const Port&, const kit::Control&) = nullptr;
};

struct Port {
  Port(const Member& of, std::size_t longestFrame)
      : member(of), exchange(of.anonymous), collector(longestFrame) {}
  virtual ~Port() = default;
  Port(const Port&) = delete;
  Port& operator=(const Port&) = delete;

  const Member& member;
  std::vector<Device> devices;
  bool m_bSendBroadCast = false;
  bool bTcpHead = false;  // a Modbus/TCP header takes the place of the check sum

  kit::PollCycle cycle;
  kit::SendSequence sequence;
  int polled = 0;  // the device of the request in the buffers; there is only ever one

  kit::ControlUnits controls;
  // A control's frames carry its mark in place of a request's index.
  kit::ControlsUnderWay underWay{kControl};

  // The frame on the line. A reply is its device's, and is read by what was asked.
  struct Pending {
    bool counted = false;  // a frame that was repeated may be answered twice
    int device = 0;
    BYTE group = 0;
    BYTE index = 0;
    std::vector<BYTE> frame;
    kit::Shown shows;

    int request() const { return group << 8 | index; }
  } pending;
  kit::Exchange exchange;
  std::set<BYTE> named;  // the modules whose replies have named them
  Collector collector;
  kit::LineEcho echo;  // QZMODBUS has one of its own

  int size() const { return static_cast<int>(devices.size()); }
  Device& asked() { return devices[pending.device]; }
  const Device& asked() const { return devices[pending.device]; }
};

// --- config.cpp -------------------------------------------------------------------------

inline Port* PortOf(int commid) { return kit::BlockOf<Port>(commid); }
using kit::Forwards;

void ReadProtocolConfig(int commid, const char* text, int len, const Member& member);
// Its steps. Without memory the first one gives null.
template <class Block>
std::unique_ptr<Block> NewPort(int commid, const Member& member, std::size_t longestFrame) {
  std::unique_ptr<Block> port(new (std::nothrow) Block(member, longestFrame));
  if (!port)
    ConsolePrint("WARN(%04d): commid_%02d ExtInfo=malloc(%d) failed.\n", ProcessId(), commid + 1,
                 static_cast<int>(sizeof(Block)));
  return port;
}
void Install(int commid, std::unique_ptr<Port> port);
void ReadPortItems(kit::Items& items, Port& port);  // the six that all of them begin with
void ReadDeviceLines(kit::Items& items, Port& port);
kit::ByteOrder OrderOf(const kit::Item& item);

// Ends the device list at the first model that the member doesn't know.
void FindModels(int commid, Port& port);
// The first device of this one's model, when it is another one with the same template; else -1.
int SourceOfTemplate(const Port& port, int device);
void AddControls(int commid, Port& port, int device, bool copied);
void LogStrayControls(int commid, const Port& port);
// The devices' points follow one another. Without YX a device has `mostStates` at most.
void CalcStartPnt(Port& port, int mostStates = kMostPoints);
// The last device with digital points has no neighbour, and keeps the `reach` that its replies
// have, up to the points that show which devices answer, of this port or another.
void ExtendLastStates(int commid, Port& port, int (*reach)(const kit::RequestList&));

// --- poll.cpp ---------------------------------------------------------------------------

bool QueueRequest(int commid, Port& port, int device, BYTE group, int index);
void FindNextCommand(int commid, Port& port);
// A good frame of the device that was asked, or of the gateway before it. It reaches the member
// when it surely answers the request on the line, and not an earlier one. False: nothing has asked
// for it. `number`: that in its TCP header, or -1.
bool UseReply(int commid, Port& port, Bytes frame, int number = -1);
// The same for one that shows that the device lives. It may report by itself, too.
void HearReply(int commid, Port& port, Bytes frame);

// `leaves` hears of the pending frame, and may change it.
void SendCmdFromPollCmdBuf(int commid, Port& port, void (*leaves)(Port&) = nullptr);

}  // namespace building
