// The link to the protection host, the station that manages protection relays. It brings the
// host's commands to the relays' drivers, one at a time for each port, and takes back answers,
// relay data, time-stamped events and the values of its forwarding points.
#include <algorithm>
#include <cstring>
#include <new>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/collector.h"
#include "driverkit/setup/items.h"
#include "drivers/protection/lrworksprotect/protectport.h"
#include "point/eventqueue.h"
#include "point/pointimage_kinds.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "port/unheard.h"
#include "records/drivertable.h"
#include "records/state.h"
#include "route/protection.h"

namespace {

constexpr int kTickMilliseconds = 30;
constexpr int kActiveTicks = 3 * 1000 / kTickMilliseconds;
constexpr int kStatusTicks = 10 * 1000 / kTickMilliseconds;
constexpr double kLongestCommand = kProtectCommandTicks * kTickMilliseconds / 1000.0;
constexpr int kMostVeloxData = 300;
constexpr double kSecondsToTell = 30;  // a fault brings hundreds of texts
constexpr int kEventsAlone = 128;  // in a row; a burst takes minutes, and values go on beside it
constexpr int kBacklog = 50;       // frames; a slow host gets no more until it has read some

LRWORKSPROTECTPORTPARAM* ParamOf(int commid) {
  return static_cast<LRWORKSPROTECTPORTPARAM*>(GetProtectLink(commid));
}

bool IsOpen(int commid) { return SioParam[commid].OpenFlag == kPortOpen; }

// Of its pair; itself when it has none.
int OtherLine(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const int other = port.MasterPort == commid ? port.SlavePort : port.MasterPort;
  return ParamOf(other) != nullptr ? other : commid;
}

// Only one line of a pair tells the host anything, or it would hear all twice.
bool IsLineInUse(int commid) {
  const int other = OtherLine(commid);
  if (IsOpen(commid) != IsOpen(other)) return IsOpen(commid);
  return other == commid || SioParam[commid].CurrentPort == commid;
}

// A frame that leaves now is really on its way.
bool CanSend(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  return port.OpenFlag == kPortOpen && StopSend == 0 && IsSendDatatoPort(commid) &&
         port.iWriteDataNo < kBacklog;
}

std::size_t LengthOf(const BYTE* header) {
  // The head had begun before: the real one comes next.
  if (header[0] == kSyncHead[0]) return SIZE_MAX;
  return ByteReader(header + offsetof(PROTECTMSGHEAD, MsgLen), 4).u32be();
}

void SendOwn(int commid, DWORD type, std::initializer_list<DWORD> values) {
  PROTECTMSG msg;
  msg.MsgType = type;
  msg.PortNumber = static_cast<DWORD>(commid);
  msg.MsgLen = static_cast<DWORD>(values.size() * sizeof(DWORD));
  ByteWriter(msg.MsgData, sizeof msg.MsgData).bytes(std::data(values), msg.MsgLen);
  FormatDataAndSend(commid, &msg);
}

// The first port that the host calls so.
int PortOfHostNumber(DWORD number) {
  for (int i = 0; i < GetMaxPort(); ++i)
    if (SioParam[i].ProtocolIdx > 1 && static_cast<DWORD>(SioParam[i].SendHostPort) == number)
      return SioParam[i].CurrentPort;
  return -1;
}

void Process(int commid, LRWORKSPROTECTPORTPARAM& param, std::span<const BYTE> frame) {
  if (!IsForwarding(commid)) return;
  PROTECTMSG msg;
  std::memcpy(&msg, frame.data(), frame.size());
  AllNetToHostByteSequence(&msg);
  switch (msg.MsgType) {
    case PROTECT_COMMAND:
      if (frame.size() >= sizeof(PROTECTMSGHEAD) + sizeof(PROTECTCONTENTHEAD))
        LrworksProtectByPassData(commid, param, msg);
      break;
    case PROTECT_ALL_ANALOGS:
      param.m_bAllAi = true;
      param.aipnt = 0;
      break;
    case PROTECT_ALL_DIGITALS:
      param.m_bAllDi = true;
      param.dipnt = 0;
      break;
  }
}

void Show(int commid, std::span<const BYTE> frame) {
  BYTE whole[sizeof kSyncHead + sizeof(PROTECTMSG)];
  ByteWriter out(whole, sizeof whole);
  out.bytes(kSyncHead, sizeof kSyncHead).bytes(frame);
  WatchDataPutDispBuf(commid, kWatchReceived, whole, static_cast<int>(out.size()));
}

void CountNoise(int commid, std::span<const BYTE> noise) {
  if (noise.empty()) return;
  SioParam[commid].ErrMsgNum += noise.size();
  WatchDataPutDispBuf(commid, kWatchReceived, noise.data(), static_cast<int>(noise.size()));
}

DWORD FunctionOf(const RTUMSG& data) {
  if (data.MsgLen < sizeof(PROTECTMSGHEAD) + sizeof(PROTECTCONTENTHEAD)) return 0;
  PROTECTCONTENTHEAD head;
  std::memcpy(&head, data.MsgData + sizeof(PROTECTMSGHEAD), sizeof head);
  return head.uFuncCode;
}

// Whether a relay says this because a host has asked. Events and records come by themselves, too.
bool IsAnswer(const RTUMSG& data) {
  constexpr DWORD kAnswers[] = {PROTECT_SETTINGS, PROTECT_DONE, PROTECT_ANALOGS, PROTECT_DIGITALS,
                                PROTECT_ONE_SETTING};
  return std::ranges::count(kAnswers, FunctionOf(data)) != 0;
}

void GiveUp(int commid, int port, const PROTECTCONTENTHEAD& given) {
  PROTECTCONTENTHEAD head = given;
  head.uFuncCode = kGiveUpCommand;
  const PROTECTMSGHEAD front{PROTECT_COMMAND, static_cast<DWORD>(port), sizeof head};
  RTUMSG command;
  command.PortIdx = static_cast<BYTE>(commid);
  command.MsgType = kProtectToDevice;
  command.MsgLen = sizeof front + sizeof head;
  ByteWriter(command.MsgData, sizeof command.MsgData)
      .bytes(&front, sizeof front)
      .bytes(&head, sizeof head);
  SendProtectCmdToDev(port, &command);
}

std::size_t SizeOf(const RTUMSG& data) { return offsetof(RTUMSG, MsgData) + data.MsgLen; }

void Queue(LRWORKSPROTECTPORTPARAM& param, const RTUMSG& data) {
  SingleListAddData(&param.m_sVeloxData, &data, static_cast<int>(SizeOf(data)));
}

// takes(data) is true for what it has taken. The rest stays, in its order.
template <class Taker>
void Offer(SINGLELIST& list, Taker takes) {
  RTUMSG data;
  for (int left = SingleListHaveData(&list); left > 0; --left) {
    const int size = SingleListGetAndDelData(&list, &data, sizeof data);
    if (size != 0 && !takes(data)) SingleListAddData(&list, &data, size);
  }
}

// What a relay still answers to a host that has left isn't for the next one.
void ForgetEndedConnection(int commid, LRWORKSPROTECTPORTPARAM& param) {
  const unsigned ended = EndedConnections(commid);
  if (SioParam[commid].OpenFlag == kPortOpen && ended == param.ended) return;
  param.ended = ended;
  Offer(param.m_sVeloxData,
        [](const RTUMSG& data) { return IsAnswer(data) || RecordsKept::isPart(data); });
  param.records.beginAnew();
  for (int port = 0; port < GetMaxPort(); ++port) {
    const PORTSTATUS status = param.m_pPrtPortStatus[port];
    if (status.bPortIdle || param.leftAt[port] != 0) continue;
    param.leftAt[port] = TimeEx2();
    if (status.held) GiveUp(commid, port, param.given[port]);
  }
}

bool IsForAnother(LRWORKSPROTECTPORTPARAM& param, const RTUMSG& data, int port) {
  if (param.leftAt[port] == 0) return false;
  if (kit::Passed(TimeEx2(), param.leftAt[port], kLongestCommand)) param.leftAt[port] = 0;
  return param.leftAt[port] != 0 && IsAnswer(data);
}

// What the other line has still to tell goes on over this one, before anything newer. TCP would
// deliver there, minutes later, values that have changed since.
void TakeOver(int commid, LRWORKSPROTECTPORTPARAM& param) {
  const int other = OtherLine(commid);
  if (other == commid) return;
  DropUnheard(other);
  MoveKept(other, commid);
  Offer(ParamOf(other)->m_sVeloxData, [&](const RTUMSG& data) {
    if (IsAnswer(data)) return false;
    if (!RecordsKept::isPart(data)) Queue(param, data);
    return true;
  });
  param.records.take(ParamOf(other)->records);
  param.untold.take(ParamOf(other)->untold);
}

// A port works on one command at a time, whichever host has given it.
bool IsBusy(int port) {
  for (int link = 0; link < GetMaxPort(); ++link) {
    const PROTECTLINK* host = GetProtectLink(link);
    if (host == nullptr) continue;
    const PORTSTATUS& status = host->m_pPrtPortStatus[port];
    if (!status.bPortIdle || (status.mmid != kNoProtectCommand && status.mmid != 0)) return true;
  }
  return false;
}

// The data name their port as the host does from now on. Returns the port, or -1.
int NameForHost(RTUMSG& data, std::size_t length) {
  PROTECTMSGHEAD head;
  if (length < sizeof head) return -1;
  std::memcpy(&head, data.MsgData, sizeof head);
  if (head.PortNumber >= static_cast<DWORD>(GetMaxPort())) return -1;
  const int port = static_cast<int>(head.PortNumber);
  head.PortNumber = static_cast<DWORD>(HostNumberOf(port));
  std::memcpy(data.MsgData, &head, sizeof head);
  return port;
}

// A host who is away hears of events when he is back, and of records, which begin anew. All else
// would be old.
void KeepTexts(int commid, LRWORKSPROTECTPORTPARAM& param, const RTUMSG& newest) {
  const auto keep = [commid](const RTUMSG& data) {
    if (FunctionOf(data) != PROTECT_EVENT_TEXT) return false;
    RTUMSG text = data;
    if (NameForHost(text, text.MsgLen) >= 0)
      KeepForNext(commid, kit::ProtectFrame(commid, {text.MsgData, text.MsgLen}));
    return true;
  };
  // What was still waiting comes first.
  Offer(param.m_sVeloxData, keep);
  for (RTUMSG data; const std::vector<BYTE>* older = param.untold.next(true); param.untold.drop()) {
    std::memcpy(&data, older->data(), older->size());
    if (!keep(data)) Queue(param, data);
  }
  keep(newest);
}

// Data of a relay's driver. True when there were some.
bool SendVeloxData(int commid, LRWORKSPROTECTPORTPARAM& param) {
  RTUMSG data;
  int size = SingleListGetAndDelData(&param.m_sVeloxData, &data, sizeof data);
  if (size == 0) {
    const std::vector<BYTE>* text = param.untold.next(IsSendDatatoPort(commid));
    if (text == nullptr) return false;
    size = static_cast<int>(text->size());
    std::memcpy(&data, text->data(), text->size());
    param.untold.drop();
  }
  // Those for all hosts carry the link's own number here, and end no command.
  PORTSTATUS status;
  GetProtectPortIdle(data.PortIdx, &param, &status);
  if (status.held)
    status.timeOut = kProtectCommandTicks;
  else
    status = {};
  SetProtectPortIdle(data.PortIdx, &param, &status);

  const std::size_t length = static_cast<std::size_t>(size) - offsetof(RTUMSG, MsgData);
  const int port = NameForHost(data, length);
  if (port < 0 || IsForAnother(param, data, port)) return true;
  if (kit::SendProtectMessage(commid, {data.MsgData, length}) && !IsAnswer(data) &&
      !RecordsKept::isPart(data))
    KeepUntilHeard(commid);
  return true;
}

// Those that begin anew leave as fast as the host reads, or he would never get a long one over a
// link that ends again and again. Half of the places are for all else.
void SendRecordsAgain(int commid, LRWORKSPROTECTPORTPARAM& param) {
  if (param.records.empty()) return;
  if (SingleListHaveData(&param.m_sVeloxData) == 0) param.records.haveLeft(GivenBytes(commid));
  param.records.forget(HeardBytes(commid));
  while (SioParam[commid].iWriteDataNo < kBacklog / 2) {
    const std::vector<BYTE>* message = param.records.next();
    if (message == nullptr) return;
    RTUMSG data;
    std::memcpy(&data, message->data(), message->size());
    if (NameForHost(data, data.MsgLen) >= 0 &&
        !kit::SendProtectMessage(commid, {data.MsgData, data.MsgLen}))
      return param.records.beginAnew();
  }
}

bool SendEvent(int commid, const LRWORKSPROTECTPORTPARAM& param) {
  const int queue = param.tablePort();
  SOE_DEF event;
  PROTECTMSG msg;
  if (ProvHaveSoeData(queue) == 0 || ProvAndDelGetSoeData(queue, &event) == 0 ||
      !MakeSoeDataPacket(param, event, msg) || !FormatDataAndSend(commid, &msg))
    return false;
  KeepUntilHeard(commid);
  return true;
}

bool Due(int& count, int limit) {
  if (++count <= limit) return false;
  count = 0;
  return true;
}

}  // namespace

