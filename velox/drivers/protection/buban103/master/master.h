// The collecting side, and what its files call of each other.
//
// Relays take turns. A station is reset first; then its relays get the requests that are due, and
// between them polls for class 2. While it says ACD, a burst of polls for class 1 follows. Commands
// wait in the poll buffers and leave before the next turn; where they never end, turns come between
// them. All their answers come with later polls.
#pragma once

#include "drivers/protection/buban103/port.h"
#include "drivers/protection/selected.h"

namespace buban103 {

inline constexpr BYTE kHostRii = 255;  // of all that concerns settings
// Answers about settings that are shorter say nothing.
inline constexpr std::size_t kShortestSettings = 10;

// Information numbers of ASDU 61.
enum SettingsService : BYTE {
  kReadAll = 100,
  kWriteAll = 101,
  kAllConfirmed = 102,
  kExecuteAll = 103,
  kWriteOne = 107,
  kOneConfirmed = 108,
  kExecuteOne = 109,
};

// link.cpp
void Receive(Port& port, const BYTE* buf, int len);
void Tick(Port& port, double now);
void MakeLinkRequest(Port& port, BYTE address, ft12::Request function);
// False when it can't leave: the relay isn't linked, the line isn't ours, or there is no room.
// `control` is the RII of a pending control, which may wait for the link.
bool MakeBuban103LinkCommand(Port& port, const DEVDEF& device, Octets asdu, kit::Buffer buffer,
                             BYTE control = 0);
bool QueueTogether(Port& port, const DEVDEF& device, const std::vector<Octets>& asdus);
// False when the gateway doesn't know the time itself, too.
bool MakeTimeSyn_CAsdu6(Port& port, const DEVDEF& device, bool broadcast = false);

// schedule.cpp
void InitBuban103DevCmdBuf(Port& port, DEVDEF& device);
void MakeBuban103PollingCmd(Port& port, double now);
void WatchStations(Port& port, double now);
// By either line of a pair, or by the twin.
struct HeardStation {
  double time = 0;
  // It has confirmed a reset of its frame-count bit; false: it refuses that, and has taken one of
  // the whole unit.
  std::optional<bool> resetsCount;
};
HeardStation& HeardOf(const Port& port, BYTE address);
void ShowStation(const Port& port, const Station& station, bool online);
// It has answered, or hasn't. What relays tell by themselves may be late while they tell a
// disturbance record, which takes minutes.
void EndExchange(Port& port, Station& station, int function, double now);
void EndFirstInterrogation(Port& port, DEVDEF& device);
void Malata103_MakeAllQuery_asdu21(Port& port, const DEVDEF& device);
bool MakeGenIdentCommand_CAsdu21(Port& port, const DEVDEF& device, BYTE inf, BYTE group,
                                 BYTE entry = 0, BYTE kod = iec103::kActualValue);

// The CPU and the setting group that a command is about.
struct SettingArea {
  BYTE cpu, group;
};
Octets SettingsAsdu(const DEVDEF& device, BYTE inf, SettingArea area, BYTE setting);
bool MakeGenIdentCommand_CAsdu61(Port& port, const DEVDEF& device, BYTE inf, SettingArea area,
                                 BYTE setting = 0);

// data.cpp
void ProcessAsdu(Port& port, const Station& station, const ft12::Frame& frame);

// controls.cpp
void TakeControl(Port& port, const kit::Control& order);
bool Operate(Port& port, const kit::Control& order, bool answered);
bool ControlMayLeave(Port& port, BYTE rii);
void NoteAllTold(Port& port, const Station& station);  // the word on its controls comes later
void LetControlsLeave(Port& port);                     // that wait for their relays' words
// A relay that hasn't been asked for long how an order has ended, or null.
const DEVDEF* OwesWord(Port& port, double now);
void FailControl(Port& port, BYTE rii);
void FailControls(Port& port, double now, bool all);  // those that have waited too long, or all
// A breaker is being selected beside the settings, and its execution follows at once.
bool IsBeingOperated(const Port& port, const DEVDEF& device);
bool TakeControlAnswer(Port& port, DEVDEF& device, const Asdu& asdu);  // false: it is none

// records.cpp
void TakeRecordAsdu(Port& port, DEVDEF& device, const Asdu& asdu);
bool RequestRecord(Port& port, DEVDEF& device, double now);  // the list, or the next one of it
void RecordTick(Port& port, double now);

// hostcommands.cpp
void TakeHostCommand(Port& port, const kit::ProtectCommand& command);
// What follows a relay's answer to the host's write: the execution or the abort.
void ConcludeWrite(Port& port, DEVDEF& device, PROTECTCONTENTHEAD head, bool confirmed);
GROUPDEF* SettingsGroupOf(DEVDEF& device);     // of its present CPU
int HostOf(Port& port, const DEVDEF& device);  // the port of the host that waits for it, or -1
void EndHostCommand(Port& port, const DEVDEF& device);
// The relay doesn't answer it: the host hears that it is over, and the port is free.
void FailHostCommand(Port& port, DEVDEF& device);
// The relay has executed the host's write, or refused to. Does nothing when the host wrote nothing.
void WriteExecuted(Port& port, DEVDEF& device, bool done);
void WatchHostCommands(Port& port, double now);  // while nothing waits to leave
// The relay has dropped a write that was given up. Does nothing when none was.
void WriteGivenUp(Port& port, const DEVDEF& device);
// By a host or a master station, at this moment.
bool IsBeingWritten(Port& port, const DEVDEF& device);
VELOXPROVPARAM* FreeSlot(Port& port, const DEVDEF& device, Port::Pending side);  // null: logged
void AgeSlots(Port& port, double now);  // and the port is free when none is left

// hostwrites.cpp
// What a relay may hold, whichever line of a pair has brought it there. An execution of settings
// names nothing, so it brings all of that into force.
struct Held {
  static constexpr int kNothing = -1, kNobodys = -2, kEnds = -3;
  // A generic write: of that port, of nobody who may execute it, or one that it has been told to
  // execute or to drop. Its word on such an end may be a late one, about a write before.
  int write = kNothing;
  std::optional<double> executes;  // since it was told to, until its word on that
  protection::SelectedControls controls;

