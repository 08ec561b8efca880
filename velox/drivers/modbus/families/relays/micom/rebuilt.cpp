/*
 * Collects samples that arrive channel by channel into text rows, and sends these with a
 * configuration text as numbered frames. Each channel adds one column: beginChannel puts the row
 * cursor back to the top and addSamples appends to the rows from there, page after page. describe
 * builds the configuration, finish fixes the number of rows, and from then on repeated calls of
 * sendOn pass the record to the hosts. The lease is held across these calls and released when the
 * record is sent, abandoned or interrupted.
 */
#include "drivers/modbus/families/relays/micom/rebuilt.h"

#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/text.h"
#include "driverkit/disturbances/comtrade.h"
#include "route/protection.h"

namespace {

using Place = kit::ProtectMessage::Place;

// Indexed by the bit number of the state, lowest bit first, so the order is that of the relay's
// word. A layout without differential names may have at most these 16 states.
constexpr const char* kDigitals[] = {"Relay 1 (Trip)",
                                     "Relay 2",
                                     "Relay 3",
                                     "Relay 4",
                                     "Relay 0 (Watchdog)",
                                     "Relay 5",
                                     "Relay 6",
                                     "Relay 7",
                                     "Relay 8",
                                     "Digital Input 1",
                                     "Digital Input 2",
                                     "Digital Input 3",
                                     "Digital Input 4",
                                     "Digital Input 5",
                                     "Digital Input 6",
                                     "Digital Input 7"};
// Counted from 0: in a differential layout the 15th state is "C-Diff Trip" in place of "Digital
// Input 6".
constexpr int kFirstDifferential = 14;
constexpr const char* kDifferentials[] = {"C-Diff Trip",
                                          "I-Diff Trip Phase A",
                                          "I-Diff Trip Phase B",
                                          "I-Diff Trip Phase C",
                                          "Protection Comms Fail",
                                          "I-Diff Fail",
                                          "Direct Intertrip Received CH1",
                                          "Permissive Intertrip Received CH1",
                                          "C-Diff Intertrip Received CH1",
                                          "High Set Trip",
                                          "I-Diff Start"};

std::string StationOf(const MODBUSDEVDEF& relay) {
  const std::string name = kit::comtrade::Field(relay.m_szDeviceName);
  char gb[128] = {};
  const bool converted =
      !IsGb2312(name) && u2g(name.c_str(), static_cast<int>(name.size()), gb, sizeof gb) >= 0;
  return converted ? gb : name;
}

// A file of one frame has only a last one.
Place PlaceOf(std::size_t frame, std::size_t frames) {
  return frame + 1 == frames ? Place::kLast : frame == 0 ? Place::kFirst : Place::kMiddle;
}

// Sends the frame at the counter and moves the counter on, so a later call resumes there. The
// frame number is a single byte and starts again at 0 after 255, which a long record reaches; the
// place is worked out from the full count.
void SendFrame(RecordMessage& message, const std::string& name,
               const std::vector<std::string>& frames, std::size_t& sent) {
  const std::string& text = frames[sent];
  message.recordFrame(PlaceOf(sent, frames.size()), static_cast<BYTE>(sent), name,
                      {reinterpret_cast<const BYTE*>(text.data()), text.size()});
  ++sent;
}

}  // namespace

void RebuiltRecord::beginChannel(int channel) {
  // Only the first channel clears the rows; the later ones append to what is there.
  if (channel == 0) clear();
  channel_ = channel;
  filled_ = 0;
}

void RebuiltRecord::addSamples(const RECORDLAYOUT& layout, kit::Bytes page, std::size_t asked) {
  ByteReader samples(page);
  // Stops at the count asked for, at the end of the page or at 6250 rows, whichever comes first.
  // The cursor stays where it is, so the next page of the channel goes on below.
  for (; asked > 0 && samples.left() >= 2 && filled_ < kMostRows; --asked, ++filled_) {
    if (filled_ == rows_.size()) rows_.emplace_back();
    std::string& row = rows_[filled_];
    const DWORD word = samples.u16be();
    // The first channel starts the row with its number and time: the third row, at an interval of
    // 1250, gets 0000000003 and 2500.000.
    if (channel_ == 0)
      row = Format("%s%010d, %9.3f, ", layout.rowStart, static_cast<int>(filled_ + 1),
                   layout.interval * static_cast<double>(filled_));
    if (channel_ < static_cast<int>(layout.analogs.size())) {
      const int scale = channel_ == layout.scaledChannel ? layout.scale : 1;
      // The cast brings the sign back: 0xFFFE is -2, not 65534. The product is an int and may
      // leave the 16-bit range.
      row.append(std::to_string(static_cast<std::int16_t>(word) * scale)).append(layout.separator);
      continue;
    }
    // Lowest bit first: a word of 5 gives 1, 0, 1 and then zeros. The last state ends the row with
    // a line break.
    for (int bit = 0; bit < layout.digitals; ++bit)
      row.append((word >> bit & 1) != 0 ? "1" : "0")
          .append(bit + 1 < layout.digitals ? layout.separator : "\r\n");
  }
}

