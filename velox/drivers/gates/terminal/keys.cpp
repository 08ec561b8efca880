#include "drivers/gates/terminal/keys.h"

#include "base/log.h"
#include "drivers/gates/packettypes.h"
#include "drivers/gates/terminal/answers.h"
#include "drivers/gates/texts.h"

namespace gates {
namespace {

void Refuse(Port& port, const char* why) {
  ConsolePrint("GB2UTF_8: szbuf = %s\n", why);
  MakeGetSecretKeyResponsePacket(port, why, false);
}

bool HandOut(Port& port, const http::Message& request, bool exit, const std::string& key) {
  const bool whole = request.key("RegionNo") && request.key("GateNo");
  if (whole)
    MakeGetSecretKeyResponsePacket(port, key, true);
  else
    Refuse(port, exit ? "出场鉴权命令格式错误, 不能正确获取RegionNo/GateNo等信息"
                      : "进场鉴权命令格式错误, 不能正确获取RegionNo/GateNo等信息");
  return whole;
}

}  // namespace

void CpsbSmzzjGetSecretKeyCmdProcess(Port& port, const http::Message& request, bool turnstile) {
  if (port.gates.empty()) return Refuse(port, kNoGates);
  const int entry = turnstile ? kPersonEntry : kEntry;
  for (const int lane : {entry, entry + 1}) {
    if (QueryNumber(request, "GateType") != port.gates.front().type[lane]) continue;
    if (HandOut(port, request, lane != entry, port.key[lane])) port.secret[lane].received = true;
    return;
  }
}

void CpsbGetSecretKeyCmdProcess(Port& port, const Port& peer, const http::Message& request) {
  if (port.gates.empty() || peer.gates.empty()) return Refuse(port, kNoGates);
  const Lane lane = cpsb::KeyLane(port.gates.front(), request);
  if (peer.gates.front().hasKey[lane])
    HandOut(port, request, lane == kExit, peer.key[lane]);
  else
    Refuse(port, lane == kExit ? "尚未从北斗后台成功获取出场数据秘钥, 请稍后再尝试"
                               : "尚未从北斗后台成功获取进场数据秘钥,请稍后再尝试");
}

void CpsbSmzzjUnsupportedSecretKeyDataProcess(Port& port) {
  MakeCPSBSMZZJPostDataResponsePacket(port, 1, "数据上传失败",
                                      "闸机信息未备案, 请先使用注册接口注册");
}

}  // namespace gates