  bool any() const { return write != kNothing || controls.any(); }
};
Held& HeldBy(const Port& port, const DEVDEF& device);
bool WriteSettings(Port& port, DEVDEF& device, bool one, SettingArea area, Bytes data);
// Writes with confirmation that hold these data sets; none when one fits no frame.
std::vector<Octets> PackWrites(const DEVDEF& device, const std::vector<Octets>& sets);
bool FinishWrite(Port& port, DEVDEF& device, bool execute);
// Ahead of a write by generic data, with which the relay would execute what it still holds. While
// it was silent nothing could leave. False: it must not leave now.
bool ForgetOthersWrites(Port& port, DEVDEF& device);

// settings.cpp
struct SettingsMessage : kit::ProtectMessage {
  SettingsMessage(const Port& port, const DEVDEF& device, int host);
};
void Buban103GDprocessWithPFIX(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu);
// That the relay tells by itself: no host's answer.
void KeepReportedSettings(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu,
                          const iec103::DataSet& set);
void Buban103XujiSettingprocess(Port& port, DEVDEF& device, const Asdu& asdu);
// What a cloud port calls the relay; null until one has named it, empty when none can.
const char* CloudsName(const Port& port, const DEVDEF& device);

// descriptions.cpp
// Of the setting that the host calls `number`; 0: of all.
void Buban103WithPFIXDescriptionToScada(Port& port, const DEVDEF& device, const GROUPDEF& group,
                                        int number, BYTE kod);
void Buban103GDprocessWithPAIToScada(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu);
void Buban103GDprocessWithPDIToScada(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu);

// passedwrites.cpp
void Buban103MakeVeloxCmd(Port& port, const kit::ProtectCommand& command);
void Buban103WriteAckFIXGDprocess(Port& port, DEVDEF& device, const Asdu& asdu);
void FailPassedWrites(Port& port, DEVDEF& device);  // the relay hasn't confirmed them
void Buban103WriteFIXGDprocess(Port& port, const DEVDEF& device, const Asdu& asdu);

}  // namespace buban103
