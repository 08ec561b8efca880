// The text and the rows of a record's two files.
#include "driverkit/disturbances/comtrade.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/text/format.h"

namespace kit::comtrade {
namespace {

// The line brings its own channelEnd, which may differ from lineEnd, so ConfigLines must not add
// another.
std::string AnalogLine(int number, const AICHANNElDISTURBANCE& channel, const Style& style) {
  const std::string ratio =
      style.realRatio ? Format("%f,%f", double{channel.fPrimary}, double{channel.fsecondary})
                      : Format("%d,%d", channel.Primary, channel.secondary);
  // Ps is a lone char without a terminator, hence the view of length 1; a zero there gives an
  // empty field.
  return Format("%d,%s,%s,%s,%s,%9.6f,%9.6f,%d,%d,%d,%s,%s%s", number,
                Field(channel.ChannelId).c_str(), Field(channel.ChPh).c_str(),
                Field(channel.ccbm).c_str(), Field(channel.unit).c_str(), double{channel.fAFactor},
                double{channel.fBOffset}, channel.iSkew, channel.MinValue, channel.MaxValue,
                ratio.c_str(), Field({&channel.Ps, 1}).c_str(), style.channelEnd);
}

std::string DigitalLine(int number, const DICHANNElDISTURBANCE& channel, const Style& style) {
  return Format("%d,%s,%s,%s,%d%s", number, Field(channel.ChannelId).c_str(),
                Field(channel.ChPh).c_str(), Field(channel.ccbm).c_str(), channel.ChannelState,
                style.channelEnd);
}

std::string TimeLine(const DAY_TIME& time, const Style& style) {
  // Year 2005 becomes "05" or "2005". The clock knows only milliseconds, so six digits are three
  // and "000": 7 ms gives ".007000".
  return Format("%02d/%02d/%0*d%c%02d:%02d:%02d.%03d%s", style.monthFirst ? time.Month : time.Day,
                style.monthFirst ? time.Day : time.Month, style.shortYear ? 2 : 4,
                style.shortYear ? time.Year % 100 : time.Year, style.beforeTime, time.Hour,
                time.Min, time.Sec, time.mSec, style.milliseconds ? "" : "000");
}

// Sample number, time, the analogs, and the states sixteen to a word.
std::string BinaryRow(DWORD number, double time, std::span<const int> analogs,
                      std::span<const int> states) {
  // With 3 analogs and 17 states this is 8 + 2 * (3 + 2) = 18 bytes. The zero fill matters: states
  // are only OR-ed in, and the unused bits of the last word stay 0.
  std::string row(8 + 2 * (analogs.size() + (states.size() + 15) / 16), '\0');
  ByteWriter out(row.data(), row.size());
  out.u32le(number).u32le(SaturatedTo<DWORD>(time));
  // The cast keeps the bits of a negative sample: -1 is written as FF FF.
  for (const int sample : analogs) out.u16le(static_cast<WORD>(sample));
  for (std::size_t k = 0; k < states.size(); ++k) {
    char& eight = row[out.size() + k / 8];
    // States must be 0 or 1, or they would spill into their neighbours' bits. State 9 is bit 1 of
    // the second byte, which matches words with the low byte first.
    eight = static_cast<char>(eight | states[k] << k % 8);
  }
  return row;
}

void Append(std::string& row, const char* format, auto... values) {
  char text[64];
  const int length = std::snprintf(text, sizeof text, format, values...);
  // snprintf returns the length it wanted, or a negative number on failure. The clamp cuts a long
  // text at 63 characters and appends nothing after a failure.
  row.append(text, std::clamp<int>(length, 0, sizeof text - 1));
}

}  // namespace

// Characters are dropped, not replaced: "a,b" becomes "ab". Zeros go too, because callers pass the
// result through %s, which would stop at the first one.
std::string Field(std::string_view text) {
  std::string field{text};
  std::erase_if(field, [](char c) { return c == ',' || c == '\r' || c == '\n' || c == '\0'; });
  return field;
}

std::vector<std::string> ConfigLines(const Record& record, const Style& style) {
  std::vector<std::string> lines;
  const auto add = [&](const std::string& text) { lines.push_back(text + style.lineEnd); };
  const std::size_t analogs = record.analogs.size();
  const std::size_t digitals = record.digitals.size();
  // Without a year the line has two fields and no trailing comma.
  add(Field(record.station) + "," + Field(record.device) +
      (record.year ? Format(",%d", *record.year) : ""));
  // For 4 analogs and 8 digitals: "12,4A,8D".
  add(Format("%zu,%zuA,%zuD", analogs + digitals, analogs, digitals));
  // Analogs and digitals are numbered separately, each from 1, in the order that Data writes their
  // values.
  for (int number = 0; const Analog& channel : record.analogs)
    lines.push_back(AnalogLine(++number, channel.info, style));
  for (int number = 0; const Digital& channel : record.digitals)
    lines.push_back(DigitalLine(++number, channel.info, style));
  // From here on there are six lines, the number that kClosingLines states in the header; change
  // both together.
  add(Format("%0.0f", double{record.frequency}));
  add(Format("%d", record.rates));
  add(style.wholeRate ? Format("%d,%zu", SaturatedTo<int>(record.rate), record.samples)
                      : Format("%f,%zu", record.rate, record.samples));
  add(TimeLine(record.first, style));
  add(TimeLine(record.trigger, style));
  add(record.binary ? "BINARY" : "ASCII");
  return lines;
}

std::string Config(const Record& record, const Style& style) {
  std::string text;
  for (const std::string& line : ConfigLines(record, style)) text += line;
  return text;
}

std::string TextRow(const Style& style, DWORD number, double time, std::span<const int> analogs,
                    std::span<const int> states) {
  std::string row;
  const bool padded = style.rows == Style::kPadded;
  const char* next = padded ? ",%6d" : ",%d";
  // Only the first analog may need another format, the tab of kTabbed; the loop below swaps in the
  // plain one after it. Without analogs no such tab is written.
  const char* format = next;
  if (style.rows == Style::kTabbed) {
    // This style keeps fractions of the time, while the others write it as a whole number.
    Append(row, "%u,\t%9.4f", number, time);
    format = ",\t%d";
  } else {
    Append(row, padded ? "%10u,%10u" : "%6u,%11u", number, SaturatedTo<DWORD>(time));
  }
  for (const int sample : analogs) Append(row, std::exchange(format, next), sample);
  for (const int state : states) row += state ? ",1" : ",0";
  return row + style.lineEnd;
}

// Channels may be shorter than the record: record.samples alone sets the number of rows, and the
// gaps are filled with 0.
std::string Data(const Record& record, const Style& style) {
  std::string data;
  std::vector<int> analogs;
  std::vector<int> states;
  for (DWORD row = 0; row < record.samples; ++row) {
    analogs.clear();
    states.clear();
    for (const Analog& channel : record.analogs)
      analogs.push_back(row < channel.samples.size() ? channel.samples[row] : 0);
    for (const Digital& channel : record.digitals)
      states.push_back(row < channel.states.size() && channel.states[row]);
    // Multiplied afresh for each row, so rounding errors don't add up: at an interval of 250, row
    // 4 is at 1000.
    const double time = record.interval * row;
    // Binary rows count from 1 whatever firstNumber says, and have no line ends.
    data += record.binary ? BinaryRow(row + 1, time, analogs, states)
                          : TextRow(style, record.firstNumber + row, time, analogs, states);
  }
  return data;
}

}  // namespace kit::comtrade