const char* const gpStrLrworksProtectConfigInfo[4] = {
    "******************** LRWORKSPROTECT ********************",
    "模板文件名称=template.csv",
    "********************************************************",
    "",
};

LRWORKSPROTECTPORTPARAM::LRWORKSPROTECTPORTPARAM(int commid)
    : m_achRecvBuf({.header = sizeof(PROTECTMSGHEAD),
                    .dataLength = LengthOf,
                    .mostData = sizeof PROTECTMSG::MsgData,
                    .headEndsFrame = true}),
      ended(EndedConnections(commid)),
      commid_(commid) {
  SingleListInitEx(&m_sVeloxData, kMostVeloxData, commid << 16);
}

int LRWORKSPROTECTPORTPARAM::tablePort() const {
  const int master = SioParam[commid_].MasterPort;
  return IsForwarding(master) ? master : commid_;
}

void LrworksProtectExit(int commid) {
  LRWORKSPROTECTPORTPARAM* param = ParamOf(commid);
  if (param == nullptr) return;
  SioParam[commid].ExtInfo = nullptr;
  ForgetKept(commid);
  delete param;
}

void LrworksProtectReadProtocolConfig(int commid, char* configbuf, int len) {
  if (!IsVeloxPtr(commid)) return;
  LrworksProtectExit(commid);
  auto* param = new (std::nothrow) LRWORKSPROTECTPORTPARAM(commid);
  if (param == nullptr) {
    ConsolePrint("WARN(%04d): commid_%02d ExtInfo=malloc(%d) failed.\n", ProcessId(), commid,
                 static_cast<int>(sizeof *param));
    return;
  }
  SioParam[commid].ExtInfo = static_cast<PROTECTLINK*>(param);
  ProtectListIsFull = [](int port) -> BOOL {
    const LRWORKSPROTECTPORTPARAM* link = ParamOf(port);
    return link != nullptr && IsSendDatatoPort(port) &&
           (SingleListIsFull(&link->m_sVeloxData) || link->untold.size() >= kMostVeloxData);
  };

  kit::Items items = kit::Items::Protocol(configbuf, len);
  for (int left = items.next().number(); left > 0; --left) {
    const kit::Item address = items.next();
    const kit::Item port = items.next();
    if (!port) return;
    param->m_psProvDev.push_back({port.number() - 1, address.number()});
  }
}

