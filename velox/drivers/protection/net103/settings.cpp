// Settings on their way up. Each reply becomes an answer to the host, and the last reply of a pass
// asks for the next pass. A write that the relay confirms is executed.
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

// Of all that the relay has confirmed.
void FinishWrite(NET103PORTPARAM& port, const DEVICEDEF& device, BYTE inf) {
  constexpr BYTE kNoSets = 0x40, kSiIdentifier = 5;
  const Octets head = PacketHead(port, device.bStartProtectAddr);
  const BYTE rii = port.si ? kSiIdentifier : static_cast<BYTE>(port.headed() ? port.wDataNo++ : 0);
  Octets asdu = iec103::GenericWrite(device.address(), inf, rii);
  if (port.headed()) asdu.back() = kNoSets;
  Queue(port, kit::kCommand, head, asdu);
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
        setting_(std::max(device_.sProtectGroup.iCurFixPntNo, 1)),
        entry_(asdu_.firstEntry()),
        answer_(port_.toHost, port_.commid, port_.m_iVeloxCommid, asdu_.address(),
                device_.readFixStep ? PROTECT_ONE_SETTING : PROTECT_SETTINGS) {
    constexpr std::size_t kLongestSetting = 3 * (2 + 127);
    answer_.head.cCPUNo = static_cast<BYTE>(board + 1);
    answer_.full = sizeof PROTECTMSG::MsgData - kLongestSetting;
  }

  void process();

 private:
  bool read();
  void readSet(const DataSet& set);
  bool confirm();
  void endPass();
  void askNextPass(BYTE entry);
  void addReserved();
  void add(const Value& value);

  const Reply& reply_;
  NET103PORTPARAM& port_;
  DEVICEDEF& device_;
  const Asdu& asdu_;
  const int board_;
  const bool last_;
  int setting_;       // the next one, from 1
  int elements_ = 0;  // that it has had
  BYTE entry_;        // of the last set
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
  if (pass == nullptr || (set.entry == 0 && (!port_.si || set.kod == iec103::kActualValue))) return;
  for (const Value& value : reply_.values(set)) {
    add(value);
    if (value.iDataType == Value::kText) lastText_ = value.szValue;
    if ((set.entry != 0 || pass->elements > 1) && ++elements_ >= pass->elements) {
      elements_ = 0;
      ++setting_;
    }
    if (!port_.si) continue;
    if (set.kod == iec103::kActualValue)
      Sinet103_WriteFixDataToCsvFile(reply_, board_, setting_ - 1, value);
    else if (asdu_.firstKod() == iec103::kDimension)
      SetSettingUnit(port_.commid, setting_ - 1, lastText_);
  }
}

// The relay repeats what it is about to write, which may be any of the board's settings.
bool SettingsReply::confirm() {
  SetWalk walk = reply_.walk();
  DataSet set;
  std::vector<DataSet> sets;
  while (walk.next(set))
    if (set.kod == iec103::kActualValue && set.entry != 0) sets.push_back(set);
  if (reply_.cut("保护定值处理", walk, set)) return false;

  if (!sets.empty()) setting_ = sets.front().entry;
  answer_.values(asdu_.firstKod(), setting_);
  for (const DataSet& written : sets) {
    if (written.entry != setting_) {
      if (!port_.si) answer_.send();
      answer_.values(asdu_.firstKod(), setting_ = written.entry);
    }
    for (const Value& value : reply_.values(written)) {
      port_.si ? Sinet103_WriteFixDataToCsvFile(reply_, board_, setting_, value) : add(value);
      ++setting_;
    }
  }
  if (!port_.si) answer_.send();
  finished_ = last_;

  constexpr BYTE kAsksForEcho = 0x81;
  if (port_.headed()) {
    if (last_) FinishWrite(port_, device_, iec103::kWriteExecute);
  } else if (asdu_.rii() == kAsksForEcho) {
    QueueFor(port_, kit::kCommand, device_, iec103::Execution(asdu_, 0));
  }
  return true;
}

