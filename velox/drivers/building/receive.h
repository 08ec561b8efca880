// What the receivers share: when a port listens, what a good reply means for its device, and the
// frames that more than one of them reads.
#pragma once

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/building/port.h"

namespace building {

// False on the standby front end, whose port then shows as silent.
bool HoldsSendRight(int commid, Port& port);
// A line in reserve has asked nothing, and a port without devices has nobody to credit.
bool HasAsked(int commid, const Port& port);

// The port's collector, without what the line gives back of what was sent; `name` is for the text
// about a call that took too long.
template <class Measure, class Accept>
void Collect(int commid, Port& port, Bytes piece, const char* name, Measure&& measure,
             Accept&& accept) {
  const double start = TimeEx2();
  port.collector.feed(
      piece.data(), static_cast<int>(piece.size()),
      [&](Bytes held) { return port.echo.length(held, measure(held)); },
      [&](Bytes frame) { return port.echo.isOwn(frame) ? Collector::kGood : accept(frame); });
  const double took = TimeEx2() - start;
  if (took > 1) ConsolePrint("commid=%d  %s time last %lf\n", commid + 1, name, took);
}
// Of a frame that ends with the first such byte from position `from` on.
int LengthUpTo(Bytes held, BYTE end, std::size_t from);

// The device is online; when it is the one that was asked, the exchange is over.
void Heard(int commid, Port& port, int device);
// A gateway says that the one that was asked doesn't answer.
void Unheard(int commid, Port& port);

// States in the bits of `data`, the lowest first, as far as `points` reaches.
void WriteStates(int commid, Share points, Bytes data);
// The points that a digital request may write: up to the next request's, or the next device's.
Share StatesOf(const Device& device, int index);
// xx BB xx, a count of 1, and the eight inputs of the device that was asked.
void ReadInputFrame(int commid, const Port& port, Bytes frame);

// Receivers. The first only lets the configuration tool watch.
void ShowOnly(int commid, Port& port, Bytes piece);
void DOOYA3RecvData(int commid, Port& port, Bytes piece);
void DOOYA3Reply(int commid, Port& port, Bytes frame);
kit::Shown DOOYA3Shown(BYTE function, WORD address, WORD count);
kit::Shown DOOYA3ShownBy(Bytes frame);

// --- dialects of Modbus -----------------------------------------------------------------

void PutCRC(ByteWriter& frame);  // of all that it holds
bool IsReplyFunction(BYTE function);
enum class Check { kGood, kWrong, kDropped };
// The check sum of a serial reply. Of a meter with "mh600" in its template's name only the low
// byte counts, and its bad frames are dropped without a word.
Check CheckReply(const Device& device, Bytes frame);
void CountBadCheck(int commid, const Port& port, Bytes frame);

}  // namespace building