void LrworksProtectRecvData(int commid, unsigned char* buf, int len) {
  LRWORKSPROTECTPORTPARAM* param = ParamOf(commid);
  if (param == nullptr) return;
  ForgetEndedConnection(commid, *param);
  SyncFrames& frames = param->m_achRecvBuf;
  for (auto left = static_cast<std::size_t>(len); left > 0;) {
    const std::size_t taken = frames.append(buf, left);
    buf += taken;
    left -= taken;
    for (;;) {
      const std::span<const BYTE> frame = frames.next();
      CountNoise(commid, frames.skipped());
      if (frame.empty()) break;
      Process(commid, *param, frame);
      if (frame.size() > sizeof(PROTECTMSGHEAD)) kit::CountGoodFrame(commid);
      Show(commid, frame);
    }
  }
}

// The device port works on one command at a time. It is busy until its driver says that it
// has finished, its data came, or the time is over.
void LrworksProtectByPassData(int commid, LRWORKSPROTECTPORTPARAM& param, const PROTECTMSG& msg) {
  constexpr DWORD kAbortWrite = 24;
  // Of twin front ends only one commands the relays. The other couldn't even answer.
  if (!IsSendDatatoPort(commid)) return;
  const int port = PortOfHostNumber(msg.PortNumber);
  if (port < 0) return;
  PROTECTCONTENTHEAD head;
  std::memcpy(&head, msg.MsgData, sizeof head);
  PORTSTATUS status;
  GetProtectPortIdle(port, &param, &status);
  const bool own = !status.bPortIdle && param.leftAt[port] == 0;
  if (head.uFuncCode == kGiveUpCommand || (head.uFuncCode == kAbortWrite && own && status.held)) {
    SendResponsetoMMI(commid, 0, PROTECT_DONE, &msg);
    if (!own && status.held) return;  // its own host has given it up
    ReleaseProtectPort(port, commid);
    if (status.held) GiveUp(commid, port, param.given[port]);
    return;
  }
  if (IsBusy(port)) {
    SendResponsetoMMI(commid, 0, PROTECT_BUSY, &msg);
    return;
  }
  if (msg.MsgLen == 0) {  // values that can't be read
    SendResponsetoMMI(commid, 0, PROTECT_DONE, &msg);
    return;
  }
  param.given[port] = head;
  param.leftAt[port] = 0;
  status = {.bPortIdle = FALSE, .timeOut = kProtectCommandTicks, .mmid = 0};
  // First, as the driver may finish the command in the call.
  SetProtectPortIdle(port, &param, &status);
  RTUMSG command;
  command.PortIdx = static_cast<BYTE>(commid);
  command.MsgType = kProtectToDevice;
  command.MsgLen = sizeof(PROTECTMSGHEAD) + msg.MsgLen;
  std::memcpy(command.MsgData, &msg, command.MsgLen);
  SendProtectCmdToDev(port, &command);
}

