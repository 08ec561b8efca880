// The IED's settings: read into the port's setting points, and sent to the protection host, which
// knows the port's two connections as the devices 1 and 2.
#include <algorithm>
#include <cstring>

#include "base/text/text.h"
#include "driverkit/messages/protectmsg.h"
#include "drivers/bridges/iec61850/client/port.h"
#include "drivers/bridges/iec61850/iec61850.h"
#include "point/pointimage.h"
#include "route/protection.h"

namespace iec61850 {
namespace {

using mms::Node;
using Device = IEC61850DEVICEDEF;
using Outcome = std::function<void(bool done)>;

// Function code of a message that carries no values: the group number in its head is the whole
// answer.
constexpr DWORD kGroupOnly = 8;
constexpr BYTE kValues = 1, kNames = 10;
// A list is split past kFullContent bytes. kSettingNumberAt is an index, so a command needs at
// least five data bytes to name a setting.
constexpr std::size_t kFullContent = 3999, kDescriptionBytes = 126, kSettingNumberAt = 4;

// A group that the port has no table for is kept in the first.
int TableOf(const ClientPort& port, int group) {
  // Groups count from 0 here. With a FixGroupNum of 4, group 3 has its own table, and group 4
  // falls back to 0.
  return group < SioParam[port.commid].m_psVelox->FixGroupNum ? group : 0;
}

// Until ActSG has been read, the first group stands in, so callers always get a usable number.
int GroupInUse(const Device& device) {
  return device.bCurrFixGroupNo == kUnknownGroup ? 0 : device.bCurrFixGroupNo;
}

// The one of the first setting's logical device, else any.
Node* GroupsOf(const ClientPort& port) {
  constexpr std::string_view kBlock = "LLN0$SP$SGCB";
  const auto first = std::ranges::find_if(port.szAllDataValue, &ALLDATAVALUE::isSetting);
  if (first != port.szAllDataValue.end())
    if (Node* own = first->leaf->device().find(kBlock)) return own;
  for (const auto& device : port.remote_vmd_ctrl->devices)
    if (Node* block = device->find(kBlock)) return block;
  // Null means that the IED has no setting groups. Callers must expect it.
  return nullptr;
}

// An IED without groups has one, also when its file lists them.
void ReadGroup(ClientPort& port, Device& device, const Outcome& then) {
  const Node* groups = GroupsOf(port);
  if (groups == nullptr) {
    // No request is needed here, so the callback runs before ReadGroup returns. Callers must have
    // set their state by then.
    device.bCurrFixGroupNo = 0;
    return then(true);
  }
  ClientPort::Ask(device, mms::ReadRequest(mms::VariableOf(*groups->child("ActSG"))),
                  [&port, &device, then](const mms::Reply& reply) {
                    const bool refused = IsRefusedForNow(reply);
                    // A reply without a number is told apart by its cause. Refused for now gives
                    // 0, which is out of range, so the read fails and can be repeated. Anything
                    // else gives 1, and the IED counts as having a single group.
                    const double number =
                        mms::NumberOf(reply.service().child(0xA1).at(0)).value_or(refused ? 0 : 1);
                    // ActSG counts from 1 and the device from 0, so 3 is stored as 2. The upper
                    // limit keeps a stored number from being equal to kUnknownGroup.
                    const bool known = number >= 1 && number <= kUnknownGroup;
                    if (known) device.bCurrFixGroupNo = static_cast<BYTE>(number - 1);
                    // Marks are only added here. ReadValues takes them away once a setting has
                    // been answered, and until then kRefusedSettings selects these rows.
                    for (ALLDATAVALUE& row : port.szAllDataValue)
                      if (row.isSetting()) row.refused |= refused;
                    then(known);
                  });
}

// Of the group in use, or of the one that is being edited.
void ReadValues(ClientPort& port, Device& device, DWORD which, int group, bool edited,
                const Outcome& then) {
  // Several rows may hang on one node, hence the multimap. It is shared because the answers may
  // come after this function has returned.
  auto rows = std::make_shared<std::multimap<const Node*, ALLDATAVALUE*>>();
  std::vector<Node*> nodes;
  for (ALLDATAVALUE& row : port.szAllDataValue) {
    // A value of which is either one of the two special selections or a single point's number.
    const bool wanted = which == kAllSettings || which == static_cast<DWORD>(row.FixPointNo) ||
                        (which == kRefusedSettings && row.refused);
    if (!row.isSetting() || !wanted) continue;
    // The same setting is found under SE for the group being edited and under SG for the active
    // one. A leaf without such a twin is read itself.
    Node* twin = row.leaf->under(edited ? "SE" : "SG");
    nodes.push_back(twin != nullptr ? twin : row.leaf);
    rows->emplace(nodes.back(), &row);
  }
  // Reading all settings succeeds even if there are none, but a single point that no row has is a
  // failure. After that, one node without an answer makes the whole read fail.
  auto done = std::make_shared<bool>(which == kAllSettings || !nodes.empty());
  const auto each = [=, &port](Node& node, const std::vector<mms::Change>& leaves,
                               bool refusedForNow) {
    // Only the first leaf counts. If it isn't a number, nothing is stored for the node.
    const auto value = leaves.empty() ? std::nullopt : mms::NumberOf(mms::Parse(leaves[0].value));
    *done = *done && !leaves.empty();
    for (auto [at, end] = rows->equal_range(&node); at != end; ++at) {
      if (value) StoreSetting(port.commid, at->second->FixPointNo, TableOf(port, group), *value);
      // The mark is about the group in use, so reading another group must leave it alone.
      if (!edited) at->second->refused = refusedForNow;
    }
  };
  ReadNodes(device, std::move(nodes), each, [done, then] { then(*done); });
}

// The group comes first because it decides which table the values go to. If it stays unknown, no
// value is read, as it could end up in the wrong table.
void ReadInUse(ClientPort& port, Device& device, DWORD which, const Outcome& then) {
  ReadGroup(port, device, [=, &port, &device](bool known) {
    known ? ReadValues(port, device, which, GroupInUse(device), false, then) : then(false);
  });
}

// Another group shows only while it is chosen for editing. Nothing is confirmed.
void ReadOtherGroup(ClientPort& port, Device& device, const Then& then) {
  // The callback gets no result: the group in use has been read before, and that read alone
  // decides whether the host's command succeeds.
  const Node* groups = GroupsOf(port);
  const int group = device.bReadFixGroupNo;
  // A group without a table of its own is left out. With four tables, group 5 would map to 0, and
  // its values would overwrite those of the first group.
  if (groups == nullptr || group == GroupInUse(device) ||
      TableOf(port, group) == TableOf(port, GroupInUse(device)) || TableOf(port, group) != group)
    return then();
  // EditSG counts from 1 like ActSG, and 0 ends the choice.
  const auto choose = [edited = groups->child("EditSG")](int number) {
    return mms::WriteRequest(mms::VariableOf(*edited), edited->holding(number));
  };
  ClientPort::Ask(device, choose(group + 1), [=, &port, &device](const mms::Reply& reply) {
    if (!reply.written()) return then();
    // The result is ignored so that the choice is given back to the IED even when the values could
    // not be read.
    ReadValues(port, device, device.dwReadFixDataPoint, group, true, [=, &device](bool) {
      ClientPort::Ask(device, choose(0), [then](const mms::Reply&) { then(); });
    });
  });
}

// A reply to the host that may span several messages. Entries are added, goOn sends what has grown
// too long, and finish must come last because it changes the function code.
class SettingsMessage : public kit::ProtectMessage {
 public:
  SettingsMessage(const ClientPort& port, std::size_t index, int link, DWORD function)
      : ProtectMessage(port.commid, link, static_cast<DWORD>(index + 1), function) {
    const BYTE group = port.m_psDevices[index].bCurrFixGroupNo;
    // The host counts groups from 1, so 2 goes out as 3. The mark for an unknown group is sent
    // unchanged.
    head.cFixNo = head.cCPUNo = group == kUnknownGroup ? group : group + 1;
  }
  // To be called after each entry, with the number of the one that follows. The size is checked
  // only then, so a message may exceed the limit by its last entry.
  void goOn(BYTE kind, DWORD next) {
    if (sizeof head + body().size() <= kFullContent) return;
    send();
    values(kind, next);
  }
  // The closing message has no entries, so what is still in the body must have been sent before.
  void finish() {
    clear();
    head.uFuncCode = PROTECT_DONE;
    send();
  }
};

std::string NameEntry(const ALLDATAVALUE& row) {
  char text[kDescriptionBytes + 1] = {};
  u2g(row.strParamName.c_str(), static_cast<int>(row.strParamName.size()), text, sizeof text);
  // The text ends after 126 bytes at the latest, whatever the conversion has left in the last one.
  text[kDescriptionBytes] = 0;
  return std::string(text) + '[' + row.strLogicNodeName + ']';
}

void AddNames(const ClientPort& port, SettingsMessage& message) {
  DWORD number = 1;
  message.values(kNames, number);
  message.text(number, port.ied_devicename);
  for (const ALLDATAVALUE& row : port.szAllDataValue) {
    if (!row.isSetting()) continue;
    message.text(number, NameEntry(row));
    // Numbers count the settings alone and not all rows. If the message is full after setting 5,
    // the next one begins with 6.
    message.goOn(kNames, ++number);
  }
}

void AddValues(const ClientPort& port, const Device& device, SettingsMessage& message) {
  const bool all = device.dwReadFixDataPoint == kAllSettings;
  const DWORD first = all ? 0 : device.dwReadFixDataPoint;
  // Points count from 0 and the host's numbers from 1. A single point 6 gives the range from 6 up
  // to 7 and is sent as number 7.
  const DWORD end = all ? SioParam[port.commid].m_psVelox->FixNum : first + 1;
  message.values(kValues, first + 1);
  for (DWORD point = first; point < end; ++point) {
    static thread_local FIX_DEF record;
    // Set before each call, since the same record takes the group in and brings the point back.
    record.fixgroupno = static_cast<BYTE>(TableOf(port, GroupInUse(device)));
    // The first point that can't be had ends the list, and what was added before is still sent.
    if (!GetPntMsg(port.commid, static_cast<int>(point), &record, PNT_FIX, PNT_SECOND_VALUE)) break;
    if (record.fixdatatype != 0)
      message.state(point + 1, record.fixdatavalue.bStatus != 0);
    else
      message.number(point + 1, record.fixdatavalue.fValue);
    // The number of the following point: after point 6, sent as 7, a new message begins with 8.
    message.goOn(kValues, point + 2);
  }
}

// Only notes the job. WorkOffSettingReads does it later, and the flag keeps further commands out
// until the answer has been sent.
void Arm(Device& device, FIX_FLAG flag, int group, DWORD point) {
  device.bReadFixDataFlag = flag;
  device.bReadFixGroupNo = static_cast<BYTE>(group);
  device.dwReadFixDataPoint = point;
}

// The reply; empty for a command that nobody knows. Nothing is written to the IED, so what would
// write is refused.
std::optional<DWORD> TakeCommand(Device& device, const kit::ProtectCommand& command) {
  // Taken as signed, so 0 and bytes from 128 on give the first group. A 3 becomes group 2.
  const int group = std::max(static_cast<std::int8_t>(command.head.cFixNo) - 1, 0);
  switch (command.head.uFuncCode) {
    case 1:
      DebugPrint("read all fix");
      Arm(device, FIX_READ_VALUES, group, kAllSettings);
      return PROTECT_TAKEN;
    case 7:
      DebugPrint("read fixgroupno");
      Arm(device, FIX_READ_GROUP, 0, 0);
      return PROTECT_TAKEN;
    case 13:
      // Nothing is read for this one. WorkOffSettingReads turns the flag into FIX_FAILED, and the
      // host gets just the closing message.
      Arm(device, FIX_OTHER_REQUEST, 0, 0);
      return PROTECT_TAKEN;
    case 9:
    case 11:
    case 25:
      return PROTECT_TAKEN;
    case 21:
      DebugPrint("\n整组修改保护定值");
      return PROTECT_DONE;
    case 22:
    case 23:
      return PROTECT_DONE;
    case 29:
      DebugPrint("单个装置对时,1281行");
      return PROTECT_DONE;
    case 30:
      DebugPrint("保护装置广播对时,1286行");
      return PROTECT_DONE;
    case 32:
    case 33: {
      DebugPrint("read single fix");
      const int number =
          command.data.size() > kSettingNumberAt ? command.data[kSettingNumberAt] : 0;
      // The host's number 7 is point 6. A missing number and 0 both select point 0.
      Arm(device, FIX_READ_VALUES, group, static_cast<DWORD>(std::max(number - 1, 0)));
      return PROTECT_TAKEN;
    }
    default:
      return std::nullopt;
  }
}

}  // namespace

void RefreshSettings(ClientPort& port, DWORD which) {
  Session& session = port.session;
  // One read at a time. Without a setting to read, or without a refused one when only those are
  // wanted, the IED isn't asked at all.
  if (session.readingSettings ||
      std::ranges::none_of(port.szAllDataValue, [which](const ALLDATAVALUE& row) {
        return row.isSetting() && (which == kAllSettings || row.refused);
      }))
    return;
  // Set before the read starts, as the callback that clears it may run at once.
  session.readingSettings = true;
  if (which == kAllSettings) session.QueryFixDataTime = port.now;
  ReadInUse(port, port.current(), which, [&session](bool) { session.readingSettings = false; });
}

// The host gets the group in use, so that is always read.
void WorkOffSettingReads(ClientPort& port, std::size_t index) {
  Device& device = port.m_psDevices[index];
  const BYTE flag = device.bReadFixDataFlag;
  if (flag == FIX_OTHER_REQUEST) device.bReadFixDataFlag = FIX_FAILED;
  // The flag keeps its value until the answer is there, so readingForHost stops a repeated call
  // from asking the IED twice.
  if ((flag != FIX_READ_VALUES && flag != FIX_READ_GROUP) || device.readingForHost) return;
  device.readingForHost = true;
  const auto finish = [&device, flag](FIX_FLAG result) {
    device.readingForHost = false;
    // GiveUpSettingRead may have changed the flag in the meantime. A late result must not replace
    // the request to send the names.
    if (device.bReadFixDataFlag == flag) device.bReadFixDataFlag = result;
  };
  if (flag == FIX_READ_GROUP)
    return ReadGroup(port, device,
                     [finish](bool done) { finish(done ? FIX_GROUP_IS_READ : FIX_FAILED); });
  ReadInUse(port, device, device.dwReadFixDataPoint, [&port, &device, finish](bool done) {
    if (!done) return finish(FIX_FAILED);
    ReadOtherGroup(port, device, [finish] { finish(FIX_VALUES_ARE_READ); });
  });
}

// Until the connection is back and has sent its names, the host's commands are refused.
void GiveUpSettingRead(ClientPort& port, std::size_t index) {
  Device& device = port.m_psDevices[index];
  // In these two states no command is waiting for an answer. In the others the host still waits
  // and has to be told that nothing follows.
  if (device.bReadFixDataFlag != FIX_IDLE && device.bReadFixDataFlag != FIX_SEND_NAMES)
    SettingsMessage(port, index, port.m_iVeloxCommid, PROTECT_DONE).finish();
  device.bReadFixDataFlag = FIX_SEND_NAMES;
  device.readingForHost = false;
}

void Iec61850FixDataToMps(int commid, std::size_t index) {
  ClientPort* port = PortOf<ClientPort>(commid);
  if (port == nullptr)
    return ConsolePrint("Iec61850FixDataToMps: commid = %d, pPortParam = 0x%x\n", commid + 1, 0);
  Device& device = port->m_psDevices[index];
  if (!bLinkLrworksprotect()) {
    // A host that comes back needs the names again, so they replace whatever was ready or pending.
    device.bReadFixDataFlag = FIX_SEND_NAMES;
    return;
  }
  const BYTE flag = device.bReadFixDataFlag;
  // Relies on the order of the flag's values: from FIX_SEND_NAMES on there is something to send,
  // and below it the device is idle or still being read.
  if (flag < FIX_SEND_NAMES) return;
  device.bReadFixDataFlag = FIX_IDLE;
  const bool single = flag == FIX_VALUES_ARE_READ && device.dwReadFixDataPoint != kAllSettings;
  // Names concern every link, but an answer goes to the link whose command was taken last.
  SettingsMessage message(
      *port, index, flag == FIX_SEND_NAMES ? kit::ProtectMessage::kEveryLink : port->m_iVeloxCommid,
      flag == FIX_GROUP_IS_READ ? kGroupOnly
      : single                  ? +PROTECT_ONE_SETTING
                                : +PROTECT_SETTINGS);
  ConsolePrint("Iec61850FixDataToMps: fixpntmsg.fixgroupno = %d\n", GroupInUse(device) + 1);
  if (flag == FIX_SEND_NAMES) AddNames(*port, message);
  if (flag == FIX_VALUES_ARE_READ) AddValues(*port, device, message);
  // A failed read sends the closing message alone. For a group, the head already holds all there
  // is to tell.
  if (flag != FIX_FAILED) message.send();
  message.finish();
}

}  // namespace iec61850

