// Relays of the P63x and P12x lines hand out bare samples, a channel after the other. Here they
// become the two files of an ASCII COMTRADE record, laid out as hosts know them of each model, and
// go to the hosts a row at a time. A record that is complete is kept until they have all of it.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "drivers/modbus/families/relays/micom/lease.h"
#include "drivers/modbus/families/relays/records.h"

struct ANALOGCHANNEL {
  const char* name;
  const char* unit;
};
inline constexpr ANALOGCHANNEL kVoltageChannels[] = {
    {"Va", "V"},         {"Vb", "V"},      {"Vc", "V"},      {"V0", "V"},
    {"frequency", "HZ"}, {"Analog 6", ""}, {"Analog 7", ""}, {"Analog 8", ""}};

// Where the files of the models differ.
struct RECORDLAYOUT {
  std::span<const ANALOGCHANNEL> analogs;  // the channels behind them hold states
  int digitals = 16;                       // of such a channel
  bool differential = false;               // the names of those from the 15th on
  double interval = 1250;                  // microseconds from row to row
  const char* rowStart = "";
  const char* separator = ", ";
  int scaledChannel = -1;  // its samples are multiplied
  int scale = 1;
  std::array<const char*, 2> rates{"1\r\n", "1200, 1601\r\n"};
  bool configLast = false;  // the configuration goes before the last row, not before the first
};

class RebuiltRecord {
 public:
  static constexpr std::size_t kMostRows = 6250;
  // So many that a row fits into a frame, whatever its samples are.
  static constexpr int kMostChannels = 13;
  struct SCALE {
    float a = 1;
    float b = 0;
  };

  RecordLease lease;
  std::array<SCALE, kMostChannels> scales;

  // A new record may start: none is under way here or anywhere else. Takes the lease.
  bool start() { return !finished_ && !lease.held() && lease.take(); }
  void beginChannel(int channel);
  void addSamples(const RECORDLAYOUT& layout, kit::Bytes page, std::size_t asked);
  // Makes the configuration, which leaves at once unless the layout has it last.
  void describe(int commid, MODBUSPORTPARAM& port, int device, const RECORDLAYOUT& layout,
                const RECORDTIME& time, std::size_t analogs);
  void finish();  // it has as many rows as its last channel has samples

  bool finished() const { return finished_; }
  const RECORDTIME& time() const { return time_; }
  // Sends the next row, the first two together. True when the hosts have the whole record now.
  bool sendOn(int commid, const MODBUSDEVDEF& relay, const RECORDLAYOUT& layout);

  void abandon();    // what is being read; a finished record goes on
  void interrupt();  // everything; a finished record will be sent again from its start

 private:
  bool sendConfig(int commid, const MODBUSDEVDEF& relay);
  void clear();

  RECORDTIME time_;
  std::string name_;
  std::vector<std::string> config_;  // frame by frame
  std::vector<std::string> rows_;
  int channel_ = 0;
  std::size_t filled_ = 0;  // rows that have the channel's sample
  std::size_t configSent_ = 0;
  std::size_t rowsSent_ = 0;
  bool finished_ = false;
};
