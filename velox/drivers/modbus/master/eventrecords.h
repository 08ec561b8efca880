// Events that a device holds in its registers, a reply full of records at a time. Many keep their
// last ones there until newer ones push them out, so what the last reply held is no news:
//
//     EVENTRECORDS records(commid, port, device, kRecord);
//     for (kit::Bytes record; records.next(record);)
//       if (!records.told(point, state)) ReportEvent(...);
#pragma once

#include <map>

#include "drivers/modbus/device.h"

class EVENTRECORDS {
 public:
  EVENTRECORDS(int commid, const MODBUSPORTPARAM& port, int device, std::size_t size);

  bool next(kit::Bytes& record);
  // Whether that record's event is known. Behind an outage it still says how the point is, when
  // nothing else does. `point` is the port's number, not the device's.
  bool told(int point, bool state);

 private:
  const int commid_;
  const MODBUSDEVDEF& device_;
  const std::size_t size_;
  kit::Bytes left_;
  std::vector<BYTE> known_;  // of the last reply, what hasn't come again yet
  bool news_ = true;
  std::map<int, bool> lost_;  // points that were invalid, and the last state of each
};
