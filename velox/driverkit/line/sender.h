// Takes commands out of a port's poll buffers and puts them on the line, one at a time: waits
// for the answer, repeats, gives up, keeps the gap between frames and the pause that a command
// asks for. A driver calls it on every tick and says only how a command becomes a frame:
//
//     const kit::SenderRules kRules{.tag = 2, .shortest = 4};
//
//     kit::SendNext(commid, now, kRules, [&](kit::Command& command, ByteWriter& line) {
//       port.pendingGroup = command.tag[0];                // what the answer will answer
//       port.pendingRequest = command.tag[1];
//       port.collector.reset();
//       line.bytes(command.frame);
//     });
//
// and, when a good reply came, kit::Answered(commid). What waits may outlive its connection: the
// driver drops it when the port isn't in charge any more.
#pragma once

#include "base/bytes.h"
#include "base/functionref.h"
#include "base/types.h"
#include "driverkit/line/values.h"

namespace kit {

// The port's poll buffers, by what waits in them; the higher is emptied first.
enum Buffer {
  kPoll = 0,
  kCommand = 1,  // and requests that can't wait for their device's turn
  kAtOnce = 2,   // frames that nobody answers: broadcasts, confirmations, answers
};

struct SenderRules {
  int tag = 0;       // bytes in front of a queued frame that never leave
  int shortest = 1;  // with the tag; anything shorter can't be a frame and is dropped
  // What waits in kAtOnce is sent once and forgotten. A protocol whose devices answer it sets this.
  bool urgentAwaitsAnswer = false;
  bool countTimeouts = false;  // in the port's LostSyncCnt
  // Urgent frames that nobody answers leave all at once, as one, on connections that carry a
  // stream: the pieces of a long answer. On a serial line the gap is needed.
  bool urgentTogether = false;
};

struct Command {
  Bytes tag;
  Bytes frame;  // without the tag
  int buffer = kPoll;
  int peer = 0;         // the port that asked for it
  WORD pause = 0;       // ms that the line rests after it
  bool repeat = false;  // nobody answered the last time

  // Set while it is wrapped.
  bool awaitsAnswer = true;  // false for a frame that nobody answers
  bool once = false;         // it isn't repeated: each copy would operate the device again
  unsigned repeats = 0;      // or so often at least, also on a port with fewer
  bool reads = false;        // it operates nothing, so it may arrive however late
  // How many of the port's answer times pass at least before it counts as unanswered. Of a frame
  // that leaves once it is as many as its repeats would take.
  int waits = 0;
  bool brief = false;  // no more than these, though it leaves once
  // No step of a control follows this command. So when commands have kept the requests waiting for
  // as many seconds, one leaves behind it. 0: none does.
  double yieldsAfter = 0;
  // It leaves only when nothing has come for so many seconds.
  double quiet = 0;
  bool dropped = false;  // it doesn't leave, whatever was written
  // It may stay unanswered: something else in its place, or an order whose device is dead or never
  // answers one.
  bool probes = false;
};

bool CarriesStream(int commid);  // TCP, and no datagrams or serial line

// The port's devices are commanded over this line, by this front end. What waits on any other
// line must be dropped: when it leaves at last, the devices may have got the opposite command.
bool IsInCharge(int commid);
// Seconds after which nobody expects a command any more that has waited behind those for devices
// that are gone.
inline constexpr double kLongestWait = 30;

// The exchange on the line was answered: the next tick takes the next command. Not `byDevice`: a
// gateway says that it is silent.
void Answered(int commid, bool byDevice = true);

// The request on the line leaves again when nothing has come for so many seconds, and behind the
// commands that wait.
void AskAgain(int commid, double now, double quiet);

// Its answer is still to come: the wait for it begins anew, with so many answer times at least.
void WaitAnew(int commid, double now, int times);

// Requests have waited for commands since then. When it is their turn, the next one leaves behind
// the command on the line, before the others that wait. True once for each command.
bool LetsRequestIn(int commid, double now, double since);
inline constexpr double kSetPointsYield = 1, kOrdersYield = 10;  // seconds
// Many breakers that are opened at once, to shed load, may take longer than that. So it counts only
// until the last order was given.
inline double OrdersYield(double now, double lastGiven) { return kOrdersYield + now - lastGiven; }

// Removes an answered command before the sender's own turn, so that the next one can be chosen
// and sent in the same tick. Does nothing while the line rests.
void Settle(int commid, double now);

// What else a driver may want to hear of.
struct SendHooks {
  // Commands that stayed without an answer after the last repeat.
  FunctionRef<void(const Command&)> lost;
  // Every wait for an answer that ran out, before the repeat is wrapped or `lost` is told; it is
  // about the command that was wrapped last.
  FunctionRef<void(bool last)> timedOut;
};

// `wrap` writes the frame as it leaves (check sum, transport header, frame-count bit); writing
// nothing drops the command.
void SendNext(int commid, double now, const SenderRules& rules,
              FunctionRef<void(Command&, ByteWriter&)> wrap, const SendHooks& hooks = {});

}  // namespace kit
