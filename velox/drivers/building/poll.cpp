// The port's ticks: choose a request, put what waits on the line.
#include <algorithm>

#include "base/xtime.h"
#include "driverkit/image.h"
#include "driverkit/modbusline.h"
#include "driverkit/passdown.h"
#include "drivers/building/members.h"
#include "drivers/building/port.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace building {
namespace {

constexpr kit::SenderRules kRules{.tag = 2, .shortest = 4};

// What a letter of the send sequence has to ask the device for; -1: nothing.
int GroupAsked(char letter, const Device& device) {
  const std::size_t group = std::string_view("adpew").find(letter);
  const bool present = group != std::string_view::npos && !device.map->groups[group].empty();
  return present ? static_cast<int>(group) : -1;
}

// What the kit's cycle asks of a port.
struct Devices {
  int commid;
  Port& port;

  int devices() const { return port.size(); }
  kit::DeviceWatch& watch(int i) { return port.devices[i].watch; }

  void silent(int i) {
    SetOneDeviceAllDataInvalid(commid, port.devices[i]);
    if (port.member.silent != nullptr) port.member.silent(commid, port);
  }

  // A turn in which nothing is sent counts too: the device rests like one that doesn't answer.
  bool poll(int i) {
    Device& device = port.devices[i];
    const char letter =
        port.sequence.next(device.letter, [&](char c) { return GroupAsked(c, device) >= 0; });
    if (letter == 0) return false;
    const auto group = static_cast<BYTE>(GroupAsked(letter, device));
    const kit::RequestList& list = device.map->groups[group];
    int& cursor = device.cursor[group];
    if (group == kWaves) cursor = 0;
    QueueRequest(commid, port, i, group, kit::NextRequest(list, cursor));
    if (list.at(cursor) == nullptr) device.groupsAsked |= 1U << group;
    return true;
  }

  bool askedAll(int i) const {
    const Device& device = port.devices[i];
    return std::ranges::all_of(port.sequence.letters(), [&](char letter) {
      const int group = GroupAsked(letter, device);
      return group < 0 || group > kCounters || (device.groupsAsked >> group & 1) != 0;
    });
  }

  // After a control, the request that shows its effect.
  bool reread(kit::ReadBack& back) {
    const Device& device = port.devices[back.device()];
    const auto& groups = device.map->groups;
    int states = groups[kStates].holding(back.point() - device.di.first);
    // The device's points beyond what it is asked for come with its last request.
    if (states < 0 && device.di.has(back.point()))
      while (groups[kStates].at(states + 1) != nullptr) ++states;
    const auto what = back.next(commid, TimeEx2(), !groups[kEvents].empty(), states >= 0);
    if (what == kit::ReadBack::kOver) return false;
    const bool events = what == kit::ReadBack::kEvents;
    QueueRequest(commid, port, back.device(), events ? kEvents : kStates, events ? 0 : states);
    return true;
  }
};

// False drops it.
bool ControlMayLeave(int commid, Port& port, const kit::Command& command) {
  const BYTE mark = port.oldestMark = command.tag[1];
  if (!port.waiting.mayLeave(mark, TimeEx2())) {
    ControlFailed(commid, port, mark);
    return false;
  }
  // Of a device that is never heard, silence says nothing: it would carry out each repeat, and
  // a control is done when it has left.
  Port::Given& given = port.given[mark];
  if (!command.repeat && !given.answered && --given.frames == 0)
    kit::TellWaitingPort(commid, given.order, true);
  return !command.repeat || given.answered;
}

}  // namespace

bool QueueRequest(int commid, Port& port, int device, BYTE group, int index) {
  const kit::Request* request = port.devices[device].map->groups[group].at(index);
  if (request == nullptr || port.member.request == nullptr) return false;
  BYTE room[16];
  ByteWriter frame(std::span<BYTE>(room).subspan(kRules.tag));
  port.member.request(port.devices[device], *request, frame);
  if (frame.size() == 0) return false;
  room[0] = group;
  room[1] = static_cast<BYTE>(index);
  port.polled = device;
  return PutPollCmdToBuf(commid, kit::kPoll, port.member.requestPause, room,
                         kRules.tag + static_cast<int>(frame.size()), commid);
}

void FindNextCommand(int commid, Port& port) {
  port.cycle.tick(commid, TimeEx2(), Devices{commid, port});
}

void SetOneDeviceAllDataInvalid(int commid, const Device& device) {
  kit::MarkInvalid(commid, PNT_AI, device.ai.first, device.ai.count);
  // A site may keep its status points where a register has bits that no reply fills.
  const Share status = OwnStatusPoints(commid, *PortOf(commid));
  for (int point = device.di.first; point < device.di.end(); ++point)
    if (!status.has(point)) kit::MarkInvalid(commid, PNT_DI, point, 1);
  kit::MarkInvalid(commid, PNT_PI, device.pi.first, device.pi.count);
}

void SendCmdFromPollCmdBuf(int commid, Port& port, const SenderHooks& hooks) {
  if (!kit::IsInCharge(commid)) ClearAllCmdFromPollCmdBuf(commid);
  // A new connection has no replies outstanding.
  if (SioParam[commid].OpenFlag != kPortOpen && port.transactions.current() != 0)
    port.transactions = {};
  const auto wrap = [&](kit::Command& command, ByteWriter& line) {
    const bool control = command.tag[0] == kControl;
    if (control && !ControlMayLeave(commid, port, command)) return;
    port.collector.reset();
    port.pending.group = command.tag[0];
    port.pending.index = command.tag[1];
    port.pending.counted = false;
    port.pending.device = control ? port.given[command.tag[1]].device : port.polled;
    port.pending.frame.assign(command.frame.begin(), command.frame.end());
    if (hooks.leaves != nullptr) hooks.leaves(port);
    kit::PutModbusOnLine(line, port.bTcpHead, command.frame, port.transactions.current());
  };
  kit::SendNext(commid, TimeEx2(), kRules, wrap, nullptr, [&](bool) {
    if (port.bTcpHead) port.transactions.unanswered();
    if (hooks.unanswered != nullptr) hooks.unanswered(port);
  });
}

}  // namespace building

void BuildingTimer(int commid) {
  building::Port* port = building::PortOf(commid);
  if (port == nullptr) return;
  if (port->member.request == nullptr) {
    if (SioParam[commid].OpenFlag == kPortOpen) kit::FinishFirstPass(commid);
  } else if (!building::Forwards(commid)) {
    building::FindNextCommand(commid, *port);
  }
  building::SendCmdFromPollCmdBuf(commid, *port);
}
