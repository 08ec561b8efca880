// The boards are asked in turn, as fast as they answer. A port with a QM7150 module puts the
// header of Modbus TCP before every frame; all but the DI/DO module keep a CRC behind it even so.
#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "driverkit/line/checksum.h"
#include "driverkit/line/modbusline.h"
#include "drivers/site/varnel/port.h"
#include "drivers/site/varnel/varnel.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

namespace varnel {
namespace {

// Five zeros and a length byte. The length counts from the address on and leaves out the CRC.
constexpr int kHeader = 6;
constexpr kit::SenderRules kRules{.tag = 2, .shortest = 6};

// A request for a kind and a type. Where no row matches, MakeVarnelPollCommand queues nothing, so
// a new kind needs at least its kPoll row.
struct Read {
  Kind kind;
  RequestType type;
  Tag tag;
  BYTE function;
  WORD address, count;
};

constexpr Read kReads[] = {
    {kAi, kPoll, kRead, 3, 0x0020, 8},
    {kDi, kPoll, kRead, 3, 0x0010, 1},
    {kRelay, kPoll, kRead, 3, 0x0009, 2},
    {kAiAo, kPoll, kRead, 3, 0x0054, 4},
    {kAiAo, kReadOutputs, kOutputs, 3, 0x007D, 4},
    {kAo, kPoll, kRead, 3, 0x007D, 8},
    {kModuleDiDo, kPoll, kModuleInputs, 2, 0x0800, 1},
    {kModuleDiDo, kReadEvent, kEvent, 3, 0x0B00, 4},
    {kModuleAi, kPoll, kRead, 3, 0x0E11, 12},
    {kMixed, kPoll, kMixedInputs, 3, 0x0010, 1},
    {kMixed, kReadCoils, kMixedCoils, 1, 0, 0},  // its points say which
};

// Writes the modes with function 0x10. Each case puts down the register, the counts and the bytes
// before the mask, which closes the frame for all of them.
void Initialise(int commid, const Board& board) {
  constexpr WORD kDebounce = 20;
  BYTE mask = 0;
  // Channel 1 is bit 0: modes 1, 0, 1 and zeros behind give 0x05.
  for (int j = 0; j < 8; ++j) mask |= (board.mode[j] != 0) << j;
  kit::Frame frame;
  frame.u8(board.m_u8DevAddr).u8(0x10);
  switch (board.m_iVersion) {
    case kAi:
      frame.u16be(0x28).u16be(1).u8(2).u8(0);
      ConsolePrint("初始化遥测板遥测输入模式 寄存器0x28(%d)\n", 0x28);
      break;
    case kDi:
      // Two registers in one write: the delay goes to 0x11, and 0xFF with the mask to 0x12.
      frame.u16be(0x11).u16be(2).u8(4).u16be(kDebounce).u8(0xFF);
      DebugPrint("初始化遥信延时0x11 遥信极性 0x12");
      break;
    case kAiAo:
      frame.u16be(0x58).u16be(1).u8(2).u8(0);
      DebugPrint("初始化AIAO遥测输入模式 0x58 ");
      break;
    // Relay boards end here, the one kind left in kMaps that needs initialising.
    default:
      frame.u16be(0x0A).u16be(1).u8(2).u8(0);
      ConsolePrint("初始化遥控板继电器模式(%02x)\n", mask);
  }
  frame.u8(mask);
  // The mark kModes tells the reply apart from that of a set point. Without it the board would
  // never count as initialised and would never be read.
  QueueRequest(commid, kit::kPoll, kRegisterWrite, frame, kModes);
  PrintEntry(kRegisterWrite, frame.all());
}

// The boards as the roll call wants them.
struct Boards {
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) { return port.boards[i].watch; }
};

// False when the boards aren't asked over this line now.
bool CallTheRoll(int commid, Port& port, double now) {
  const bool asks = port.roll.call(commid, now, Boards{port});
  // A line that stands by, or whose port isn't the current one, must not report a board as failed:
  // it may be answering elsewhere.
  const bool judges = !port.roll.standsBy() && SioParam[commid].CurrentPort == commid;
  for (int i = 0; i < port.count(); ++i) {
    // This loop only reports failures; a board is shown as present elsewhere.
    if (judges && !port.boards[i].watch.believed) port.roll.status.show(i, false);
    // What an input does meanwhile, the twin passes on to its relay.
    if (port.roll.standsBy()) KnownOf(commid, i).inputs.fill(-1);
  }
  return asks && IsSendDatatoPort(commid);
}

// Gives one board its turn, and only when no command goes first. The lambda returns false to pass
// the turn on and true once a board has been served.
void FindNextVarnelCommand(int commid, Port& port, double now) {
  if (!port.commands.letRequestIn(commid, now)) return;
  port.turns.turn(port.count(), [&](int i) {
    Board& board = port.boards[i];
    if (!board.laidOut || !port.roll.mayAsk(now, i, board.watch)) return false;
    // What is known of a board is shared by both lines of a pair, so after a change of lines it
    // needn't be initialised again.
    if (!board.needsInitialising || KnownOf(commid, i).initialised) {
      // Types without a row for the kind add nothing: an AI-AO board gets two requests here, a DI
      // board one.
      for (const RequestType type : {kPoll, kReadOutputs, kReadCoils})
        MakeVarnelPollCommand(commid, port, i, type);
    } else {
      MakeVarnelPollCommand(commid, port, i, kInitialise);
      // Until it agrees it isn't read.
      for (const Tag reading : {kRead, kOutputs})
        kit::BroughtBy(commid, i).asked(commid, reading, now, port.roll.offline);
      constexpr const char* kNames[] = {"", "遥测板", "遥信板", "遥控板", "AI-AO板"};
      ConsolePrint("Make device %d (%s) pollcommand init\n", i + 1, kNames[board.m_iVersion]);
    }
    port.roll.asked(now, i, board.watch);
    return true;
  });
}

// The frame carries just the address, so this finds the way back to the board. Boards that were
// left out don't match, and if two share an address the first one gets it.
int FindVarnelDevIdx(const Port& port, BYTE address) {
  for (int i = 0; i < port.count(); ++i)
    if (port.boards[i].laidOut && port.boards[i].m_u8DevAddr == address) return i;
  return -1;
}

bool HasCrc(const Port& port) {
  // While no request is out a CRC is assumed. The answer depends on the board being asked, so it
  // can change from one exchange to the next.
  return port.m_iSendingDevIdx < 0 || port.boards[port.m_iSendingDevIdx].m_iVersion != kModuleDiDo;
}

void PutOnLine(const Port& port, kit::Bytes request, ByteWriter& line) {
  if (!port.bTcpHead) {
    line.bytes(request);
    return;
  }
  // The request was sealed for the plain line. Its CRC is taken off, the header set in front, and
  // the new CRC covers both. A read of 8 bytes becomes 6 + 6 + 2 = 14, or 12 for the DI/DO module.
  const kit::Bytes body = request.first(request.size() - 2);
  kit::Frame frame;
  frame.fill(0, kHeader - 1).u8(static_cast<BYTE>(body.size())).bytes(body);
  if (HasCrc(port)) frame.seal();
  line.bytes(frame.all());
}

// Called as the command goes out. It notes what the reply will be measured against and writes the
// bytes; leaving the line empty drops the command.
void Wrap(int commid, Port& port, kit::Command& command, ByteWriter& line, double now) {
  const auto tag = static_cast<Tag>(command.tag[0]);
  // A control may have waited in the queue, so the charge and its time are tested once more.
  // Otherwise a relay could switch after the other line has taken over.
  if (command.buffer == kit::kCommand && tag == kCoilWrite &&
      !(kit::IsInCharge(commid) && port.underWay.leaves(command, command.tag[1], now))) {
    port.underWay.end(command.tag[1]);
    return;
  }
  // A contact that chatters has always another event, as a PLC has another value.
  if (tag == kRegisterWrite || tag == kEvent) command.yieldsAfter = kit::kSetPointsYield;
  const kit::Bytes request = command.frame.first(command.frame.size() - 2);
  const int index = FindVarnelDevIdx(port, request[0]);
  const kit::Shown shows = kit::ModbusShownTo(command.frame);
  // Bytes left from the exchange before must not become the start of this reply.
  port.finder.reset();
  // Must be set before PutOnLine, which asks HasCrc about this very board.
  port.m_iSendingDevIdx = index;
  port.m_iSendCmdIdx = tag;
  port.mark = command.tag[1];
  port.function = request[1];
  // The last byte before the CRC. The reply to a register write doesn't repeat the value, so it is
  // kept for the message.
  port.written = request.back();
  // A repeat keeps the ordinary wait.
  if (tag == kCoilWrite && !command.repeat) command.waits = kit::kControlWaits;
  port.exchange.leaves(commid, command,
                       {.device = index,
                        .request = tag,
                        .reads = command.buffer == kit::kPoll && tag != kRegisterWrite,
                        .control = tag == kCoilWrite,
                        .shows = shows,
                        .probe = kit::ModbusProbe},
                       now, port.roll.offline);
  PutOnLine(port, command.frame, line);
  // No board repeats the values that are written to its registers.
  if (command.quiet == 0)
    port.lineEcho.left({line.data(), line.size()},
                       tag == kRegisterWrite || kit::IsNoAnswer(command.frame));
}

int ReplyLength(const Port& port, kit::Bytes held) {
  // With no request out nothing can be a reply, and the finder passes over the bytes.
  if (port.m_iSendingDevIdx < 0) return kit::kNoStart;
  const BYTE address = port.boards[port.m_iSendingDevIdx].m_u8DevAddr;
  if (port.bTcpHead) {
    if (held.size() <= kHeader) return kit::kMore;
    // The first two bytes aren't compared. A length below 3 can't hold address, function and one
    // more byte.
    if ((held[2] | held[3] | held[4]) != 0 || held[5] < 3 || held[6] != address)
      return kit::kNoStart;
    // Eight registers give 3 + 16 = 19 in the length byte, so the frame has 6 + 19 + 2 = 27 bytes.
    return kHeader + held[5] + (HasCrc(port) ? 2 : 0);
  }
  if (held[0] != address) return kit::kNoStart;
  if (held.size() < 3) return kit::kMore;
  // A refusal is address, function with the top bit, a code and the CRC.
  if ((held[1] & 0x80) != 0) return 5;
  // Replies to writes have a fixed length of 8. A reading states its bytes: 16 of them make 21
  // with address, function, count and CRC.
  return held[1] == 0x05 || held[1] == 0x10 ? 8 : held[2] + 5;
}

// The board has left an exchange without an answer. When it comes back, it may have lost its modes,
// or be another one.
void Missed(int commid, Port& port, double now) {
  const int index = port.m_iSendingDevIdx;
  if (index < 0) return;
  port.roll.missed(index);
  Known& known = KnownOf(commid, index);
  // A single miss changes nothing. From the second in a row on the modes count as lost, and
  // FindNextVarnelCommand sends them again before it reads. HearReply sets the count back.
  if (++known.missed < Known::kAway) return;
  known.initialised = false;
  port.boards[index].watch.tried(now);
}

void UseReply(int commid, Port& port, kit::Bytes reply) {
  const bool byBoard = !kit::IsFromGateway(reply);
  // Must come before the index is cleared below, since Missed takes the board from it.
  if (!byBoard) Missed(commid, port, TimeEx2());
  kit::Answered(commid, byBoard);
  // The index is cleared as it is handed over, so whatever still arrives finds no request to
  // belong to.
  VarnelPortDataProcess(commid, port, std::exchange(port.m_iSendingDevIdx, -1), reply);
}

void HearReply(int commid, Port& port, kit::Bytes reply) {
  const int index = port.m_iSendingDevIdx;
  const double now = TimeEx2();
  // An answer that the gateway gives for a silent board is no sign of life from the board. It goes
  // to the exchange all the same.
  if (!kit::IsFromGateway(reply)) {
    port.roll.answered(now, index, port.boards[index].watch);
    KnownOf(commid, index).missed = 0;
  }
  // The exchange holds the reply against what was sent, and the reply is used through the
  // callback.
  port.exchange.hears(commid, kit::ModbusShownBy(reply), now,
                      [&] { UseReply(commid, port, reply); });
}

void CountBadCheck(int commid, const Port& port, kit::Bytes frame) {
  kit::CountBadFrame(commid, static_cast<int>(frame.size()));
  kit::CountGoodFrame(commid);  // the line lives
  ConsolePrint("commid=%d iDevNo=%d fun=%d Modbus %04X Check %04X Error.line %d\n", commid + 1,
               port.m_iSendingDevIdx + 1, frame[port.bTcpHead ? kHeader + 1 : 1],
               kit::ModbusCRC(frame.first(frame.size() - 2)), ByteReader(frame.last(2)).u16le(),
               __LINE__);
  ConsolePrint("check error frame\n---------------%s\n----------------\n",
               site::Hex(frame).c_str());
}

}  // namespace