void LrworksProtectTimer(int commid) {
  LRWORKSPROTECTPORTPARAM* param = ParamOf(commid);
  if (param == nullptr || !IsForwarding(commid)) return;
  ForgetEndedConnection(commid, *param);
  ReduceTimeOut(param);
  const bool inUse = IsLineInUse(commid);
  if (std::exchange(param->inUse, inUse) != inUse && inUse) TakeOver(commid, *param);
  // What waits for the host stays until it can go.
  if (!CanSend(commid)) return;
  // Thousands of events may wait, and a host that hears no sign of life leaves.
  if (Due(param->m_iActiveTimeCnt, kActiveTicks)) SendOwn(commid, PROTECT_ALIVE, {});
  if (Due(param->m_iStatusTimeCnt, kStatusTicks)) SendOwn(commid, PROTECT_STATUS, {1, 0});
  // Events and values that the last connection has lost come before newer ones.
  while (SendLostAgain(commid))
    if (!CanSend(commid)) return;
  SendRecordsAgain(commid, *param);
  if (SendVeloxData(commid, *param)) return;
  param->eventsInRow = inUse && SendEvent(commid, *param) ? param->eventsInRow + 1 : 0;
  if (param->eventsInRow > 0 && param->eventsInRow <= kEventsAlone) return;
  LrworksProtectFindNextProvCmd(commid, *param);
  const int queued = SioParam[commid].iWriteDataNo;
  SendCmdFormPollCmdBuf(commid, commid);
  if (inUse && SioParam[commid].iWriteDataNo > queued) KeepUntilHeard(commid);
}

