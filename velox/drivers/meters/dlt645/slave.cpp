// The gateway as a set of meters. Each has 8 counters and 82 analogs of the forwarding port, in the
// order of the old edition's identifiers, and answers with the raw values of their sources. What
// it can't answer, it passes over in silence.
#include <algorithm>

#include "base/log.h"
#include "driverkit/points/source.h"
#include "drivers/meters/dlt645/port.h"

namespace dlt645 {
namespace {

constexpr int kCountersEach = 8;
constexpr int kAnalogsEach = 82;
constexpr BYTE kAnswer = 0x81;
constexpr BYTE kAnswer2007 = 0x91;

// Read, read on, read again.
bool IsRead(BYTE control, bool is2007) {
  const int function = control & (is2007 ? 0x0F : 0x1F);
  return function >= 1 && function <= 3;
}

// The four totals of the new edition have their twins in the old one.
WORD OldIdentifier(DWORD identifier) {
  for (int row = 0; row < 4; ++row)
    if (identifier == DLT645Cmd_tab_2007[row]) return static_cast<WORD>(DLT645Cmd_tab[row]);
  return static_cast<WORD>(identifier);
}

int AnalogBytes(WORD identifier) {
  static constexpr struct {
    WORD first, last;
    int bytes;
  } kWidths[] = {{0xA000, 0xAFFF, 3},
                 {0xB310, 0xB313, 2},
                 {0xB611, 0xB613, 2},
                 {0xB630, 0xB633, 2},
                 {0xB000, 0xBFFF, 4}};
  for (const auto& width : kWidths)
    if (identifier >= width.first && identifier <= width.last) return width.bytes;
  return 2;
}

void Answer(int commid, const DLT645DEVDEF& meter, BYTE control, DWORD identifier,
            const kit::Source& source, int valueBytes) {
  if (!source.valid) return;
  BYTE room[8];
  ByteWriter data(room);
  data.number(identifier, control == kAnswer2007 ? 4 : 2, false);
  kit::PutBcd(data, source.raw, valueBytes, false);
  QueueFrame(commid, meter.ProvAckOrNot ? kit::kPoll : kit::kAtOnce, 0, meter.bcd_addr, control,
             {room, data.size()});
}

// Its digits have no sign: a negative value can't be told.
void AnswerAnalog(int commid, const DLT645DEVDEF& meter, WORD identifier,
                  const kit::Source& source) {
  if (static_cast<std::int32_t>(source.raw) < 0) return;
  Answer(commid, meter, kAnswer, identifier, source, AnalogBytes(identifier));
}

}  // namespace

void ProvDLT645DataProcess(int commid, const DLT645PORTDEF& port, const Frame& request) {
  const int m = port.find(request.address);
  if (m < 0) return;
  const DLT645DEVDEF& meter = port.psDevices[m];
  ByteReader data(request.data());
  const auto asked = static_cast<DWORD>(data.number(meter.identifierBytes(), false));
  if (!data.ok() || !IsRead(request.control, meter.is2007())) return;

  const WORD identifier = OldIdentifier(asked);
  const DWORD* found = std::ranges::find(DLT645Cmd_tab, identifier);
  const int row = static_cast<int>(found - DLT645Cmd_tab);
  const int kind = identifier >> 12;
  if (kind == 9 && found == std::end(DLT645Cmd_tab))
    ConsolePrint("%s__电度命令(特征码=%4x)未配置!\n", port.variant->mixedName, identifier);
  else if (kind == 9 && row < kCountersEach)
    Answer(commid, meter, meter.is2007() ? kAnswer2007 : kAnswer, asked,
           kit::SourceOf(commid, PNT_PI, kCountersEach * m + row), 4);
  else if (kind >= 0xA && kind <= 0xE && row < kAnalogsEach)
    AnswerAnalog(commid, meter, identifier, kit::SourceOf(commid, PNT_AI, kAnalogsEach * m + row));
}

}  // namespace dlt645
