// The port's ticks: choose a request, put what waits on the line.
#include <algorithm>

#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/line/modbusline.h"
#include "driverkit/points/brought.h"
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

  // One that nobody asks needn't rest, and tells nothing about its line.
  void silent(int i) {
    if (!isAsked(i)) return port.devices[i].watch.forget(TimeEx2());
    if (port.member.silent != nullptr) port.member.silent(commid, port);
  }

  bool isAsked(int i) const {
    return std::ranges::any_of(port.sequence.letters(), [&](char letter) {
      return GroupAsked(letter, port.devices[i]) >= 0;
    });
  }

  // A turn in which nothing is sent counts too: the device rests like one that doesn't answer.
  bool poll(int i) {
    Device& device = port.devices[i];
    const char letter =
        port.sequence.next(device.letter, [&](char c) { return GroupAsked(c, device) >= 0; });
    if (letter == 0) {
      // Its next word, or it counts as online for ever. One that has said nothing owes nothing.
      device.watch.owes = device.watch.believed;
      return false;
    }
    const int group = GroupAsked(letter, device);
    if (group == kWaves) device.cursor[group] = 0;
    const int index = kit::NextRequest(device.map->groups[group], device.cursor[group]);
    QueueRequest(commid, port, i, static_cast<BYTE>(group), index);
    return true;
  }

  // After a control, the request that shows its effect.
  bool reread(kit::ReadBack& back) {
    const Device& device = port.devices[back.device()];
    const auto& groups = device.map->groups;
    int states = groups[kStates].holding(device.di.placeOf(back.point()));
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
bool ControlMayLeave(Port& port, kit::Command& command) {
  const BYTE mark = command.tag[1];
  const bool heard = IsAnswered(port, mark);
  // Of a device that is never heard, silence says nothing. A control is done when it has left, and
  // in place of its repeat the next command leaves.
  if (!heard && command.repeat) return false;
  const int device = port.underWay[mark].device;
  const bool dead =
      !port.devices.empty() && port.cycle.roll.seemsDead(device, port.devices[device].watch);
  if (!port.underWay.leaves(command, mark, TimeEx2(), dead)) {
    port.underWay.frameOver(mark, false);
    return false;
  }
  if (heard) {
    if (!command.repeat) command.waits = port.underWay.waits(mark);
    return true;
  }
  command.once = false;
  command.probes = true;
  port.underWay.frameOver(mark, true);
  return true;
}

// What a reply to the frame on the line will show of it.
kit::Shown ShownTo(const Port& port) {
  const Port::Pending& pending = port.pending;
  if (port.member.anonymous) return {};
  const kit::Request* request = nullptr;
  if (pending.group < kGroups && !port.devices.empty() && port.asked().map != nullptr)
    request = port.asked().map->groups[pending.group].at(pending.index);
  if (request == nullptr) return port.member.shownBy(pending.frame);  // a control, or its echo
  return port.member.shows(request->function, request->address, request->count);
}

}  // namespace

bool QueueRequest(int commid, Port& port, int device, BYTE group, int index) {
  const kit::Request* request = port.devices[device].map->groups[group].at(index);
  if (request == nullptr || request->refused || port.member.request == nullptr) return false;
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
  const double now = TimeEx2();
  Devices devices{commid, port};
  port.underWay.release(commid, now, [&](int i) {
    if (i >= port.size()) return 0.0;  // the other line of the pair has more
    return devices.isAsked(i) ? port.devices[i].watch.heard : now;
  });
  port.cycle.tick(commid, now, devices);
}

bool UseReply(int commid, Port& port, Bytes frame, int number) {
  return port.exchange.hears(
      commid, port.member.shownBy(frame), TimeEx2(),
      [&] { port.member.reply(commid, port, frame); }, number);
}

void HearReply(int commid, Port& port, Bytes frame) {
  if (port.member.anonymous && port.echo.isSpoilt()) return;
  port.cycle.answered(TimeEx2(), port.pending.device, port.asked().watch);
  if (UseReply(commid, port, frame)) return;
  // It reports by itself what it was asked last.
  const auto storing = kit::BroughtBy(commid, port.pending.device).by(port.pending.request());
  port.member.reply(commid, port, frame);
}

void SendCmdFromPollCmdBuf(int commid, Port& port, void (*leaves)(Port&)) {
  const double now = TimeEx2();
  if (!kit::IsInCharge(commid)) {
    ClearAllCmdFromPollCmdBuf(commid);
    port.underWay.endAll();
  }
  // A new connection has no replies outstanding, but a serial server keeps them for it.
  if (SioParam[commid].OpenFlag != kPortOpen && port.bTcpHead) port.exchange.drop();
  const auto wrap = [&](kit::Command& command, ByteWriter& line) {
    const bool control = command.tag[0] == kControl;
    if (control && !ControlMayLeave(port, command)) return;
    port.collector.reset();
    port.pending.group = command.tag[0];
    port.pending.index = command.tag[1];
    // A set point has its device's analog values.
    if (command.tag[0] <= kCounters) command.yieldsAfter = kit::kSetPointsYield;
    port.pending.counted = false;
    port.pending.device = control ? port.underWay[command.tag[1]].device : port.polled;
    port.pending.frame.assign(command.frame.begin(), command.frame.end());
    port.pending.shows = ShownTo(port);
    if (leaves != nullptr) leaves(port);
    command.frame = port.pending.frame;
    const bool heard = !control || IsAnswered(port, command.tag[1]);
    const bool plain = port.member.shownBy == kit::ModbusShownBy;
    if (!port.devices.empty())
      port.exchange.leaves(commid, command,
                           {.device = heard ? port.pending.device : -1,
                            .request = port.pending.request(),
                            .reads = !control,
                            .control = control && port.member.repeatsControls,
                            .shows = port.pending.shows,
                            .probe = plain ? kit::ModbusProbe : nullptr},
                           now, port.cycle.roll.offline);
    port.pending.frame = {command.frame.begin(), command.frame.end()};
    // A device may repeat an order, and a reading may look like its answer. QZMODBUS, which changes
    // its frames, knows its copies by itself.
    const bool tells =
        !control && !port.pending.shows.like(port.member.shownBy(port.pending.frame));
    if (leaves == nullptr && command.quiet == 0) port.echo.left(port.pending.frame, tells);
    kit::PutModbusOnLine(line, port.bTcpHead, port.pending.frame, port.exchange.number());
  };
  const auto lost = [&](const kit::Command& command) {
    port.cycle.roll.missed(port.pending.device);
    port.pending.counted = true;
    if (command.tag[0] == kControl && IsAnswered(port, command.tag[1]))
      port.underWay.frameOver(command.tag[1], false);
  };
  kit::SendNext(commid, now, kRules, wrap, {.lost = lost});
}

}  // namespace building

void BuildingTimer(int commid) {
  building::Port* port = building::PortOf(commid);
  if (port == nullptr) return;
  if (port->member.request != nullptr && !building::Forwards(commid))
    building::FindNextCommand(commid, *port);
  building::SendCmdFromPollCmdBuf(commid, *port);
}