bool QueueRequest(int commid, kit::Buffer buffer, Tag tag, kit::Frame& frame, BYTE mark) {
  // Sealing appends the CRC to the caller's frame, so it must come in without one. Callers that
  // print it afterwards show the sealed bytes.
  return kit::Queue(commid, buffer, {tag, mark}, frame.seal().all());
}

void PrintEntry(Tag tag, kit::Bytes frame) {
  ConsolePrint("%02X 00 %s\n", tag, site::Hex(frame).c_str());
}

void MakeVarnelPollCommand(int commid, const Port& port, int index, RequestType type) {
  const Board& board = port.boards[index];
  if (type == kInitialise) return Initialise(commid, board);
  // Each row is copied, because a mixed board's address and count are filled in below.
  for (Read read : kReads) {
    if (read.kind != board.m_iVersion || read.type != type) continue;
    if (read.tag == kMixedInputs && board.iDevMixedDiNum == 0) return;
    if (read.tag == kMixedCoils) {
      // With 3 inputs it asks for 5 coils from 4 on, the same run that LayOutMixed made into
      // controls. With 8 inputs there is nothing to ask.
      read.address = static_cast<WORD>(board.iDevMixedDiNum + 1);
      read.count = static_cast<WORD>(8 - board.iDevMixedDiNum);
      if (read.count == 0) return;
    }
    kit::ModbusEntry entry(read.tag, kNoMark, board.m_u8DevAddr);
    entry.u8(read.function).u16be(read.address).u16be(read.count);
    // Both the last event and the inputs say that there is another one.
    type == kReadEvent ? entry.queueNewest(commid, kit::kCommand) : entry.queue(commid, kit::kPoll);
  }
}

}  // namespace varnel

