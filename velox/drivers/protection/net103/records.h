// Disturbance records. The stack's transfer reads one at a time on a port; what is here chooses
// it (records.cpp) and hands it on (recordfiles.cpp).
//
// NET103 takes the records that are new on a list and sends their files to the protection hosts.
// SIPROTECT4NET103 takes those that it doesn't have yet, and keeps their files. Either reads one
// after the other.
#pragma once

#include <array>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "driverkit/disturbances/comtrade.h"
#include "driverkit/jobs/worker.h"
#include "stacks/iec103/disturbance.h"

namespace net103 {

struct NET103PORTPARAM;
struct DEVICEDEF;
struct Reply;

struct DISTURBCHANNAL {
  std::string channelId;
  std::string unit;
};

// A relay's recorder.
struct RECORDERDEF {
  BYTE uDisTransDataProc = 0;  // 0: its records aren't read
  std::string StationName;
  std::string RecDevId;
  WORD ComtradeYear = 0;
  BYTE FileType = 0;  // 1 binary
  WORD Nrates = 0;
  float frequency = 0;
  BYTE namesGroup = 0;
  std::vector<DISTURBCHANNAL> DisturbInfo;  // the analog channels, then the tags
};

// A record that has been read whole.
struct READYRECORD {
  int device = 0;
  WORD fan = 0;
  WORD address = 0;
  std::string name;
  kit::comtrade::Record record;
  std::string DatFile;
  bool written = false;        // DatFile has its rows
  bool announced = false;      // to the hosts, with its configuration file
  std::size_t iWavePntno = 0;  // bytes of it that have left
};

// One that is still to be read.
struct WAITINGRECORD {
  int device = 0;
  iec103::Recorder recorder;
  iec103::ListedRecord entry;
  int tries = 0;
  bool chosen = false;  // its selection left last
};

// A port's work on records.
struct RECORDSDEF {
  iec103::Transfer transfer;
  BYTE readWaveFun = 0;  // of the last list
  BYTE readWaveInf = 0;
  std::optional<READYRECORD> ready;
  kit::Job<bool> writing;  // works on `ready`

  std::deque<WAITINGRECORD> wavebuf;  // from the front
  bool readAleady = false;            // the relay has its time to answer a selection
  double readwaveStartTime = 0;
  double readwaveTimeDistance = 30;

  std::deque<WAITINGRECORD> gwavelist;  // the last that were taken from a list, read by now or not
  bool readDisurbFlag = false;  // SIPROTECT4NET103: the channels' names are known, or refused
};

iec103::Transfer NewTransfer(bool si);
void Net103Asdu23process(NET103PORTPARAM& port, DEVICEDEF& device, const iec103::Asdu& list);
void Net103TransferProcess(NET103PORTPARAM& port, DEVICEDEF& device, const iec103::Asdu& asdu);
// Nothing while the port still works on another record.
void SelectRecord(NET103PORTPARAM& port, const DEVICEDEF& device,
                  const iec103::ListedRecord& entry);
bool SelectNextRecord(NET103PORTPARAM& port, double now);  // true when it has selected one
// It is read again when the relay lists it again.
void ForgetRecord(RECORDSDEF& records, int device, WORD fan);
void Sinet103DistuubDataProcess(const Reply& reply);

// --- recordfiles.cpp

READYRECORD MakeRecord(const NET103PORTPARAM& port, const DEVICEDEF& device,
                       const iec103::Disturbance& disturbance);
void Net103RecordTimer(NET103PORTPARAM& port, double now);
// What a record's name says behind port and address: "00012_20240305_101502".
std::optional<iec103::ListedRecord> ReadRecordName(std::string_view text);

// The records of a relay that are in the gateway's folder.
class StoredRecords {
 public:
  StoredRecords(int commid, const DEVICEDEF& device);
  bool has(const iec103::ListedRecord& entry) const;

 private:
  std::vector<iec103::ListedRecord> records_;
};

}  // namespace net103
