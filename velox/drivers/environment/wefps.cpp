// The peer registers with a client id and keeps the link with heartbeats. From then on each
// detector of each loop is polled in turn, one a second, and nothing waits for an answer: the peer
// sends a detector's six values one by one. A loop of which nothing came for three rounds is
// offline. Numbers have their low byte first.
//
//     98 98  type  length  payload
#include "drivers/environment/wefps.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/rounds.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/finder.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/environment/statushelp.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

// clang-format off
const char* const gpStrWEFPSConfigInfo[29] = {
  "*******WEFPS规约开始*******",
  ENVIRONMENT_STATUS_HELP,
  " 离线重试时间=30.0", " 源地址=1", " 装置数量=n",
  " 装置1回路地址=1", " 装置1探测器数量=1", " 装置1探测器地址=1", " 装置1回路类型=1",
  " 装置1数据类型=1", " 装置1设备类型=1", " 装置1设备类别=1", " 装置1遥测数量=1", " 装置1遥信数量=1",
  " ... ...",
  " 装置n回路地址=1", " 装置1探测器数量=1", " 装置n探测器地址=1", " 装置n回路类型=1",
  " 装置n数据类型=1", " 装置n设备类型=1", " 装置n设备类别=1", " 装置n遥测数量=1", " 装置n遥信数量=1",
  "*******WEFPS规约结束*******",
  ""};
// clang-format on

namespace {

enum Type : WORD { kPoll = 3, kData = 4, kHeartbeat = 7, kHeartbeatEnd = 8, kRegistration = 10 };

constexpr BYTE kStart = 0x98;
constexpr std::size_t kHead = 6, kIdBytes = 40, kLongestFrame = 2048;
constexpr std::size_t kErrorAt = 46, kLoopAt = 50, kDetectorAt = 52, kTidAt = 54, kValueAt = 58,
                      kIndexAt = 62;
constexpr int kDetectorPoints = 6;
constexpr std::size_t kMostDetectors = 256;
constexpr WORD kPollPause = 1000, kHeartbeatPause = 50;
constexpr double kQuiet = 0.5;  // seconds after which the rest of a frame won't come

struct Detector {
  BYTE m_iTIDNo = 0;
  BYTE m_iJIDNo = 0;
};

struct WEFPSDEVDEF {
  WORD m_iloopID = 0;
  std::vector<Detector> detectors;
  // Polls carry no more of these.
  BYTE m_iloopType = 0, m_idataType = 0, m_idevType = 0, m_idevLevel = 0;
  std::vector<BYTE> extra;  // behind the polls of data type 0
  int m_iAiBeginPntNo = 0;
  std::size_t next = 0;  // detector to be polled
  bool awaited = false;  // nothing has come since its round began
  kit::DeviceWatch watch;
  kit::MissedRounds missed;
};

struct WEFPSPORTDEF {
  kit::RollCall roll;
  std::vector<WEFPSDEVDEF> devices;

  bool m_bLinkOk = false;
  std::vector<BYTE> m_u8ClientId;
  kit::Rotation turns;
  int polled = -1;     // the loop whose detectors are being polled
  unsigned ended = 0;  // connections
  kit::FrameFinder finder{kLongestFrame};
  double heard = 0;

