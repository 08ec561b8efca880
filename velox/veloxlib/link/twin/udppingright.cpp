#include "link/twin/udppingright.h"

#include <cstdio>
#include <string>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "link/host/tcphost.h"
#include "link/host/tcphostmsg.h"
#include "link/twin/udpping.h"
#include "records/state.h"

namespace {

auto& fend = DsDedurizuvu.FendMsg;

// The unit that a forced switch wants to send.
enum { SWITCH_NONE = 0, SWITCH_TO_A = 1, SWITCH_TO_B = 2 };
int gSendTxdDataFendIdx = SWITCH_NONE;

int Own() { return fend.FendIdx == 1 ? 1 : 0; }
bool Sends(int unit) { return fend.SendTxdDataFlag[unit] != 0; }

void SetRight(int unit, int flag, const char* reason) {
  const int before = fend.SendTxdDataFlag[unit];
  fend.SendTxdDataFlag[unit] = flag;
  if (reason) SwitchDebugPrintMessage(Own(), unit, before, flag, reason);
}

void GiveRightTo(int unit, const char* reason) {
  SetRight(1 - unit, 0, reason);
  SetRight(unit, 1, reason);
}

// The other unit's order ends our own: two that contradict each other would never settle.
void Obey(int heir, const char* order) {
  gSendTxdDataFendIdx = SWITCH_NONE;
  GiveRightTo(heir, order);
}

void LogOwnRight() {
  VLOG("front end %c %s\n", LetterOf(Own()), Sends(Own()) ? "sends" : "stops sending");
}

// One line for every change of this unit's own right, whatever caused it.
class OwnRight {
 public:
  ~OwnRight() {
    if (Sends(Own()) != before_) LogOwnRight();
  }

 private:
  bool before_ = Sends(Own());
};

void DropAbsentUnits() {
  static constexpr const char* kReasons[] = {"发送数据时, 通讯管理机A的存在标志为否",
                                             "发送数据时, 通讯管理机B的存在标志为否"};
  for (int unit = 0; unit < 2; ++unit)
    if (fend.FendExistFlag[unit] == 0) SetRight(unit, 0, kReasons[unit]);
}

// Until the unit that is to send does, the other one may not.
DWORD ForceSwitch() {
  static constexpr const char* kNotYet[] = {"发送数据时, 通讯管理机A的发送标志为否",
                                            "发送数据时, 通讯管理机B的发送标志为否"};
  if (gSendTxdDataFendIdx == SWITCH_NONE) return 0;
  const int heir = gSendTxdDataFendIdx == SWITCH_TO_A ? 0 : 1;
  const int other = 1 - heir;
  if (!Sends(heir)) {
    SetRight(other, 0, kNotYet[heir]);
    return heir == 0 ? PING_MAKE_A_SEND : PING_MAKE_B_SEND;
  }
  SetRight(other, 0, "发送数据时, 通讯管理机A和通讯管理机B的发送标志均为真");
  gSendTxdDataFendIdx = SWITCH_NONE;
  return 0;
}

}  // namespace

void ForgetSendRights() {
  const OwnRight told;
  for (const int unit : {0, 1}) SetRight(unit, 0, nullptr);
}

void ReviewSendRight(double silent, bool listens) {
  const OwnRight told;
  const int own = Own();
  const int toOther = own == 0 ? SWITCH_TO_B : SWITCH_TO_A;
  if (listens && silent > kTakeOverSeconds) {
    // A unit that isn't there can't be made the sender.
    if (gSendTxdDataFendIdx == toOther) gSendTxdDataFendIdx = SWITCH_NONE;
    if (!Sends(own)) {
      char reason[256];
      std::snprintf(reason, sizeof reason,
                    "发送数据时, 如果超过%lf秒没有收到主备管理机的另一台管理机ping包，"
                    "则主动把自己切换为主机",
                    silent);
      SetRight(1 - own, 0, nullptr);
      SetRight(own, 1, reason);
    }
  }
  fend.FendExistCnt[own] = 0;
  fend.FendExistFlag[own] = 1;
  if (!listens) return;
  if (!Sends(0) && !Sends(1) && gSendTxdDataFendIdx != toOther) SetRight(own, 1, nullptr);
  DropAbsentUnits();
}

DWORD PingStatus() {
  const OwnRight told;
  DWORD status = PING_FRONT_END | ForceSwitch();
  if (DsDedurizuvu.HostLink[0].InitOk == 1) status |= PING_HOST_A;
  if (DsDedurizuvu.HostLink[1].InitOk == 1) status |= PING_HOST_B;
  if (Sends(Own())) status |= PING_SENDS;
  return status;
}

void TakePing(int unit, DWORD status) {
  const OwnRight told;
  if (unit != Own()) fend.dRevFendPingTime = TimeEx2();
  fend.FendExistFlag[unit] = 1;
  fend.FendExistCnt[unit] = 0;
  fend.LinkStatus[unit] = (status & (PING_HOST_A | PING_HOST_B)) != 0;
  if (fend.LinkStatus[unit] != 0) fend.LinkCnt[unit] = 0;
  fend.SendTxdDataFlag[unit] = (status & PING_SENDS) != 0;
  const DWORD forced = status & PING_FORCED;
  if (forced == PING_MAKE_A_SEND) {
    Obey(0, "接收数据时, pingmsg->dwStatus=0x10");
  } else if (forced == PING_MAKE_B_SEND) {
    Obey(1, "接收数据时, pingmsg->dwStatus=0x20");
  } else if (Sends(0) == Sends(1)) {
    // B takes the right that A has let go of because B asked for it.
    const bool isAwaited = !Sends(0) && Own() == 1 && gSendTxdDataFendIdx == SWITCH_TO_B;
    GiveRightTo(isAwaited ? 1 : 0, nullptr);
  }
}

void UdpPingSwitch() {
  const OwnRight told;
  for (int unit = 0; unit < 2; ++unit) {
    fend.LinkStatus[unit] = fend.LinkCnt[unit] = 0;
    fend.FendExistFlag[unit] = fend.FendExistCnt[unit] = 0;
  }
  const int own = Own();
  const int heir = Sends(own) ? 1 - own : own;
  if (Sends(own)) SetRight(own, 0, "UdpPingSwitch, 主/备用通讯管理机切换");
  gSendTxdDataFendIdx = heir == 0 ? SWITCH_TO_A : SWITCH_TO_B;
}

void SwitchDebugPrintMessage(int own, int node, int oldflag, int newflag, const char* reason) {
  if (static_cast<BYTE>(oldflag) == static_cast<BYTE>(newflag)) return;
  const auto role = [](int flag) { return flag != 0 ? "主" : "备用"; };
  char text[512];
  std::snprintf(text, sizeof text,
                "通讯管理机%c中，强制通讯管理机%c切换，正在从%s通讯管理机切换到%s通讯管理机, "
                "切换原因是: %s",
                LetterOf(own), LetterOf(node), role(oldflag), role(newflag), reason);
  UdpSendDebug(text, kDebugSystem);
  DebugPrint(text);

  char gb[sizeof text];
  u2g(text, static_cast<int>(std::strlen(text)), gb, sizeof gb);
  BYTE bytes[sizeof gb];
  SendToHosts(MSG_SWITCH_TEXT, 0, ByteWriter(bytes, sizeof bytes).bytes(gb, std::strlen(gb) + 1));
}
