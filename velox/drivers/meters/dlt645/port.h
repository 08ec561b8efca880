// A DL/T 645 port and its meters, and what the driver's files call of each other.
#pragma once

#include <memory>
#include <string>

#include "drivers/meters/dlt645/frame.h"

namespace dlt645 {

extern const DWORD DLT645Cmd_tab[111];  // a command's code is its row, from 1
extern const DWORD DLT645Cmd_tab_2007[122];

struct Variant {
  const char* name;  // as messages spell it
  const char* mixedName;
  int addressBytes;
  // One list of commands for the port. Such a port has no template.
  bool commonList;
};

struct PointBlock {
  int first = 0;
  int count = 0;
};

struct DLT645DEVDEF {
  Address bcd_addr{};
  std::string cDevType;  // names the template
  int DLT_type = 0;
  bool ProvAckOrNot = false;
  int iAvailPiNum = 0;  // values of one energy answer
  std::shared_ptr<meters::Commands> commands = std::make_shared<meters::Commands>();

  meters::ValueList analogList, counterList;
  PointBlock analogs, counters;
  PointBlock analogAlarms, counterAlarms;  // analog points, both

  int CurCmdIdx = 0;
  bool FrozenCmdFlag = false;
  bool missed = false;  // didn't answer when it was asked last
  double patience = 0;  // seconds that it may owe an answer: a lost one isn't silence
  kit::DeviceWatch watch;

  bool is2007() const { return DLT_type == 2007; }
  std::size_t identifierBytes() const { return is2007() ? 4 : 2; }
};

struct DLT645PORTDEF {
  const Variant* variant = nullptr;
  kit::RollCall roll;
  std::vector<DLT645DEVDEF> psDevices;

  meters::Bus bus{kLongestFrame};
  int CurPmiIdx = 0;
  int asked = -1;           // the meter that the last request went to
  meters::Command oldRead;  // that goes round the meters of the old edition

  int count() const { return static_cast<int>(psDevices.size()); }
  int find(const Address& address) const;  // the first meter that has it, or -1
};

inline DLT645PORTDEF* PortOf(int commid) { return meters::BlockOf<DLT645PORTDEF>(commid); }

// requests.cpp
inline constexpr BYTE kAddressed = 0xAA;  // cmd_type; any other one is a broadcast
void BuildDlt645_2007Cmd(int commid, BYTE cmd_code, kit::Bytes data, BYTE cmd_type, int pmiidx);
void SetDlt645Addr(int commid, std::int64_t addr);
void FindNextDLT645Command(int commid, DLT645PORTDEF& port, double now);

// answers.cpp
void DLT645ProcessData(int commid, DLT645PORTDEF& port, const Frame& answer);

// slave.cpp
void ProvDLT645DataProcess(int commid, const DLT645PORTDEF& port, const Frame& request);

}  // namespace dlt645