using namespace varnel;

void VarnelTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr || kit::Forwards(commid)) return;
  const double now = TimeEx2();
  port->finder.forgetEnded(commid);
  if (!CallTheRoll(commid, *port, now)) {
    // Whatever was under way is given up together: the awaited reply, the controls and the queue.
    // A reply that comes later is then not taken for a board's, and no old request goes out when
    // the line is used again.
    port->m_iSendingDevIdx = -1;
    port->exchange.drop();
    port->underWay.endAll();
    return ClearAllCmdFromPollCmdBuf(commid);
  }
  FindNextVarnelCommand(commid, *port, now);
  kit::SendNext(
      commid, now, kRules,
      [&](kit::Command& command, ByteWriter& line) { Wrap(commid, *port, command, line, now); },
      {.lost = [&](const kit::Command& command) {
        // The index still names the board that kept silent, as no reply has cleared it.
        Missed(commid, *port, now);
        // Without this a control that got no reply would stay under way.
        if (command.tag[0] == kCoilWrite) port->underWay.end(command.tag[1]);
      }});
}

// The finder cuts the stream into frames: the first function gives the length, the second judges
// the CRC, the third takes the good ones and the last the bad ones.
void VarnelRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  WatchDataPutDispBuf(commid, kWatchReceived, buf, len);
  port->finder.feed(
      buf, len,
      [&](kit::Bytes held) { return port->lineEcho.length(held, ReplyLength(*port, held)); },
      [&](kit::Bytes frame) {
        // The DI/DO module sends no CRC, so its frames have nothing to be judged by.
        return HasCrc(*port) ? kit::Judged(kit::IsSealed(frame)) : kit::Check::kUnchecked;
      },
      [&](kit::Bytes frame) {
        // On a line that echoes, the own request comes back first and must not be read as an
        // answer.
        if (port->lineEcho.isOwn(frame)) return;
        // Both ends come off before HearReply, which may clear the index that HasCrc looks at.
        // From here on byte 0 is the address on either kind of line.
        if (HasCrc(*port)) frame = frame.first(frame.size() - 2);
        if (port->bTcpHead) frame = frame.subspan(kHeader);
        kit::CountGoodFrame(commid);
        HearReply(commid, *port, frame);
      },
      [&](kit::Bytes frame) { CountBadCheck(commid, *port, frame); });
}

extern constinit const FUNCTION_CALL VarnelDriver = {
    .Account = "VARNEL Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrVarnelConfigInfo,
    .ReadProtocolConfig = VarnelReadProtocolConfig,
    .ReadConfig = VarnelReadConfig,
    .RecvData = VarnelRecvData,
    .Timer = VarnelTimer,
    .YkYtProcess = VarnelYkYtProcess,
    .ProtocolExit = VarnelExit,
    .AoCtrlProcess = VarnelAoCtrlProcess,
    .UnsignedRaw = true,
    .DatedEvents = true,
    .OnBoardBus = true,
};