void SettingsReply::endPass() {
  NET103PROTECTGROUPDEF& boards = device_.sProtectGroup;
  if (asdu_.continues()) {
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
    // A write that came during this reading is still under way.
    if (asdu_.inf() != iec103::kWritePrepare && device_.write.frames.empty()) EndExchange(port_);
    return;
  }
  QueueNextRead(port_, device_, asdu_.address(), asdu_.firstGroup(),
                device_.readFixStep ? entry : 0, pass->kod);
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

// Of a write that is out, by the entry that the answer begins with. Null: it has been answered.
SETTINGSWRITE::FRAME* FrameOf(SETTINGSWRITE& write, const Asdu& answer) {
  auto& frames = write.frames;
  auto frame = frames.end();
  if (answer.size() > SetWalk::kFirstSet)
    frame = std::ranges::find(frames, answer.firstEntry(), &SETTINGSWRITE::FRAME::first);
  if (frame == frames.end())
    frame = std::ranges::find(frames, false, &SETTINGSWRITE::FRAME::answered);
  return frame == frames.end() || frame->answered ? nullptr : &*frame;
}

// The relay has answered another frame. After the last one it executes all of them, or forgets
// those that it has taken; the host then hears the end of its command without any settings.
void ConcludeWrite(NET103PORTPARAM& port, DEVICEDEF& device) {
  if (std::ranges::count(device.write.frames, false, &SETTINGSWRITE::FRAME::answered) != 0) return;
  const SETTINGSWRITE write = std::exchange(device.write, {.refused = true});
  if (write.refused) {
    FinishWrite(port, device, iec103::kWriteAbort);
    if (write.link != kNoLink) {
      protection::QueuedMessage end(port.toHost, port.commid, write.link, 0, PROTECT_DONE);
      end.head = write.command;
      end.head.uFuncCode = PROTECT_DONE;
      end.send();
    }
  }
  for (const SETTINGSWRITE::FRAME& frame : write.frames) {
    if (write.refused) break;
    Reply reply{port, device, Asdu{frame.confirmation}, {}};
    GetLocalTimeEx(&reply.now);
    const int board = device.sProtectGroup.boardOf(reply.asdu.firstGroup());
    if (board >= 0) SettingsReply(reply, board, &frame == &write.frames.back()).process();
  }
  EndExchange(port);
}

}  // namespace

void RefuseWrite(const Reply& reply) {
  SETTINGSWRITE& write = reply.device.write;
  SETTINGSWRITE::FRAME* frame =
      reply.asdu.inf() == iec103::kWritePrepare ? FrameOf(write, reply.asdu) : nullptr;
  if (frame == nullptr) return;
  frame->answered = write.refused = true;
  ConcludeWrite(reply.port, reply.device);
}

void LoseWrite(NET103PORTPARAM& port, DEVICEDEF& device) {
  SETTINGSWRITE& write = device.write;
  const auto frame = std::ranges::find(write.frames, false, &SETTINGSWRITE::FRAME::answered);
  if (frame == write.frames.end()) return;
  frame->answered = write.refused = true;
  ConcludeWrite(port, device);
}

void ForgetWrites(NET103PORTPARAM& port) {
  for (DEVICEDEF& device : port.sDeviceCfg) device.write = {};
  EndExchange(port);
}

void GiveUpCommand(NET103PORTPARAM& port, DEVICEDEF& device, int link) {
  if (port.heldFor != link) return;
  if (port.m_iVeloxCommid == link) port.m_iVeloxCommid = kNoLink;
  const bool inReply = device.sProtectGroup.iCurFixPntNo > 1;  // the rest is nobody's answer
  if (device.write.frames.empty() && !inReply) return EndExchange(port);
  device.write.refused = true;
  device.write.link = kNoLink;
  HoldProtectPort(port.commid, link);  // until the relay has answered all of it
}

void EndExchange(NET103PORTPARAM& port) {
  if (port.heldFor != kNoLink) ReleaseProtectPort(port.commid, port.heldFor);
  port.heldFor = kNoLink;
}

void BeginFixRead(NET103PORTPARAM& port, DEVICEDEF& device, bool single) {
  device.sProtectGroup.iCurFixPntNo = 1;
  device.readFixStep = single;
  port.dFixStepTime = TimeEx2();
}

void Net103FixDataProcess(const Reply& reply) {
  const int board = reply.device.sProtectGroup.boardOf(reply.asdu.firstGroup());
  if (board < 0) return;
  SETTINGSWRITE& write = reply.device.write;
  if (reply.asdu.inf() != iec103::kWritePrepare || (write.frames.empty() && !write.refused))
    return SettingsReply(reply, board).process();
  SETTINGSWRITE::FRAME* frame = FrameOf(write, reply.asdu);
  if (frame == nullptr) return;
  frame->answered = true;
  frame->confirmation.assign(reply.asdu.bytes().begin(), reply.asdu.bytes().end());
  ConcludeWrite(reply.port, reply.device);
}

}  // namespace net103
