#include "driverkit/messages/protectmsg.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/log.h"
#include "driverkit/line/collector.h"
#include "link/syncframes.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/protection.h"

namespace {

constexpr std::size_t kHeads = sizeof(PROTECTMSGHEAD) + sizeof(PROTECTCONTENTHEAD);
constexpr DWORD kInteractionReplies[] = {2, 4, 5, 14, 16, 24, 27};
constexpr DWORD kLinkReplies[] = {2, 4, 5, 6};

template <class Record>
Record Load(const BYTE* from) {
  Record record;
  std::memcpy(&record, from, sizeof record);
  return record;
}

bool IsPort(int commid) { return commid >= 0 && commid < GetMaxPort(); }

bool SendReply(int commid, DWORD port, const PROTECTCONTENTHEAD& head) {
  BYTE message[kHeads];
  const PROTECTMSGHEAD front{PROTECT_DATA, port, sizeof head};
  ByteWriter(message, sizeof message).bytes(&front, sizeof front).bytes(&head, sizeof head);
  return kit::SendProtectMessage(commid, message);
}

}  // namespace

void MakeInteractionCmd(int commid, int sourcommid, DWORD ResponseFunc,
                        const PROTECTCONTENTHEAD* pSourHead, BOOL bBoardCast) {
  if (pSourHead == nullptr || std::ranges::count(kInteractionReplies, ResponseFunc) == 0) return;
  PROTECTCONTENTHEAD head = *pSourHead;
  if (bBoardCast) head.ummid = kNoProtectCommand;
  head.uFuncCode = ResponseFunc;
  head.uReserved = 0;
  const int port = IsPort(sourcommid) ? HostNumberOf(sourcommid) : sourcommid;
  SendReply(commid, static_cast<DWORD>(port), head);
}

BOOL SendResponsetoMMI(int commid, DWORD mmid, DWORD ResponseType, const PROTECTMSG* pmsg) {
  if (std::ranges::count(kLinkReplies, ResponseType) == 0) return FALSE;
  PROTECTCONTENTHEAD head{};
  if (pmsg != nullptr) head = Load<PROTECTCONTENTHEAD>(pmsg->MsgData);
  head.ummid = mmid;
  head.uFuncCode = ResponseType;
  return SendReply(commid, pmsg != nullptr ? +pmsg->PortNumber : 0, head);
}

BOOL FormatDataAndSend(int commid, const PROTECTMSG* pmsg) {
  return pmsg != nullptr &&
         kit::SendProtectMessage(commid, {reinterpret_cast<const BYTE*>(pmsg), sizeof *pmsg});
}

PROTECTLINK* GetProtectLink(int commid) {
  if (!IsPort(commid) || DriverOf(commid).Role != ROLE_PROTECTION_HOST) return nullptr;
  return static_cast<PROTECTLINK*>(SioParam[commid].ExtInfo);
}

BOOL IsProtectPortIdle(int commid, const PROTECTLINK* param) {
  return param == nullptr || !IsPort(commid) || param->m_pPrtPortStatus[commid].bPortIdle;
}

BOOL GetProtectPortIdle(int commid, const PROTECTLINK* param, PORTSTATUS* status) {
  if (param == nullptr || status == nullptr || !IsPort(commid)) return FALSE;
  *status = param->m_pPrtPortStatus[commid];
  return TRUE;
}

BOOL SetProtectPortIdle(int commid, PROTECTLINK* param, const PORTSTATUS* status) {
  if (param == nullptr || status == nullptr || !IsPort(commid)) return FALSE;
  param->m_pPrtPortStatus[commid] = *status;
  return TRUE;
}

BOOL SetProtectPortIdleEx(int commid, int iVeloxCommid, const PORTSTATUS* pStatus) {
  return SetProtectPortIdle(commid, GetProtectLink(iVeloxCommid), pStatus);
}

void HoldProtectPort(int commid, int link) {
  const PORTSTATUS busy{
      .bPortIdle = FALSE, .timeOut = kProtectCommandTicks, .mmid = 0, .held = TRUE};
  SetProtectPortIdleEx(commid, link, &busy);
}

