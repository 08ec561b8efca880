// Frames are start, length of the whole, sequence number, function, an IPv4 address, content and
// a CRC-32, all high byte first. A reply names its controller by that address, and holds two bits
// for each digital point.
#include "drivers/rail/doorcon.h"

#include <vector>

#include "base/debugtext.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/finder.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/rail/railport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

const char* const gpStrDoorConConfigInfo[11] = {"*******DoorCon规约开始*******",
                                                " 装置状态输入厂站端口号 = 0",
                                                " 装置状态输入厂站起始点号 = 0",
                                                " #缺省值=0,<=0装置状态不写入数据库,=1写入数据库.",
                                                " 是否屏蔽未配置信息事件 = 0",
                                                " # 缺省值=0, <=0 不屏蔽, =1 屏蔽",
                                                " ",
                                                " 装置数量=n",
                                                " 装置1地址=1,1",
                                                "*******DoorCon规约结束*******",
                                                ""};

namespace {

using kit::Bytes;

constexpr DWORD kDefaultAddress = 0xC0A80001;  // 192.168.0.1
constexpr double kOfflineTime = 30;
constexpr BYTE kRequestLength = 18;
constexpr std::size_t kHead = 8, kCheck = 4;
constexpr kit::SenderRules kRules{.shortest = 2};

struct Kind {
  BYTE bStart;  // of requests
  BYTE rStart;  // of replies
  BYTE ope;
  int words;  // of 32 bits, behind the two status bytes

  int points() const { return 8 + 16 * words; }
  std::size_t shortest() const { return kHead + points() / 4 + kCheck; }
};
constexpr Kind OBCU{0x3C, 0xC3, 0, 0}, DMS{0x5C, 0xC5, 3, 14};

struct DoorConDEVDEF {
  const Kind* kind = &OBCU;
  int pntStart = 0;
  BYTE sendSeq = 0;  // of its next request
  BYTE funC = 0;     // two bits each, from the lowest: cmd, ope, src, route
  DWORD srcIP = 0;
  WORD srcID = 0;
  WORD destStn = 0;
  DWORD doorIP = 0;  // 0: its item was no address
  kit::DeviceWatch watch;

  kit::Share points() const { return kit::Share::Of(pntStart, kind->points()); }
};
using Device = DoorConDEVDEF;

struct DoorConPORTPARAM {
  kit::RollCall roll;
  std::vector<Device> devices;
  kit::Rotation turns;
  int asked = -1;
  BYTE number = 0;  // of the request that left last
  kit::FrameFinder finder{255};

  int count() const { return static_cast<int>(devices.size()); }
};
using Port = DoorConPORTPARAM;

// The controllers as the roll call wants them.
struct Controllers {
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) { return port.devices[i].watch; }
};

bool isIp(std::string_view text, DWORD& address) {
  if (std::ranges::count(text, '.') != 3) return false;
  DWORD found = 0;
  for (int i = 0; i < 4; ++i) {
    const kit::Item field{text.substr(0, text.find('.')), true};
    if (field.empty() || field.text.find_first_not_of("0123456789") != text.npos ||
        field.digits() > 255)
      return false;
    found = found << 8 | field.digits();
    text.remove_prefix(std::min(field.text.size() + 1, text.size()));
  }
  address = found;
  return true;
}

DWORD AddressOf(kit::Item item) {
  DWORD address = item && item.empty() ? kDefaultAddress : 0;
  isIp(item.text, address);
  return address;
}

int TwoBits(kit::Item item) { return item.number() >= 0 && item.number() <= 3 ? item.number() : 0; }

Device DoorConParseDevParam(kit::Items& items, int pntStart) {
  Device device{.kind = items.next().number() == 0 ? &OBCU : &DMS, .pntStart = pntStart};
  const int route = TwoBits(items.next());
  const int src = TwoBits(items.next());
  device.funC = static_cast<BYTE>(3 | device.kind->ope << 2 | src << 4 | route << 6);
  device.srcIP = AddressOf(items.next());
  device.srcID = static_cast<WORD>(items.next().number());
  device.destStn = static_cast<WORD>(items.next().number());
  device.doorIP = AddressOf(items.next());
  return device;
}

// Only the controller waits for its turn. Its request gets its number when it leaves, and a repeat
// keeps it.
void MakeDoorConPollCommand(int commid, int device) {
  kit::Frame entry;
  entry.u16be(static_cast<WORD>(device));
  kit::Queue(commid, kit::kCommand, {}, entry.all());
}

void WrapRequest(Port& port, const kit::Command& command, ByteWriter& line) {
  const WORD asked = ByteReader(command.frame).u16be();
  if (asked >= port.count()) return;
  Device& device = port.devices[asked];
  if (!command.repeat)
    port.number = std::exchange(device.sendSeq, static_cast<BYTE>((device.sendSeq + 1) % 255));
  const auto station = static_cast<BYTE>(device.destStn);  // controllers get its low byte twice
  kit::Frame frame;
  frame.u8(device.kind->bStart).u8(kRequestLength).u8(port.number).u8(device.funC);
  frame.u32be(device.srcIP).u16be(device.srcID).u8(station).u8(station).u16be(0);
  frame.u32be(rail::Crc32(frame.all()));
  line.bytes(frame.all());
}

