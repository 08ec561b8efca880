// Controls and set points for ports without a forwarding control table (clouds, the management
// link, OPC, IEC 61850). They know the collecting port and its point, both from 0:
//
//     const SendResult result = ControlSourcePoint(served.PortNo, served.PntNo, value == 1);
//     if (result != SendResult::kSent) return Reply(ReasonOf(result));
//
// Nothing reaches a driver unless the point can be controlled, this unit holds the send right, the
// device's line is open and nobody else has a selection there. Worker threads hold a VeloxLock.
#pragma once

#include <optional>

#include "records/commands.h"
#include "route/sendresult.h"

// Executes at once, close or open. The device's answer goes to nobody.
SendResult ControlSourcePoint(int port, int point, bool close);

// For one who selects first or wants the device's answer. That comes to YkYtProcess of port
// `commid` under `number`, which tells the asker's controls apart, and may come before the call
// returns. The step is 1 (select), 2 (execute) or 3 (cancel).
struct ControlAsker {
  int commid;
  int number;
};
SendResult ControlSourcePoint(int port, int point, bool close, int step, ControlAsker asker);

// Writes the set point of an analog point, as a 32-bit float.
SendResult SetSourcePoint(int port, int point, float value);
// The same for one who has the set point's number (AoCtrlNo, from 0) and no point.
SendResult SetByNumber(int port, int number, float value);
// Switches a digital point that is an output of its device and has no control.
SendResult SetSourceOutput(int port, int point, bool on);

// What the way of a master station's commands shares with these.

// The point's control as the executing driver counts; empty when it has none.
std::optional<int> SourceControlNo(int port, int point);
// The port has its line, or the other channel to its devices has. A command for a closed port
// is lost.
bool HasOpenLine(int port);
bool IsSelecting(int port);  // a selection on that port still waits for its execution
bool IsSelectedBy(int port, ControlAsker asker);
// Passes a set point on. False when no driver writes it.
bool PassSetPoint(int port, AO_PARAM order);
// What AoCtrlProcess or DoCtrlProcess says of a value that it has just been given and won't write.
void RefuseSetPoint();
