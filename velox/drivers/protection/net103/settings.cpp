// Settings on their way up. Each reply becomes an answer to the host, and the last reply of a pass
// asks for the next pass. A write that the relay confirms is executed, and the host hears of it
// when that is done.
#include "drivers/protection/net103/settings.h"

#include "base/debugtext.h"
#include "base/log.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/protection/hosttext.h"

namespace net103 {
namespace {

using iec103::DataSet;
using iec103::SetWalk;
using iec103::Value;

// The passes in their order, and what stands in each for a setting that the relay leaves out.
const struct PASS {
  BYTE kod;
  int elements;  // of one setting
  std::array<float, 3> reserved;
} kPasses[] = {
    {iec103::kName, 1, {}},           {iec103::kPrecision, 2, {2, 3}}, {iec103::kDimension, 1, {}},
    {iec103::kRange, 3, {1, 100, 1}}, {iec103::kActualValue, 1, {1}},
};

const PASS* PassOf(BYTE kod) {
  const auto* pass = std::ranges::find(kPasses, kod, &PASS::kod);
  return pass == std::end(kPasses) ? nullptr : pass;
}

// One reply of one board.
class SettingsReply {
 public:
  // `last`: of a write's confirmations.
  SettingsReply(const Reply& reply, int board, bool last = true)
      : reply_(reply),
        port_(reply.port),
        device_(reply.device),
        asdu_(reply.asdu),
        board_(board),
        last_(last),
        awaited_(IsAwaited(port_, device_, asdu_)),
        setting_(std::max(device_.sProtectGroup.iCurFixPntNo, 1)),
        entry_(asdu_.firstEntry()),
        answer_(
            port_.toHost, port_.commid,
            reply.spontaneous() ? kit::ProtectMessage::kEveryLink : port_.m_iVeloxCommid,
            device_.bStartProtectAddr,
            device_.readFixStep && !reply.spontaneous() ? PROTECT_ONE_SETTING : PROTECT_SETTINGS) {
    constexpr std::size_t kLongestSetting = 3 * (2 + 127);
    answer_.head.cCPUNo = static_cast<BYTE>(board + 1);
    answer_.full = sizeof PROTECTMSG::MsgData - kLongestSetting;
  }

  void process();
  // Settings with their own numbers.
  void tell(const std::vector<DataSet>& sets, bool toHost);

 private:
  bool read();
  void readSet(const DataSet& set);
  bool confirm();
  void endPass();
  void askNextPass(BYTE entry);
  void addReserved();
  void add(const Value& value);
  void learn(const DataSet& set);

