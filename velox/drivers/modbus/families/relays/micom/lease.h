// Hosts take one MiCOM record at a time, whatever port its relay is on. The relay that transfers
// one holds a lease on the link, which lasts only while the transfer gets on:
//
//     if (!relay.own<RecordLease>().take()) return;    // another one's, or no host is there
//     if (relay.own<RecordLease>().broken(relay, step != 0)) ...    // on every tick
#pragma once

#include "drivers/modbus/device.h"

class RecordLease {
 public:
  RecordLease() = default;
  RecordLease(const RecordLease&) = delete;
  RecordLease& operator=(const RecordLease&) = delete;
  ~RecordLease() { release(); }

  bool take();  // or renews it
  bool held() const { return wavesendingflag == this; }
  void release() {
    if (held()) wavesendingflag = nullptr;
  }
  // The transfer can't go on: its relay or the last host is gone, or it has stood still for too
  // long. `reading`: it has steps to go, with the lease or waiting for it.
  bool broken(const MODBUSDEVDEF& relay, bool reading) const;

 private:
  static inline const RecordLease* wavesendingflag = nullptr;  // its owner
  double moved_ = 0;
};

// Whether the reply is to the first request of WAVECMD, and not to a step of a transfer that was
// ended meanwhile.
bool IsRecordStatus(const MODBUSPORTPARAM& port, int device);
// Whether the relay refuses a step of a record's transfer, and not for the moment only.
bool IsRecordRefused(const MODBUSPORTPARAM& port);