  int count() const { return static_cast<int>(devices.size()); }
  int find(WORD loop) const {
    const auto found = std::ranges::find(devices, loop, &WEFPSDEVDEF::m_iloopID);
    return found == devices.end() ? -1 : static_cast<int>(found - devices.begin());
  }
};
using Port = WEFPSPORTDEF;

WORD WordAt(kit::Bytes frame, std::size_t at) {
  ByteReader in(frame);
  in.skip(at);
  return in.u16le();
}

// Gives the number of its analogs.
int ReadDevice(int commid, kit::Items& items, WEFPSDEVDEF& device) {
  const auto word = [&] { return static_cast<WORD>(items.next().number()); };
  const auto byte = [&] { return static_cast<BYTE>(word()); };
  const auto atLeastOne = [&] { return items.more() ? std::max<WORD>(word(), 1) : WORD{0}; };
  device.m_iloopID = atLeastOne();
  device.detectors.resize(atLeastOne());
  for (Detector& detector : device.detectors) detector = {byte(), byte()};
  if (device.detectors.size() > kMostDetectors) {
    VLOG("port %d: serves the first %zu detectors of loop %d\n", commid + 1, kMostDetectors,
         device.m_iloopID);
    device.detectors.resize(kMostDetectors);
  }
  const WORD loopType = word(), dataType = word();
  device.m_iloopType = static_cast<BYTE>(loopType);
  device.m_idataType = static_cast<BYTE>(dataType);
  if (dataType == 0)
    device.extra =
        loopType != 0 ? std::vector<BYTE>{0x0A, 0, 0, 0} : std::vector<BYTE>{0x15, 0, 1, 0};
  device.m_idevType = byte();
  device.m_idevLevel = byte();
  const int analogs = word();
  items.skip(2);                      // its digitals and counters: no frame fills them
  items.skip(items.next().number());  // the numbers of its controls: none is sent
  return analogs;
}

// A third 98h shows that the first was noise.
int LengthOf(kit::Bytes held) {
  if (held[0] != kStart || (held.size() > 1 && held[1] != kStart) ||
      (held.size() > 2 && held[2] == kStart))
    return kit::kNoStart;
  return held.size() < kHead ? kit::kMore : static_cast<int>(kHead) + WordAt(held, 4);
}

void WEFPSHeartDataProcess(int commid) {
  for (const Type type : {kHeartbeat, kHeartbeatEnd}) {
    kit::Frame frame;
    frame.fill(kStart, 2).u16le(type).u16le(0);
    kit::Queue(commid, kit::kAtOnce, {}, frame.all(), kHeartbeatPause);
  }
}

void WEFPSRegisterDataProcess(Port& port, kit::Bytes id) {
  id = id.first(std::min(id.size(), kIdBytes));
  port.m_u8ClientId.assign(id.begin(), std::ranges::find(id, 0));
  port.m_bLinkOk = true;
}

void WEFPSAiDataProcess(int commid, int i, const WEFPSDEVDEF& device, kit::Bytes frame) {
  DebugPrint("WEFPSAiDataProcess start ...");
  const int index = WordAt(frame, kIndexAt);
  if (frame.size() < kIndexAt + 2 || index >= kDetectorPoints) return;
  const auto found = std::ranges::find_if(device.detectors, [&](const Detector& detector) {
    return detector.m_iTIDNo == WordAt(frame, kTidAt) &&
           detector.m_iJIDNo == WordAt(frame, kDetectorAt);
  });
  if (found == device.detectors.end()) return;
  const int k = static_cast<int>(found - device.detectors.begin());
  const auto storing = kit::BroughtBy(commid, i).by(k);
  kit::WriteRaw(commid, PNT_AI, device.m_iAiBeginPntNo + kDetectorPoints * k + index,
                WordAt(frame, kValueAt));
}

void WEFPSPortDataProcess(int commid, Port& port, kit::Bytes frame) {
  const WORD type = WordAt(frame, 2);
  if (frame.size() == kHead) {
    if (type == kHeartbeat) WEFPSHeartDataProcess(commid);
    return;
  }
  if (type == kRegistration) return WEFPSRegisterDataProcess(port, frame.subspan(kHead));
  if (frame.size() < kLoopAt + 2 || WordAt(frame, kErrorAt) != 0) return;
  const int i = port.find(WordAt(frame, kLoopAt));
  if (i < 0) return;
  WEFPSDEVDEF& loop = port.devices[i];
  loop.awaited = false;
  loop.missed.answered(port.roll, TimeEx2(), i, loop.watch);
  if (type == kData)
    WEFPSAiDataProcess(commid, i, loop, frame);
  else if (type > 2)
    DebugPrint("Erro Type !!!");
}

void MakeWEFPSPollCommand(int commid, const Port& port, const WEFPSDEVDEF& device,
                          const Detector& detector) {
  kit::Frame frame;
  frame.fill(kStart, 2).u16le(kPoll).u16le(static_cast<WORD>(54 + device.extra.size()));
  frame.bytes(port.m_u8ClientId).fill(0, kIdBytes - port.m_u8ClientId.size());
  for (const BYTE field :
       {device.m_idevLevel, device.m_idevType, device.m_idataType, device.m_iloopType,
        static_cast<BYTE>(device.m_iloopID), detector.m_iJIDNo, detector.m_iTIDNo})
    frame.u16le(field);
  frame.bytes(device.extra);
  kit::Queue(commid, kit::kPoll, {}, frame.all(), kPollPause);
}

// The loops as the roll call wants them.
struct Loops {
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) const { return port.devices[i].watch; }
};

void PollNextDetector(int commid, Port& port, int i) {
  WEFPSDEVDEF& loop = port.devices[i];
  const int detector = static_cast<int>(loop.next);
  kit::BroughtBy(commid, i).asked(commid, detector, TimeEx2(), port.roll.offline);
  MakeWEFPSPollCommand(commid, port, loop, loop.detectors[loop.next]);
  loop.next = (loop.next + 1) % loop.detectors.size();
  // A silent loop has one poll a try.
  port.polled = loop.next == 0 || loop.missed.silent() ? -1 : i;
}