void RebuiltRecord::describe(int commid, MODBUSPORTPARAM& port, int device,
                             const RECORDLAYOUT& layout, const RECORDTIME& time,
                             std::size_t analogs) {
  constexpr std::size_t kMostText = 254;
  time_ = time;
  name_ = RecordName(commid, device, time, 2);
  config_.assign(1, {});
  configSent_ = 0;
  const auto line = [&](const std::string& text) {
    // Keeps lines whole: with 240 bytes in a frame, a line of 20 would make 260, so it opens a new
    // one.
    if (config_.back().size() + text.size() > kMostText) config_.emplace_back();
    config_.back() += text;
  };
  // Nine channels read give 8 analog ones and, with 16 states, the line "24, 8A, 16D".
  const auto count = static_cast<int>(std::min(analogs, layout.analogs.size()));
  line(Format("%s, %d\r\n", StationOf(port.devices[device]).c_str(), commid + 1));
  line(Format("%d, %dA, %dD\r\n", count + layout.digitals, count, layout.digitals));
  for (int i = 0; i < count; ++i)
    line(Format("%d, %s, , , %s, %9.6f, %9.6f, 0., %d, %d\r\n", i + 1, layout.analogs[i].name,
                layout.analogs[i].unit, scales[i].a, scales[i].b, -32768, 32768));
  for (int i = 0; i < layout.digitals; ++i) {
    const bool own = layout.differential && i >= kFirstDifferential;
    line(Format("%d, %s, 0\r\n", i + 1,
                own ? kDifferentials[i - kFirstDifferential] : kDigitals[i]));
  }
  // Hosts know that these six digits are milliseconds.
  const std::string stamp =
      Format("%02d/%02d/%02d, %02d:%02d:%02d.%06d\r\n", time.year, time.month, time.day, time.hour,
             time.minute, time.milliseconds / 1000, time.milliseconds % 1000);
  // The relay gives one time, so it stands for both the first sample and the trigger. 12345
  // milliseconds appear in it as 12.000345.
  for (const char* text :
       {"50\r\n", layout.rates[0], layout.rates[1], stamp.c_str(), stamp.c_str(), "ASCII\r\n"})
    line(text);
  // What finds no room now is made up for by sendOn, as configSent_ keeps the place.
  if (!layout.configLast) sendConfig(commid, port.devices[device]);
}

void RebuiltRecord::finish() {
  // Cuts off rows that the last channel did not reach, since they lack its column.
  rows_.resize(filled_);
  finished_ = !rows_.empty();
  if (!finished_) abandon();
}

// False while a link has no room for the rest of it.
bool RebuiltRecord::sendConfig(int commid, const MODBUSDEVDEF& relay) {
  while (configSent_ < config_.size() && !LrworksProtectDataIsFull()) {
    RecordMessage message(commid, relay);
    message.head.cFixNo = message.head.cCPUNo = 0xFF;
    SendFrame(message, name_ + ".cfg", config_, configSent_);
  }
  // Also false when the configuration is through but a link is full, which makes the caller hold
  // back its row too.
  return !LrworksProtectDataIsFull();
}

bool RebuiltRecord::sendOn(int commid, const MODBUSDEVDEF& relay, const RECORDLAYOUT& layout) {
  if (!finished_ || !relay.watch.online() || !lease.take()) return false;
  do {
    const bool last = rowsSent_ + 1 == rows_.size();
    // With configLast this waits for the last row. Otherwise it runs before each row, where it
    // merely checks for room once the configuration has gone.
    if ((last || !layout.configLast) && !sendConfig(commid, relay)) return false;
    RecordMessage message(commid, relay);
    SendFrame(message, name_ + ".dat", rows_, rowsSent_);
    if (last) {
      // The record is given up only after its last row has been handed over; until then a broken
      // transfer can start again from it.
      clear();
      lease.release();
      return true;
    }
  } while (rowsSent_ == 1 && !LrworksProtectDataIsFull());
  return false;
}

void RebuiltRecord::abandon() {
  if (finished_) return;
  clear();
  lease.release();
}

void RebuiltRecord::interrupt() {
  abandon();
  // Matters for a finished record: its texts stay, and configuration and rows go out again from
  // frame 0 once sendOn takes the lease anew.
  configSent_ = rowsSent_ = 0;
  lease.release();
}

// Leaves the lease to the caller and keeps the time and name of the record.
void RebuiltRecord::clear() {
  config_.clear();
  rows_ = std::vector<std::string>();  // gives the memory back
  filled_ = configSent_ = rowsSent_ = 0;
  finished_ = false;
}
