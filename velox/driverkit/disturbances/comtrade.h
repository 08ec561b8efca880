// Disturbance records as COMTRADE files (IEEE C37.111): the record, its two files in the styles
// that protection hosts have come to expect of each relay family, and the folders that keep them.
//
//     namespace comtrade = kit::comtrade;
//     comtrade::Record record{.station = "North", .device = "P1", .year = 1999, .samples = 200};
//     record.analogs.push_back({{.ChannelId = "Ia", .unit = "A"}, samples});
//
//     for (const std::string& line : comtrade::ConfigLines(record, style)) toHost.line(line);
//     comtrade::Store(shelf, stem, record, style, comtrade::CloudFolders(commid, device));
//
// CloudFolders reads the ports. The rest touches files only and may run beside the loop.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/time/daytime.h"

struct AICHANNElDISTURBANCE {
  std::string ChannelId;
  std::string ChPh;  // phase
  std::string ccbm;  // circuit component
  std::string unit;
  float fAFactor = 0;  // the value of a sample x is a x + b
  float fBOffset = 0;
  int iSkew = 0;
  int MinValue = 0;
  int MaxValue = 0;
  int Primary = 0;  // the transformer's ratio, as whole numbers
  int secondary = 0;
  float fPrimary = 0;  // and as reals
  float fsecondary = 0;
  char Ps = 's';  // whether the values are primary or secondary
  float VoltageEffectiveValue = 0;
};

struct DICHANNElDISTURBANCE {
  std::string ChannelId;
  std::string ChPh;
  std::string ccbm;
  BYTE ChannelState = 0;  // the normal state
};

namespace kit::comtrade {

// Samples that a channel lacks are written as 0.
struct Analog {
  AICHANNElDISTURBANCE info;
  std::vector<std::int16_t> samples;
};
struct Digital {
  DICHANNElDISTURBANCE info;
  std::vector<bool> states;
};

struct Record {
  std::string station;
  std::string device;
  std::optional<int> year;  // of the standard's revision; the first one has none
  std::vector<Analog> analogs;
  std::vector<Digital> digitals;
  float frequency = 50;
  int rates = 1;
  double rate = 0;      // samples a second; 0: only the rows' times tell
  double interval = 0;  // microseconds from row to row
  std::size_t samples = 0;
  DAY_TIME first{};
  DAY_TIME trigger{};
  bool binary = false;
  DWORD firstNumber = 1;  // of the rows in ASCII
};

struct Style {
  enum Rows {
    kPadded,  // "         1,         0,   100,1": all rows have one length
    kPlain,   // "     1,          0,100,1"
    kTabbed,  // "1,\t   0.0000,\t100,1"
  };

  const char* lineEnd = "\r\n";
  const char* channelEnd = "\r\n";  // of the lines that describe channels
  bool realRatio = false;           // fPrimary and fsecondary
  bool wholeRate = false;
  bool monthFirst = false;
  bool shortYear = false;
  char beforeTime = ',';
  bool milliseconds = false;  // three digits of a second, not six
  Rows rows = kPadded;
};

// A text as one field of a line: without commas and line ends.
std::string Field(std::string_view text);

// The configuration file: two lines, one for each channel, and the closing ones.
inline constexpr std::size_t kClosingLines = 6;
std::vector<std::string> ConfigLines(const Record& record, const Style& style);
std::string Config(const Record& record, const Style& style);
std::string Data(const Record& record, const Style& style);
// One row in ASCII, for a driver that passes samples on as they come: analogs, then states.
std::string TextRow(const Style& style, DWORD number, double time, std::span<const int> analogs,
                    std::span<const int> states);

// Below, `who` is the function that the running log names, and paths are opened as they stand.

bool MakeFolder(const char* who, const std::string& path);  // when it is missing
// The file is replaced whole or stays as it was.
bool WriteFile(const char* who, const char* kind, const std::string& path, std::string_view text);

// The regular files of a folder whose names contain `key`, by the time of their last change.
struct Files {
  int count = 0;
  std::string oldest;
  std::string newest;
};
Files Survey(const std::string& folder, std::string_view key = {});
// Removes both files of the record that the file `name` belongs to; gives their paths.
std::vector<std::string> RemoveRecord(const std::string& folder, const std::string& name);
// A folder with more than `most` files loses its oldest record, one of zip copies its oldest
// file. One that takes more than a tenth of the disk loses as many as it must, but never the
// newest. Gives the number of files it had.
int Prune(const char* who, const std::string& folder, int most);

// For each cloud port that forwards the device, the folder from which it takes the device's files.
std::vector<std::string> CloudFolders(int commid, int device);

// How a driver keeps its records in the gateway's own folder.
struct Shelf {
  const char* saver;  // names for the log
  const char* copier;
  const char* pruner;
  int mostFiles;
  int mostCopies;  // in each cloud folder
};
std::string RecordFolder();
// Writes the pair, prunes the folder, gives the pair to the user "scada" and puts a zip of it
// into each of `clouds`. False when the pair isn't there afterwards.
bool Store(const Shelf& shelf, const std::string& stem, const Record& record, const Style& style,
           std::span<const std::string> clouds);
// The last of these steps alone, for the record that the file `path` belongs to.
bool CopyForClouds(const Shelf& shelf, const std::string& path,
                   std::span<const std::string> clouds);
// Up to and including the last '/', '\' or ':'.
std::string_view FolderOf(std::string_view path);

}  // namespace kit::comtrade
