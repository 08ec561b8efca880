// What the boards' replies say. Byte 0 of a reply is its address, 1 its function, 2 its count.
#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/site/varnel/port.h"
#include "route/commands.h"

namespace varnel {
namespace {

constexpr BYTE kEventsWait = 0x80;  // stands in place of the count of a QM7150 DI/DO module

WORD Register(kit::Bytes reply, int index) {
  // The values start at byte 3: register 0 is bytes 3 and 4, register 2 is bytes 7 and 8, high
  // byte first.
  return ByteReader(reply.subspan(3 + 2 * index)).u16be();
}

// The count must match exactly and the bytes must really be there, so Register can't read past the
// end of a short reply.
bool Brings(kit::Bytes reply, std::size_t bytes) {
  return reply[2] == bytes && reply.size() >= 3 + bytes;
}

void StoreBits(int commid, int first, int count, unsigned bits) {
  // Bit 0 belongs to the first point: 0x05 with a count of 3 stores 1, 0, 1.
  for (int b = 0; b < count; ++b) kit::WriteState(commid, first + b, bits >> b & 1);
}

// 4096 counts are 20 mA or 5 V.
void StoreInputs(int commid, const Board& board, int first, int count, kit::Bytes reply) {
  for (int c = 0; c < count; ++c) {
    // 2048 counts are 10 mA in a channel with mode 1, and 2.5 V otherwise.
    const float factor = (board.mode[c] == 1 ? 20.0f : 5.0f) / 4096;
    kit::WriteValue(commid, PNT_AI, first + c, static_cast<float>(Register(reply, c)) * factor);
  }
}

void VarnelAiAo_AiDataProcess(int commid, const Board& board, Tag tag, kit::Bytes reply) {
  // The board's first four points hold its outputs as read back, unscaled, and the last four the
  // measured inputs.
  if (tag != kOutputs) return StoreInputs(commid, board, board.aiStart + 4, 4, reply);
  for (int c = 0; c < 4; ++c)
    kit::WriteValue(commid, PNT_AI, board.aiStart + c, Register(reply, c));
}

// An input that is configured as a control executes the control of its channel's number.
void Drive(int commid, const Board& board, int& last, int channel, int state) {
  // The new state is kept before anything is decided. A change seen while this line isn't in
  // charge is therefore used up and not carried out later.
  const int before = std::exchange(last, state);
  if (before == state) return;
  ConsolePrint("遥信板point %d [%dd%d] %s\n", channel, commid + 1, board.diStart + channel + 1,
               before < 0 ? "初始化" : "trigger DO ");
  // -1 marks the first reading, which only gives a starting point. A restart or a change of lines
  // thus switches no relay.
  if (before < 0 || !kit::IsInCharge(commid)) return;
  SioParam[commid].m_psVelox->ProvYkYtMsg.m_iProvPntIdx = -1;  // nobody waits for an answer
  // The control starts with the execute, without a select, and the input's state is the position
  // it asks for.
  YKYT_PARAM control{kit::Control::kExecute, DriverControlNo(commid, channel), state,
                     kTowardsDevice};
  SendYkYtCommand2(commid, &control);
}

// The board has inverted what the image inverts once more.
void VarnelDiDataProcess(int commid, const Board& board, Known& known, WORD bits) {
  for (int b = 0; b < 8; ++b) {
    const int state = bits >> b & 1;
    // Mode 0 had the board invert the bit. It is turned back here, since the image applies its own
    // inversion.
    kit::WriteState(commid, board.diStart + b, board.mode[b] != 0 ? state : state ^ 1);
    // The relay follows the bit as the board sends it, with the polarity applied, and not the one
    // just written.
    if (board.drives[b]) Drive(commid, board, known.inputs[b], b, state);
  }
}

void VarnelDido_qm7150SoeDataProcess(int commid, const Board& board, kit::Bytes reply) {
  ByteReader in(reply.subspan(3));
  DAY_TIME time{};
  const WORD milliseconds = in.u16be();
  // The seconds are inside the milliseconds: 12345 becomes 12 s and 345 ms.
  time.Sec = static_cast<BYTE>(milliseconds / 1000);
  time.mSec = milliseconds % 1000;
  time.Min = in.u8();
  time.Hour = in.u8();
  time.Day = time.MonthDay = in.u8();
  time.Month = in.u8();
  time.Year = static_cast<WORD>(2000 + in.u16be());
  const BYTE status = in.u8() != 0;
  const BYTE number = in.u8();
  // 0x03 is channel 3, and 0x83 is channel 2. 0x80 would give -1 and is refused below.
  const int channel = (number & 127) - (number >> 7);  // with bit 7 it counts from 1
  // One test behind all the reads is enough: a reply that was too short shows here, and nothing
  // has been written yet.
  if (!in.ok() || channel < 0 || channel >= board.iDevDiNum) return;
  kit::WriteEvent(commid, board.diStart + channel, status, time, kit::kWhenAsked, {.ring = true});
}

void ModuleProcess(int commid, const Port& port, int index, kit::Bytes reply) {
  const Board& board = port.boards[index];
  const Tag tag = port.m_iSendCmdIdx;
  if (tag != kModuleInputs && tag != kEvent)
    return ConsolePrint("no according process...pPortParam->m_iSendCmdIdx=%d\n", tag);
  // Looked at for either request, so each event that announces another one fetches it, until the
  // mark stays away. The data still starts at byte 3.
  if (reply[2] == kEventsWait) MakeVarnelPollCommand(commid, port, index, kReadEvent);
  if (tag == kEvent) return VarnelDido_qm7150SoeDataProcess(commid, board, reply);
  if (reply.size() > 3) StoreBits(commid, board.diStart, board.iDevDiNum, reply[3]);
}

void Scada_dido_mixedDataProcess(int commid, const Board& board, Tag tag, kit::Bytes reply) {
  const int inputs = board.iDevMixedDiNum;
  // Coils come as one byte whose bit 0 is the first output. With 3 inputs its 5 bits go to the
  // points from diStart + 3 on.
  if (tag == kMixedCoils && reply.size() > 3)
    StoreBits(commid, board.diStart + inputs, 8 - inputs, reply[3]);
  // The inputs come as a whole register, so two bytes are needed here.
  if (tag == kMixedInputs && reply.size() > 4)
    StoreBits(commid, board.diStart, inputs, Register(reply, 0));
}

// Writes messages and changes nothing. The address is the low byte of the first register written,
// which tells modes from calibration.
void VarnelInitBackDataProcess(const Board& board, BYTE address, BYTE channel) {
  if (board.m_iVersion == kAi) {
    if (address == 0x28) ConsolePrint("Set (%s) data initfalg successed!\n", "遥测板");
    if (address == 0x4B) ConsolePrint("校准第 %d 路低端 加1V或者4MA\n", channel);
    if (address == 0x4C) ConsolePrint("校准第 %d 路高端 加5V或者20MA\n", channel);
  }
  if (board.m_iVersion == kDi && address == 0x11) DebugPrint("遥信板设置遥信参数返回");
  if (board.m_iVersion != kAiAo) return;
  if (address == 0x58) return ConsolePrint("Set (%s) data initfalg successed!\n", "AI-AO板");
  if (address == 0x7B) return ConsolePrint("校准第 %02x 低端 加1V或者4MA\n", address);
  if (address == 0x7C) return ConsolePrint("校准 %02x 高端 加5V或者20MA\n", address);
  DebugPrint("AI-AO板输出启动值应答");
}

void StoreReading(int commid, const Port& port, int index, kit::Bytes reply) {
  const Board& board = port.boards[index];
  // For boards whose states fit in one register. A shorter reply leaves the points as they were.
  const bool hasRegister = reply[2] >= 2 && reply.size() >= 5;
  switch (board.m_iVersion) {
    case kAi:
      // Eight registers of two bytes. A reply of another size is dropped whole, so no channel gets
      // a part of it.
      if (Brings(reply, 16)) StoreInputs(commid, board, board.aiStart, 8, reply);
      return;
    case kAo:
      for (int c = 0; c < 8 && Brings(reply, 16); ++c)
        kit::WriteRaw(commid, PNT_AI, board.aiStart + c, Register(reply, c));
      return;
    case kAiAo:
      if (Brings(reply, 8)) VarnelAiAo_AiDataProcess(commid, board, port.m_iSendCmdIdx, reply);
      return;
    case kModuleAi:
      // Six floats of four bytes behind the three leading ones make 27. The size is tested in
      // place of the count.
      for (int k = 0; k < 6 && reply.size() == 27; ++k)
        kit::WriteValue(commid, PNT_AI, board.aiStart + k,
                        ByteReader(reply.subspan(3 + 4 * k)).f32be());
      return;
    case kDi:
      if (hasRegister)
        VarnelDiDataProcess(commid, board, KnownOf(commid, index), Register(reply, 0));
      return;
    case kModuleDiDo:
      // The count isn't tested here, because this module may put its mark in that place.
      return ModuleProcess(commid, port, index, reply);
    case kMixed:
      return Scada_dido_mixedDataProcess(commid, board, port.m_iSendCmdIdx, reply);
    default:
      // Relay boards come here. Of the two registers asked for, the first holds the states.
      if (hasRegister) StoreBits(commid, board.diStart, 8, Register(reply, 0));
  }
}

}  // namespace

void VarnelPortDataProcess(int commid, Port& port, int index, kit::Bytes reply) {
  // A board that refuses sets the top bit of the function, so 0x05 comes back as 0x85 and doesn't
  // match.
  const bool done = reply[1] == port.function;
  if (port.m_iSendCmdIdx == kCoilWrite) {
    // A control is ended by a refusal as well, with done saying which it was.
    port.underWay.end(port.mark, done);
    return;
  }
  if (!done) return;
  if (port.m_iSendCmdIdx != kRegisterWrite) return StoreReading(commid, port, index, reply);
  // A set point's answer says nothing of the modes.
  if (port.mark == kModes) KnownOf(commid, index).initialised = true;
  // The reply to a register write repeats the register in bytes 2 and 3. For all the registers
  // used here the low byte is enough to name it.
  if (reply.size() > 3) VarnelInitBackDataProcess(port.boards[index], reply[3], port.written);
}

}  // namespace varnel
