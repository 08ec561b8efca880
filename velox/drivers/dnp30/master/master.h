// What a master does: it asks outstations by their poll commands, by what their answers
// indicate and for controls, and puts what they answer into the point image.
#pragma once

#include "driverkit/line/sender.h"
#include "drivers/dnp30/application.h"
#include "drivers/dnp30/objects.h"

// Chooses the next request, and lets one frame leave.
void Dnp30MasterTick(int commid, DNP30PORTPARAM& port);

// A response: values, events, and the results of controls.
void Dnp30Response(int commid, int device, kit::Bytes fragment);

// A request of that sequence leaves, or is repeated.
void Dnp30Asked(int commid, DNP30DEVPARAM& device, BYTE sequence, kit::Command& command);
// Whether a response of that sequence answers an older request, or a copy.
bool Dnp30IsLate(int commid, DNP30DEVPARAM& device, BYTE sequence);
// Behind each frame of an outstation: new requests wait for what it still has to answer.
void Dnp30AwaitAnswers(int commid, DNP30PORTPARAM& port, const DNP30DEVPARAM& device);

// An order with that sequence waits for the line, or for its answer.
bool Dnp30IsInUse(int commid, const DNP30DEVPARAM& device, int sequence);
// Requests. False when there is no room for one.
bool Dnp30MakeALCommand(int commid, int device, kit::Buffer buffer, FUNCTION function,
                        kit::Bytes objects = {});
bool Dnp30MakeRead(int commid, int device, kit::Buffer buffer, BYTE group, BYTE variation);
bool Dnp30MakeWriteTime(int commid, int device, kit::Buffer buffer, DWORD delay);  // ms to add
bool Dnp30MakeClearRestart(int commid, int device);

void Dnp30ControlOutstation(int commid, const kit::Control& control);
// The control to come: the object at the outstation, and how its relay moves. The second way
// pulses to either side.
void FillControlBlock(DNP30DEVPARAM& device, int object, int step, int operation);
void FillControlBlockEx(DNP30DEVPARAM& device, int object, int step, int operation);
// The outstation answered a control: `object` and its control block.
void Dnp30AnswerYkytAck(int commid, int device, std::uint32_t object, const YKCONBLOCK& block);
// How the control of that request has ended, for whoever gave it. Only the first word counts.
void Dnp30EndControl(int commid, DNP30DEVPARAM& device, DNP30DEVPARAM::REQUESTED& request,
                     bool done);
// Ends the control in progress.
void Dnp30ClearYkFlag(DNP30DEVPARAM& device);
// What waits for the line doesn't leave any more: this control, or every one.
void Dnp30DropControls(int commid, DNP30DEVPARAM& device, int control = -1);
// The line is gone, and with it the answers to what has left.
void Dnp30ForgetControls(int commid, DNP30DEVPARAM& device);