  const Reply& reply_;
  NET103PORTPARAM& port_;
  DEVICEDEF& device_;
  const Asdu& asdu_;
  const int board_;
  const bool last_;
  const bool awaited_;  // the host's reading goes on with it
  int setting_;         // the next one, from 1
  int elements_ = 0;    // that it has had
  BYTE entry_;          // of the last set
  std::string lastText_;
  bool finished_ = false;
  protection::QueuedMessage answer_;
};

void SettingsReply::process() {
  if (device_.sProtectGroup.iFixNum[board_] < setting_) return;
  if (port_.si && setting_ == 1) RestartCsvCount();
  port_.dFixStepTime = TimeEx2();
  if (port_.si)
    ConsolePrint("commid=%d...iFixNo=%d pPortParam->m_au8RecvBuf[5]=%d\n", port_.commid, setting_,
                 asdu_.inf());
  else
    ConsolePrint("111...iFixNo=%d\n", setting_);

  const BYTE inf = asdu_.inf();
  if ((inf == iec103::kReadGroup || (port_.si && inf == iec103::kReadEntry)) && !read()) return;
  if (inf == iec103::kWritePrepare && !confirm()) return;
  endPass();
  if (!finished_ || !port_.si) return;
  protection::QueuedMessage notice(port_.toHost, port_.commid, port_.m_iVeloxCommid, 0,
                                   PROTECT_DONE);
  notice.head = {.uFuncCode = PROTECT_DONE};
  notice.send();
}

// False for a reply that is cut.
bool SettingsReply::read() {
  // Of a reading that is over, what comes late has no place among the others.
  if (port_.hostReading.device == nullptr && !port_.readFixGroupStarting)
    setting_ = std::max<int>(entry_, 1);
  answer_.values(asdu_.firstKod(), device_.readFixStep ? entry_ : setting_);
  SetWalk walk = reply_.walk();
  DataSet set;
  while (walk.next(set)) readSet(set);
  if (walk.cut() == SetWalk::kInHead && port_.headed()) askNextPass(asdu_.firstEntry());
  if (reply_.cut("保护定值处理", walk, set)) return false;
  answer_.send();
  if (device_.readFixStep && asdu_.firstKod() == iec103::kActualValue) {
    device_.readFixStep = false;
    finished_ = true;
    VLOG("读完实际值后设置单个定值读取完成\n");
  }
  return true;
}

void SettingsReply::readSet(const DataSet& set) {
  entry_ = set.entry;
  if (device_.readFixStep) setting_ = set.entry;
  for (; setting_ < set.entry; ++setting_) addReserved();

  // Entry 0 describes the group itself.
  const PASS* pass = PassOf(set.kod);
  if (pass == nullptr || set.entry == 0) return;
  for (const Value& value : reply_.values(set)) {
    add(value);
    if (set.kod == iec103::kActualValue) learn(set);
    if (value.iDataType == Value::kText) lastText_ = value.szValue;
    if (++elements_ >= pass->elements) {
      elements_ = 0;
      ++setting_;
    }
    if (!port_.si) continue;
    if (set.kod == iec103::kActualValue)
      Sinet103_WriteFixDataToCsvFile(reply_, board_, setting_ - 1, value);
    else if (asdu_.firstKod() == iec103::kDimension)
      SetSettingUnit(reply_, board_, setting_ - 1, lastText_);
  }
}

void SettingsReply::learn(const DataSet& set) {
  auto& types = device_.sProtectGroup.types[board_];
  if (std::ssize(types) < setting_) types.resize(setting_);
  types[setting_ - 1] = {set.type, set.size};
}

// The relay repeats what it is about to write, which may be any of the board's settings.
bool SettingsReply::confirm() {
  SetWalk walk = reply_.walk();
  DataSet set;
  std::vector<DataSet> sets;
  while (walk.next(set))
    if (set.kod == iec103::kActualValue && set.entry != 0) sets.push_back(set);
  if (reply_.cut("保护定值处理", walk, set)) return false;

  tell(sets, !port_.si);
  finished_ = last_;
  return true;
}

void SettingsReply::tell(const std::vector<DataSet>& sets, bool toHost) {
  if (!sets.empty()) setting_ = sets.front().entry;
  answer_.values(iec103::kActualValue, setting_);
  for (const DataSet& set : sets) {
    if (set.entry != setting_) {
      if (toHost) answer_.send();
      answer_.values(iec103::kActualValue, setting_ = set.entry);
    }
    for (const Value& value : reply_.values(set)) {
      if (port_.si) Sinet103_WriteFixDataToCsvFile(reply_, board_, setting_, value);
      if (toHost) add(value);
      ++setting_;
    }
  }
  if (toHost) answer_.send();
}

void SettingsReply::endPass() {
  NET103PROTECTGROUPDEF& boards = device_.sProtectGroup;
  if (reply_.continues()) {
    boards.iCurFixPntNo = setting_;
    return;
  }
  boards.bFixInit[board_] = true;
  askNextPass(entry_);
  if (!port_.si || asdu_.firstKod() != iec103::kActualValue) return;
  DebugPrint("process实际值后设置定值读取完成");
  port_.readFixGroupStarting = false;
  finished_ = true;
}

void SettingsReply::askNextPass(BYTE entry) {
  device_.sProtectGroup.iCurFixPntNo = 1;
  const PASS* pass = PassOf(asdu_.firstKod());
  if (pass == nullptr || ++pass == std::end(kPasses)) {
    if (awaited_) EndExchange(port_);
    return;
  }
  if (awaited_) port_.hostReading.kod = pass->kod;
  QueueNextRead(port_, device_, asdu_.address(), asdu_.firstGroup(),
                device_.readFixStep ? entry : 0, pass->kod,
                {awaited_ ? TAG::kReading : TAG::kPlain, port_.hostReading.number});
  if (!port_.si)
    UdpSendDebugF(kDebugSystem, "commid=%d 下发读定值类型%d 指令成功写入缓冲区", port_.commid + 1,
                  pass->kod);
}

void SettingsReply::addReserved() {
  const PASS* pass = PassOf(asdu_.firstKod());
  if (pass == nullptr) return;
  if (pass->kod == iec103::kName)
    answer_.text(setting_, protection::HostText(Format("保留定值%d", setting_)));
  else if (pass->kod == iec103::kDimension)
    answer_.text(setting_, "V");
  else
    for (int i = 0; i < pass->elements; ++i) answer_.number(setting_, pass->reserved[i]);
}

void SettingsReply::add(const Value& value) {
  const SETTING_CHOICE* choice =
      port_.si && value.iDataType == Value::kSigned ? ChoiceOf(value.iValue) : nullptr;
  if (choice != nullptr)
    answer_.text(setting_, protection::HostText(choice->Txt_String));
  else if (const auto number = value.number())
    answer_.number(setting_, *number);
  else if (value.iDataType == Value::kText)
    answer_.text(setting_, value.szValue);
  else if (value.iDataType == Value::kState)
    answer_.state(setting_, value.on());
}

int PlaceOf(BYTE kod) {
  const PASS* pass = PassOf(kod);
  return pass == nullptr ? -1 : static_cast<int>(pass - kPasses);
}

// The host hears the end of its command without any settings: it has failed.
void FailCommand(NET103PORTPARAM& port) {
  if (!std::exchange(port.host.waits, false)) return;
  protection::QueuedMessage end(port.toHost, port.commid, port.host.hears, 0, PROTECT_DONE);
  end.head = port.host.head;
  end.head.uFuncCode = PROTECT_DONE;
  end.send();
}

// Nobody knows what the relay has kept of a write: its values say so.
void ReadAgain(NET103PORTPARAM& port, const DEVICEDEF& device) {
  port.nextReading();
  if (!QueueFor(port, kit::kPoll, device,
                iec103::GenericRead(device.address(), iec103::kReadGroup, 1, device.write.group()),
                {TAG::kReading, port.hostReading.number}))
    EndExchange(port);
}

void TellWritten(NET103PORTPARAM& port, DEVICEDEF& device) {
  const std::vector<Octets>& written = device.write.confirmations();
  port.m_iVeloxCommid = port.host.hears;
  device.sProtectGroup.iCurFixPntNo = 1;
  for (const Octets& confirmation : written) {
    Reply reply{port, device, Asdu{confirmation}, {}};
    GetLocalTimeEx(&reply.now);
    const int board = device.sProtectGroup.boardOf(reply.asdu.firstGroup());
    if (board >= 0) SettingsReply(reply, board, &confirmation == &written.back()).process();
  }
}

void ConcludeWrite(NET103PORTPARAM& port, DEVICEDEF& device, protection::SettingsWrite::Next next) {
  using protection::SettingsWrite;
  // Its number comes before that of the command, which may take the next one.
  const Octets head = next == SettingsWrite::kWait || next == SettingsWrite::kDone
                          ? Octets{}
                          : PacketHead(port, device.bStartProtectAddr);
  if (next == SettingsWrite::kExecute) {
    // A relay without packet heads asks for its confirmation back, or has executed the write.
    constexpr BYTE kAsksForEcho = 0x81;
    std::vector<Octets> executions;
    if (port.headed()) executions.push_back(EndOfWrite(port, device, iec103::kWriteExecute));
    for (const Octets& confirmation : device.write.confirmations())
      if (const Asdu asdu{confirmation}; !port.headed() && asdu.rii() == kAsksForEcho)
        executions.push_back(iec103::Execution(asdu, 0));
    next = device.write.execute(executions);
    for (const Octets& execution : executions)
      if (!Queue(port, kit::kCommand, head, execution, {TAG::kSettings}))
        next = device.write.lost(Asdu{execution});
  }
  if (next == SettingsWrite::kAbort || next == SettingsWrite::kFailed)
    Queue(port, kit::kCommand, head, EndOfWrite(port, device, iec103::kWriteAbort),
          {TAG::kSettings});
  switch (next) {
    case SettingsWrite::kAbort:
      FailCommand(port);
      return EndExchange(port);
    case SettingsWrite::kDone:
      TellWritten(port, device);
      return EndExchange(port);
    case SettingsWrite::kFailed:
      FailCommand(port);
      return ReadAgain(port, device);
    default:
      return;
  }
}

}  // namespace

Octets EndOfWrite(NET103PORTPARAM& port, const DEVICEDEF& device, BYTE inf) {
  constexpr BYTE kNoSets = 0x40, kSiIdentifier = 5;
  const BYTE rii = port.si ? kSiIdentifier : static_cast<BYTE>(port.headed() ? port.wDataNo++ : 0);
  Octets asdu = iec103::GenericWrite(device.address(), inf, rii);
  if (port.headed()) asdu.back() = kNoSets;
  return asdu;
}

void WriteAnswered(const Reply& reply) {
  NET103PORTPARAM& port = reply.port;
  SetWalk walk = reply.walk();
  DataSet set;
  while (walk.next(set)) {
  }
  if (reply.asdu.size() > SetWalk::kFirstSet && reply.cut("保护定值处理", walk, set)) return;
  ConcludeWrite(port, reply.device, reply.device.write.answered(reply.asdu));
}

void LoseWrite(NET103PORTPARAM& port, DEVICEDEF& device) {
  ConcludeWrite(port, device, device.write.lost(Asdu{port.askedAsdu}));
}

void ReadingLeaves(NET103PORTPARAM& port, const Asdu& request, BYTE number) {
  DEVICEDEF* device = port.device(port.wAskedAddr);
  HOSTREADING& reading = port.hostReading;
  if (device == nullptr || number != reading.number) return;
  reading.asked = true;
  if (reading.device != nullptr) return;
  reading = {number, device, request.firstGroup(), request.firstKod(), true};
  port.m_iVeloxCommid = port.host.hears;
  port.readFixGroupStarting = false;
  BeginFixRead(port, *device, request.inf() == iec103::kReadEntry);
}

// Of a pass that is behind it, the reading has had the reply.
bool IsAwaited(const NET103PORTPARAM& port, const DEVICEDEF& device, const Asdu& reply) {
  const HOSTREADING& reading = port.hostReading;
  const bool read = reply.inf() == iec103::kReadGroup || reply.inf() == iec103::kReadEntry;
  return reading.device == &device && read && reply.firstGroup() == reading.group &&
         PlaceOf(reply.firstKod()) >= PlaceOf(reading.kod);
}

void LoseReading(NET103PORTPARAM& port, BYTE number) {
  if (number != port.hostReading.number || port.hostReading.device == nullptr) return;
  port.sDeviceCfg[port.hostReading.device->index].readFixStep = false;
  FailCommand(port);
  EndExchange(port);
}

void ForgetSettings(NET103PORTPARAM& port) {
  for (DEVICEDEF& device : port.sDeviceCfg) device.write.breakOff();
  FailCommand(port);
  EndExchange(port);
}

void GiveUpCommand(NET103PORTPARAM& port, DEVICEDEF& device, int link) {
  if (port.host.link != link) return;
  port.host.waits = false;
  port.host.hears = port.m_iVeloxCommid = kNoLink;
  const bool inReply = device.sProtectGroup.iCurFixPntNo > 1;  // the rest is nobody's answer
  if (!device.write.underWay() && !inReply) return EndExchange(port);
  device.write.giveUp();
  HoldProtectPort(port.commid, link);  // until the relay has answered all of it
}

void EndExchange(NET103PORTPARAM& port) {
  if (port.host.link != kNoLink) ReleaseProtectPort(port.commid, port.host.link);
  port.host = {};
  port.nextReading();
}

void BeginFixRead(NET103PORTPARAM& port, DEVICEDEF& device, bool single) {
  device.sProtectGroup.iCurFixPntNo = 1;
  device.readFixStep = single;
  port.dFixStepTime = TimeEx2();
}

void Net103FixDataProcess(const Reply& reply) {
  NET103PORTPARAM& port = reply.port;
  HOSTREADING& reading = port.hostReading;
  const int board = reply.device.sProtectGroup.boardOf(reply.asdu.firstGroup());
  if (board < 0 || reply.asdu.inf() == iec103::kWritePrepare) return;
  // What somebody else has asked for, or has given up, is no part of a reading.
  const bool givenUp = port.asked.purpose == TAG::kReading && port.asked.mark != reading.number;
  if (givenUp || (reading.device != nullptr && !IsAwaited(port, reply.device, reply.asdu))) return;
  reading.asked = false;
  SettingsReply(reply, board).process();
}

void TellChangedSettings(const Reply& reply) {
  const NET103PROTECTGROUPDEF& boards = reply.device.sProtectGroup;
  std::array<std::vector<DataSet>, kBoards> changed;
  SetWalk walk = reply.walk();
  for (DataSet set; walk.next(set);)
    if (const int board = boards.boardOf(set.group); board >= 0 && set.entry != 0 &&
                                                     set.entry <= boards.iFixNum[board] &&
                                                     set.kod == iec103::kActualValue)
      changed[board].push_back(set);
  for (int board = 0; board < kBoards; ++board)
    if (!changed[board].empty()) SettingsReply(reply, board).tell(changed[board], true);
}

}  // namespace net103