void ReleaseProtectPort(int commid, int link) {
  const PORTSTATUS idle;
  SetProtectPortIdleEx(commid, link, &idle);
}

void ReduceTimeOut(PROTECTLINK* param) {
  if (param == nullptr) return;
  for (PORTSTATUS& port : param->m_pPrtPortStatus)
    if (port.timeOut != 0 && --port.timeOut == 0) port = {};
}

void DispPrtPortStatus(int commid, const PROTECTLINK* param) {
  if (param == nullptr) return;
  ConsolePrint(">>>commid=%d, MaxPort=%d, PrtPortStatus:\n", commid, GetMaxPort());
  for (int i = 0; i < GetMaxPort(); ++i) {
    const PORTSTATUS& port = param->m_pPrtPortStatus[i];
    ConsolePrint("   port=%d, Idle=%d, mmid=%d, timeout=%d\n", i + 1, port.bPortIdle,
                 static_cast<int>(port.mmid), static_cast<int>(port.timeOut));
  }
  ConsolePrint("<<<PrtPortStatus Disp over\n");
}

namespace kit {

std::vector<BYTE> ProtectFrame(int commid, Bytes message) {
  constexpr std::size_t kMost = sizeof(PROTECTMSGHEAD) + ProtectMessage::kMostData;
  if (GetProtectLink(commid) == nullptr || message.size() < sizeof(PROTECTMSGHEAD)) return {};
  const auto head = Load<PROTECTMSGHEAD>(message.data());
  const std::size_t length = sizeof head + head.MsgLen;
  if (length > message.size() || length > kMost) return {};

  message = message.first(length);
  std::vector<BYTE> frame(std::begin(kSyncHead), std::end(kSyncHead));
  frame.insert(frame.end(), message.begin(), message.end());
  if (ProtectToNet({frame.data() + sizeof kSyncHead, length})) return frame;
  VLOG("FormatDataAndSend: commid=%d, a message of type %d can't be sent.\n", commid + 1,
       static_cast<int>(head.MsgType));
  return {};
}

bool SendProtectMessage(int commid, Bytes message) {
  const std::vector<BYTE> frame = ProtectFrame(commid, message);
  if (frame.empty() || SendDataToPort(commid, frame.data(), static_cast<int>(frame.size())) == 0)
    return false;
  CountGoodFrame(commid);
  return true;
}

ProtectCommand::ProtectCommand(const RTUMSG& message) {
  const std::size_t held = std::min<std::size_t>(message.MsgLen, sizeof message.MsgData);
  if (message.MsgType != kProtectToDevice || held < kHeads) return;
  const std::size_t length = Load<PROTECTMSGHEAD>(message.MsgData).MsgLen;
  if (length < sizeof head) return;
  link = message.PortIdx;
  head = Load<PROTECTCONTENTHEAD>(message.MsgData + sizeof(PROTECTMSGHEAD));
  data = {message.MsgData + kHeads, std::min(length - sizeof head, held - kHeads)};
}

bool ReadValue(ByteReader& data, ProtectValue& value) {
  value = {.type = static_cast<BYTE>(data.u8() & 0x7F)};
  if (value.type == 3) {
    const Bytes text = data.bytes(data.u8());
    value.text = {reinterpret_cast<const char*>(text.data()), text.size()};
  } else {
    data.skip(1);
    value.value = data.f32le();
  }
  const bool number = value.type <= 1 && std::isfinite(value.value);
  return data.ok() && (number || value.type == 3);
}

ProtectMessage::ProtectMessage(int commid, int link, DWORD address, DWORD function)
    : head{kNoProtectCommand, address, 0xFF, 0xFF, function, 0},
      body_(message_.MsgData + kHeads, sizeof message_.MsgData - kHeads),
      commid_(commid),
      link_(link) {}

void ProtectMessage::clear() {
  body_ = ByteWriter(message_.MsgData + kHeads, sizeof message_.MsgData - kHeads);
}

void ProtectMessage::values(BYTE kind, DWORD first) {
  clear();
  kind_ = kind;
  setting_ = first;
  body_.u8(kind).u32le(first);
}

void ProtectMessage::item(DWORD setting, Bytes bytes) {
  if (setting != setting_ && sizeof head + body_.size() > full) {
    send();
    values(kind_, setting);
  }
  setting_ = setting;
  body_.bytes(bytes);
}

void ProtectMessage::number(DWORD setting, float value) {
  BYTE bytes[5];
  ByteWriter(bytes, sizeof bytes).u8(0).f32le(value);
  item(setting, bytes);
}

void ProtectMessage::state(DWORD setting, bool on) {
  BYTE bytes[5];
  ByteWriter out(bytes, sizeof bytes);
  out.u8(1);
  // Only lists of protection binaries have it in one byte.
  head.uFuncCode == PROTECT_DIGITALS ? out.u8(on) : out.f32le(on ? 1.0F : 0.0F);
  item(setting, Bytes(bytes).first(out.size()));
}

void ProtectMessage::text(DWORD setting, std::string_view text) {
  BYTE bytes[2 + 255];
  ByteWriter out(bytes, sizeof bytes);
  text = text.substr(0, 255);
  out.u8(3).u8(static_cast<BYTE>(text.size())).bytes(text.data(), text.size());
  item(setting, Bytes(bytes).first(out.size()));
}

namespace {

// A length byte counts the zero at the end.
void PutName(ByteWriter& out, std::string_view name) {
  name = name.substr(0, 254);
  out.u8(static_cast<BYTE>(name.size() + 1)).bytes(name.data(), name.size()).u8(0);
}

}  // namespace

void ProtectMessage::recordNames(std::span<const std::string> names) {
  constexpr BYTE kNames = 17;
  clear();
  body_.u8(kNames).u8(kOnly).u8(0).u8(0);
  BYTE count = 0;
  for (const std::string& name : names) {
    if (count == 255 || body_.room() < name.size() + 2) break;
    PutName(body_, name);
    ++count;
  }
  message_.MsgData[kHeads + 3] = count;
}

void ProtectMessage::recordFrame(Place place, BYTE number, std::string_view name, Bytes data) {
  constexpr BYTE kContent = 1;
  clear();
  body_.u8(kContent).u8(place).u8(number);
  PutName(body_, name);
  data = data.first(std::min<std::size_t>(data.size(), 255));
  body_.u8(static_cast<BYTE>(data.size())).bytes(data);
  send();
}

void ProtectMessage::send() {
  const PROTECTMSGHEAD front{PROTECT_DATA, static_cast<DWORD>(commid_),
                             static_cast<DWORD>(sizeof head + body_.size())};
  ByteWriter(message_.MsgData, kHeads).bytes(&front, sizeof front).bytes(&head, sizeof head);
  message_.PortIdx = static_cast<BYTE>(commid_);
  message_.MsgType = kProtectToHost;
  message_.MsgLen = sizeof front + front.MsgLen;
  if (link_ == kEveryLink)
    SendDataToAllLrworksProtectPort(&message_);
  else
    PutVeloxDataToPortEx(link_, &message_);
}

void ProtectTextFile::line(std::string_view text) {
  constexpr std::size_t kMostText = 254;
  for (; text.size() > kMostText; text.remove_prefix(kMostText)) line(text.substr(0, kMostText));
  if (text_.size() + text.size() > kMostText)
    send(first_ ? ProtectMessage::kFirst : ProtectMessage::kMiddle);
  text_ += text;
}

void ProtectTextFile::end() { send(ProtectMessage::kLast); }

void ProtectTextFile::send(ProtectMessage::Place place) {
  message_.recordFrame(place, frames_++, name_,
                       {reinterpret_cast<const BYTE*>(text_.data()), text_.size()});
  text_.clear();
  first_ = false;
}

}  // namespace kit
