#include "drivers/modbus/slips.h"

#include <algorithm>

#include "base/log.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/families/families.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

// Their first factor only makes the counts that some masters get.
void LogFactorsOfFloats(int commid, const MODBUSPORTPARAM& port) {
  int floats = 0, first = 0;
  for (const MODBUSDEVDEF& device : port.devices) {
    if (device.family->reply->analogs.read != ModbusAiDataStandardProcess) continue;
    const auto& formats = device.map->analogs;
    for (int value = 0; value < std::ssize(formats); ++value) {
      const int point = device.ai.at(device.map->place(value).point);
      if (formats[value].type != 'f' || kit::FactorOf(commid, PNT_AI, point) == 1) continue;
      if (floats++ == 0) first = point;
    }
  }
  if (floats > 0)
    VLOG("port %d: analog %d is a float: only its second factor multiplies it (%d such)\n",
         commid + 1, first + 1, floats);
}

void LogUnknownSetPoints(int commid, const MODBUSPORTPARAM& port, bool forwards) {
  const int last = SioParam[commid].m_psVelox->AoCtrlNum;  // from 0
  int unknown = 0, first = 0;
  for (int number = 0; number <= last; ++number) {
    const int point =
        forwards ? FindProvPntFromAoPnt(commid, number) : FindYcPntFromAoPnt(commid, number);
    if (point >= 0 && port.setPoints.at(number + 1) == nullptr && unknown++ == 0) first = point;
  }
  if (unknown > 0)
    VLOG("port %d: analog %d has a set point that no template describes (%d such)\n", commid + 1,
         first + 1, unknown);
}

void LogMovedSetPoints(int commid, const MODBUSPORTPARAM& port) {
  int moved = 0, first = 0;
  for (int number = 1; number <= port.setPoints.size(); ++number)
    if (ChangesAnother(commid, port, number) && moved++ == 0) first = number;
  if (moved == 0) return;
  const MODBUSDEVDEF& inverter = port.devices[port.setPoints.at(first)->device];
  VLOG("port %d: set point %d changes another one: each %s has %d, list them all (%d such)\n",
       commid + 1, first, inverter.m_szDeviceType.c_str(), OwnSetPoints(*inverter.family), moved);
}

// Each reading of the input and each look at the device would turn it over. A port that never asks
// for digitals reads them behind its controls.
void LogInputsOnStates(int commid, const MODBUSPORTPARAM& port) {
  const kit::StatusPoints& states = port.cycle.roll.status;
  if (!states.used() || states.port != commid) return;
  if (port.sequence.letters().find('d') == std::string::npos && port.controls.size() == 0) return;
  const int devices = static_cast<int>(port.devices.size());
  const int count = std::min(devices, SioParam[commid].m_psVelox->DiNum - states.first);
  int both = 0, first = 0, reads = 0;
  for (int shown = 0; shown < count; ++shown)
    for (int device = 0; device < devices; ++device)
      if (IsInput(port, device, states.first + shown) && both++ == 0) {
        first = shown;
        reads = device;
      }
  if (both > 0)
    VLOG(
        "port %d: digital %d shows whether device %d is online, but inf/%s.inf has an input there "
        "(%d such): show it behind the inputs\n",
        commid + 1, states.first + first + 1, first + 1,
        port.devices[reads].m_szTemplateName.c_str(), both);
}

// An input that a template has forgotten moves those of the devices behind it.
void LogForgottenInputs(int commid, const MODBUSPORTPARAM& port) {
  const kit::StatusPoints& states = port.cycle.roll.status;
  if (!states.used() || states.port != commid) return;
  int inputs = 0;
  for (const MODBUSDEVDEF& device : port.devices) {
    const ModbusReplies& readers = *device.family->reply;
    if (readers.whole.read || readers.states.read != ModbusDiDataStandardProcess) return;
    inputs += device.di.count();
  }
  if (inputs > 0 && inputs < states.first)
    VLOG(
        "port %d: its line has %d digitals before its devices' states, its templates have %d "
        "inputs\n",
        commid + 1, states.first, inputs);
}

}  // namespace

void LogModbusSlips(int commid, const MODBUSPORTPARAM& port) {
  const SIO_PARAM_VELOX_DEF& line = *SioParam[commid].m_psVelox;
  if (SioParam[commid].MasterPort != commid) return;
  const bool forwards = line.PortType == PORT_FORWARDING;
  if (!forwards) LogInputsOnStates(commid, port);
  if (!forwards) LogForgottenInputs(commid, port);
  if (line.AiNum == 0) return;
  if (!forwards) LogFactorsOfFloats(commid, port);
  LogUnknownSetPoints(commid, port, forwards);
  if (!forwards) LogMovedSetPoints(commid, port);
}