bool BeginLoop(int commid, Port& port, double now, int i) {
  WEFPSDEVDEF& loop = port.devices[i];
  if (std::exchange(loop.awaited, false)) loop.missed.count(commid, port.roll, now, i, loop.watch);
  if (loop.missed.silent() && !port.roll.mayAsk(now, i, loop.watch)) return false;
  if (!port.m_bLinkOk || loop.detectors.empty()) return true;
  if (loop.watch.online() || loop.missed.silent()) loop.missed.asked(port.roll, now, i, loop.watch);
  loop.awaited = true;
  PollNextDetector(commid, port, i);
  return true;
}

// The monitor of an ended connection is gone at once, with all its loops, unless it has called the
// twin. On a pair the other line may hear it, so its loops have their time.
void ForgetEnded(int commid, Port& port) {
  port.finder.forgetEnded(commid);
  const unsigned ended = EndedConnections(commid);
  if (kit::IsOpen(commid) && ended == port.ended) return;
  port.ended = ended;
  port.polled = -1;
  const bool gone =
      GetFendTxdFlag() > 0 && SioParam[commid].MasterPort == SioParam[commid].SlavePort;
  for (WEFPSDEVDEF& loop : port.devices) {
    loop.awaited = false;
    if (gone) loop.watch.silence = std::numeric_limits<double>::infinity();
  }
}

void FindNextWEFPSCommand(int commid, Port& port, double now) {
  if (!port.roll.call(commid, now, Loops{port})) return;
  kit::Settle(commid, now);
  if (!CheckPollCmdBufEmpty(commid)) return;
  if (port.polled >= 0) return PollNextDetector(commid, port, port.polled);
  const auto begin = [&](int i) { return BeginLoop(commid, port, now, i); };
  if (!port.turns.turn(port.count(), begin)) port.roll.nobodyWaits();
}

}  // namespace

void WEFPSReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  items.skip(1);  // our own address: no frame has one
  port->roll.rest = items.next().decimal(30);
  port->devices.resize(kit::DeviceCount(commid, items.next()));
  int analogs = 0;
  for (WEFPSDEVDEF& device : port->devices) {
    device.m_iAiBeginPntNo = analogs;
    const int own = ReadDevice(commid, items, device);
    const int needed = kDetectorPoints * static_cast<int>(device.detectors.size());
    if (own < needed && &device != &port->devices.back())
      VLOG("port %d: loop %d has %d analogs, its detectors take %d, the next loop's too\n",
           commid + 1, device.m_iloopID, own, needed);
    analogs += own;
  }
}

void WEFPSReadConfig(int) {}  // a new block knows no peer yet

void WEFPSRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->heard = TimeEx2();
  ForgetEnded(commid, *port);
  const auto use = [&](kit::Bytes frame) {
    kit::CountGoodFrame(commid, frame);
    WEFPSPortDataProcess(commid, *port, frame);
    kit::Answered(commid);
  };
  port->finder.feed(
      buf, len, LengthOf, [](kit::Bytes) { return kit::Check::kUnchecked; }, use,
      [](kit::Bytes) {});
  const int noise = static_cast<int>(port->finder.noise().size());
  if (noise == 0) return;
  WatchDataPutDispBuf(commid, kWatchReceived, port->finder.noise().data(), noise);
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + noise;
}

void WEFPSTimer(int commid) {
  static constexpr kit::SenderRules kRules{.countTimeouts = true};
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  ForgetEnded(commid, *port);
  const double now = TimeEx2();
  if (!kit::Forwards(commid)) FindNextWEFPSCommand(commid, *port, now);
  kit::SendNext(commid, now, kRules, [&](kit::Command& command, ByteWriter& line) {
    command.awaitsAnswer = false;
    // Frames come unasked and have no check: only a silence shows that one was cut.
    if (kit::Passed(now, port->heard, kQuiet)) port->finder.reset();
    line.bytes(command.frame);
  });
}

void WEFPSYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void WEFPSExit(int commid) { kit::DeleteBlock<Port>(commid); }

void WEFPSCloseConnect(int commid) {
  ConsolePrint("端口%d WEFPS关闭Tcp通讯\n", commid + 1);
  CloseNetPort(commid, 0, 0, 0, "wefps", __LINE__);
}

extern constinit const FUNCTION_CALL WEFPSDriver = {
    .Account = "WEFPS Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrWEFPSConfigInfo,
    .ReadProtocolConfig = WEFPSReadProtocolConfig,
    .ReadConfig = WEFPSReadConfig,
    .RecvData = WEFPSRecvData,
    .Timer = WEFPSTimer,
    .YkYtProcess = WEFPSYkYtProcess,
    .ProtocolExit = WEFPSExit,
    .Listens = true,
};