void LrworksProtectYkYtProcess(int, unsigned char*, int) {}

void LrworksProtectVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  LRWORKSPROTECTPORTPARAM* param = ParamOf(commid);
  if (param == nullptr || !IsForwarding(commid) || param->m_psProvDev.empty()) return;
  if (rtumsg == nullptr || rtumsg->MsgType != kProtectToHost ||
      rtumsg->MsgLen > sizeof rtumsg->MsgData)
    return;
  const bool answer = IsAnswer(*rtumsg), tells = IsSendDatatoPort(commid);
  if (!answer && !IsLineInUse(commid)) return;  // both lines of a pair get it
  if (tells && param->records.take(*rtumsg, IsOpen(commid))) return;
  if (!IsOpen(commid) && FunctionOf(*rtumsg) != PROTECT_EVENT_TEXT) return;
  const auto* bytes = reinterpret_cast<const BYTE*>(rtumsg);
  if (tells && !IsOpen(commid))
    KeepTexts(commid, *param, *rtumsg);
  else if (answer || (tells && param->untold.empty()))
    Queue(*param, *rtumsg);
  else
    param->untold.keep({bytes, bytes + SizeOf(*rtumsg)}, kSecondsToTell);
}

extern constinit const FUNCTION_CALL LrworksProtectDriver = {
    .Account = "LRWORKS INSIDE",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrLrworksProtectConfigInfo,
    .ReadProtocolConfig = LrworksProtectReadProtocolConfig,
    .RecvData = LrworksProtectRecvData,
    .Timer = LrworksProtectTimer,
    .YkYtProcess = LrworksProtectYkYtProcess,
    .ProtocolExit = LrworksProtectExit,
    .VeloxCmdProcess = LrworksProtectVeloxCmdProcess,
    .Role = ROLE_PROTECTION_HOST,
    .Listens = true,
};