void Iec61850ClientVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  using namespace iec61850;
  if (rtumsg == nullptr) return;
  ConsolePrint(
      "sizeof(PROTECTMSG)=%d,strlen(rtumsg->MsgData)= %d,rtumsg->MsgLen=%d\n",
      static_cast<int>(sizeof(PROTECTMSG)),
      static_cast<int>(::strnlen(reinterpret_cast<char*>(rtumsg->MsgData), sizeof(PROTECTMSG))),
      static_cast<int>(rtumsg->MsgLen));
  ClientPort* port = PortOf<ClientPort>(commid);
  const kit::ProtectCommand command(*rtumsg);
  if (port == nullptr || !command) return;
  const DWORD address = command.head.uAddr;
  // Stays empty for a wrong address, a busy device and an unknown command. All three are answered
  // with PROTECT_DONE.
  std::optional<DWORD> reply;
  // The address less 1 is the index into the port's devices, so no other value may get past here.
  if (address != 1 && address != 2) {
    ConsolePrint("端口%d 保护指令生成时：保护地址%d的地址不合法!!!\n", commid + 1,
                 static_cast<int>(address));
  } else if (Device& device = port->m_psDevices[address - 1]; device.bReadFixDataFlag == FIX_IDLE) {
    reply = TakeCommand(device, command);
    if (!reply)
      ConsolePrint("端口%d 保护地址%d的指令%d不可识别!!!\n", commid + 1, static_cast<int>(address),
                   static_cast<int>(command.head.uFuncCode));
  }
  MakeInteractionCmd(command.link, commid, reply.value_or(PROTECT_DONE), &command.head, FALSE);
  // The link holds further commands back until this port has sent data, or says that none follow.
  const PORTSTATUS idle;
  // An empty reply differs from PROTECT_TAKEN too, so refused commands also release the link.
  if (reply != PROTECT_TAKEN) SetProtectPortIdleEx(commid, command.link, &idle);
  // A refused command leaves the former link in place, since a read that is still running has to
  // answer there.
  if (reply) port->m_iVeloxCommid = command.link;
  WakeClient();
}
