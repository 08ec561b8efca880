// A device model as its template describes it (inf/<template>.inf): what is asked, how the
// registers read, which points they are, and how controls are carried out. Devices of one
// template share it, and it never changes after it was read: what a device has for itself,
// its first points and its cursors, is in MODBUSDEVDEF.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <string>
#include <vector>

#include "driverkit/controls/controls.h"
#include "driverkit/setup/template.h"
#include "drivers/modbus/families/panels.h"

// Command groups. The first ten are lists of requests in the template; the others mark
// requests that no template lists. A queued request carries its group, so that the reply can
// be read by what was asked.
enum MODBUSGROUP : BYTE {
  GROUP_AI = 0,       // YCCMD: analog values
  GROUP_DI = 1,       // YAOXINCMD: digital states
  GROUP_PI = 2,       // YMCMD: counters
  GROUP_SOE = 3,      // SOECMD: time-stamped events
  GROUP_WAVE = 4,     // WAVECMD: disturbance records
  GROUP_PE = 5,       // PECMD: protection events
  GROUP_PF = 6,       // PFCMD: settings, one request for each CPU of a relay
  GROUP_PECLS = 7,    // PECLSCMD: clears protection events
  GROUP_CLOCK = 8,    // CHKTIMECMD: the clock's registers
  GROUP_GEEVENT = 9,  // GEEVENT: the range of stored events
  kTemplateGroups = 10,
  GROUP_YK = 11,        // remote controls
  GROUP_ACCESS = 12,    // access codes and heartbeats: nothing is read from their replies
  GROUP_SELECTOR = 18,  // selects the event that is read next
  GROUP_OUTPUT = 23,    // digital outputs, set points of inverters
  GROUP_RECORD = 31,    // records, asked for with the requests of WAVECMD
  GROUP_RECORD_DATA = 32,
  GROUP_PACKET = 33,    // data packets
  GROUP_SETTINGS = 41,  // writes a block of settings
};

// What identifies a digital point to its device: events name these, not the point.
struct DBINFO {
  BYTE m_u8Asdu = 0;
  WORD m_u8Fun = 0;
  WORD m_u8Inf = 0;
  BYTE m_u8ProvFun = 0;
  BYTE m_u8ProvInf = 0;
  BYTE uReserve1 = 0;
  BYTE uReserve2 = 0;
};

// A range of YCBYTE, or the map of one request of YXBIT.
struct POINTMAP {
  WORD first = 0;  // point, from 0
  WORD address = 0;
  int count = 0;
};

struct DATAPACKET {
  BYTE function = 0;
  BYTE type = 0;
  WORD count = 0;
  WORD first = 0;
  WORD packets = 0;
};

// A digital output that is written as a coil or as a bit of a register.
struct OUTPUTUNIT {
  int device = -1;
  BYTE function = 0;
  WORD address = 0;
  WORD word = 0;       // as it was read or written last
  bool known = false;  // it was read at least once
};

// A setting with a register of its own.
struct SETTINGREGISTER {
  BYTE function = 0;
  WORD address = 0;
  WORD pause = 0;  // ms that the device needs after it was written
};

// The settings of a relay's CPU.
struct SETTINGBLOCK {
  int count = 0;
  BYTE function = 0;  // of their registers, where the relay has one for each block
};

// How a setting lies in a relay's registers.
struct SETTINGFORMAT {
  WORD format = 0;  // the family's own number for it
  WORD address = 0;
  WORD offset = 0;  // registers of the settings before it
  BYTE registers = 1;
  float factor = 1;  // value = raw * factor + delta
  float delta = 0;
};

// Units of one kind. A section announces how many follow; its lines fill them in order.
template <class Unit>
struct UNITLIST {
  std::vector<Unit> all;
  std::size_t start = 0;

  void announce(int count) {
    start = all.size();
    all.resize(std::min<std::size_t>(start + count, kMostTemplatePoints));
  }
  // Those that line `index` of the section may fill.
  std::span<Unit> from(int index) {
    const std::size_t at = std::min(start + index, all.size());
    return std::span(all).subspan(at);
  }
};

struct MODBUSTEMPLATE {
  // The device line decides these, and they change how the lines below are read.
  int family = 0;
  int bitsPerRegister = 16;

  bool missing = false;   // no such template, or one that can't be read
  bool doubtful = false;  // a section that nobody knows may have told of more

  std::array<kit::RequestList, kTemplateGroups> groups;
  std::vector<DATAPACKET> packets;

  // Formats of the analog values and the counters; without them, a register is a value.
  std::vector<kit::ValueFormat> analogs;
  std::vector<kit::ValueFormat> counters;
  std::vector<POINTMAP> splitBytes;  // analog points whose registers are two points each
  std::vector<POINTMAP> bitMaps;     // by digital request
  bool statesAreRegisters = false;   // each digital point has one or two of its own
  std::vector<DBINFO> points;        // by digital point

  UNITLIST<kit::ControlUnit> controls;
  UNITLIST<kit::SetPointUnit> setPoints;
  UNITLIST<OUTPUTUNIT> outputs;

  int cpus = 0;  // of a relay
  std::vector<SETTINGREGISTER> settings;
  std::vector<SETTINGBLOCK> settingBlocks;    // by CPU
  std::vector<SETTINGFORMAT> settingFormats;  // of all CPUs, one after the other
  int clearEventsAt = 0;                      // stored events at which the relay's log is cleared
  int eventsPerRequest = 0;                   // read at once

  MODBUSPANELS panels;

  // Where the analog values stand among the device's points: values of split registers take
  // more than one. Empty when point and value numbers are the same.
  struct PLACE {
    int point;
    bool split;
  };
  std::vector<PLACE> places;
  int analogPoints = 0;  // with those of split registers

  PLACE place(int value) const {
    if (places.empty()) return {value, false};
    if (value < static_cast<int>(places.size())) return places[value];
    return {analogPoints, false};
  }
};

// Never null: without a readable template a device asks nothing.
std::shared_ptr<const MODBUSTEMPLATE> ModbusGetDevParamFromTemplateFile(int commid,
                                                                        const std::string& name,
                                                                        int family,
                                                                        int bitsPerRegister);