void FindNextDoorConCommand(int commid, Port& port, double now) {
  const bool asks = port.roll.call(commid, now, Controllers{port});
  if (!asks || !IsSendDatatoPort(commid) || !CheckPollCmdBufEmpty(commid)) return;
  port.turns.turn(port.count(), [&](int i) {
    Device& device = port.devices[i];
    if (!port.roll.mayAsk(now, i, device.watch)) return false;
    port.asked = i;
    MakeDoorConPollCommand(commid, i);
    port.roll.asked(now, i, device.watch, 0);
    return true;
  });
}

// Of several with one address, the one that was asked.
int FindDoorConDevIdx(const Port& port, DWORD address) {
  if (address == 0) return -1;
  if (port.asked >= 0 && port.devices[port.asked].doorIP == address) return port.asked;
  const auto found = std::ranges::find(port.devices, address, &Device::doorIP);
  return found == port.devices.end() ? -1 : static_cast<int>(found - port.devices.begin());
}

// A neighbour's late reply is good for that neighbour, but the wait goes on.
void DoorConPortDataProcess(int commid, Port& port, Bytes frame) {
  ByteReader reply(frame.subspan(4));
  const int index = FindDoorConDevIdx(port, reply.u32be());
  if (index < 0) return;
  Device& device = port.devices[index];
  if (frame[0] != device.kind->rStart || frame.size() < device.kind->shortest()) return;
  const auto storing = kit::BroughtBy(commid, index).by(0);
  int point = device.pntStart;
  const auto store = [&](DWORD fields, int count) {
    for (; count > 0; --count, fields >>= 2) kit::WriteState(commid, point++, (fields & 3) == 2);
  };
  store(reply.u16le(), 8);
  for (int i = 0; i < device.kind->words; ++i) store(reply.u32be(), 16);
  port.roll.answered(TimeEx2(), index, device.watch);
  if (index == port.asked) kit::Answered(commid);
}

int LengthOf(Bytes held) {
  if (held[0] != OBCU.rStart && held[0] != DMS.rStart) return kit::kNoStart;
  if (held.size() < 2) return kit::kMore;
  return held[1] < kHead + kCheck ? kit::kNoStart : held[1];
}

kit::Check Judge(Bytes frame) {
  return kit::Judged(rail::Crc32(frame.first(frame.size() - kCheck)) ==
                     ByteReader(frame.last(kCheck)).u32be());
}

}  // namespace

void DoorConReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  port->roll.offline = kOfflineTime;
  port->roll.rest = 0;  // behind each try the others have the line for as long
  int pntStart = 0;
  for (int left = kit::DeviceCount(commid, items.next()); left > 0 && items.more(); --left) {
    port->devices.push_back(DoorConParseDevParam(items, pntStart));
    pntStart += port->devices.back().kind->points();
  }
}

void DoorConReadConfig(int commid) {
  if (Port* port = kit::BlockOf<Port>(commid)) port->turns.hold(0);
}

void DoorConRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->finder.forgetEnded(commid);
  port->finder.feed(
      buf, len, LengthOf, Judge,
      [&](Bytes frame) {
        kit::CountGoodFrame(commid, frame);
        DoorConPortDataProcess(commid, *port, frame);
      },
      [&](Bytes bad) {
        WatchDataPutDispBuf(commid, kWatchReceived, bad.data(), static_cast<int>(bad.size()));
        kit::CountBadFrame(commid, static_cast<int>(bad.size()));
      });
}

void DoorConTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  port->finder.forgetEnded(commid);
  if (!kit::Forwards(commid)) FindNextDoorConCommand(commid, *port, now);
  kit::SendNext(commid, now, kRules,
                [&](kit::Command& command, ByteWriter& line) {
                  port->finder.reset();
                  WrapRequest(*port, command, line);
                },
                {.lost = [&](const kit::Command&) {
                  if (port->asked < 0) return;
                  port->roll.missed(port->asked);
                  // One that was never heard is shown, too.
                  if (!port->devices[port->asked].watch.believed && kit::IsInCharge(commid))
                    port->roll.status.show(port->asked, false);
                }});
}

void DoorConYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void ProvDoorConRecvData(int, unsigned char*, int) {}
void ProvDoorConYkYtProcess(int, void*) {}
void DoorConExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL DoorConDriver = {
    .Account = "DoorCon protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrDoorConConfigInfo,
    .ReadProtocolConfig = DoorConReadProtocolConfig,
    .ReadConfig = DoorConReadConfig,
    .RecvData = DoorConRecvData,
    .Timer = DoorConTimer,
    .YkYtProcess = DoorConYkYtProcess,
    .ProtocolExit = DoorConExit,
};
