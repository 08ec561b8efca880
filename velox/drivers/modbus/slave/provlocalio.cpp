// A slave whose registers are the gateway's own inputs and outputs.
#include <algorithm>
#include <vector>

#include "base/log.h"
#include "base/time/xtime.h"
#include "device/localio.h"
#include "driverkit/devices/watch.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/slave/prov.h"

namespace {

enum REFUSAL { NO_CONTROL = 1, NO_OUTPUT = 2 };
constexpr int kShortestPulse = 10;  // ms; up to this one the output stays as it is set

// Outputs that go back to 0 by themselves. None stays on when the gateway stops in order.
struct PULSES {
  struct PULSE {
    int qm7310clite_do_n;
    double qm7310clite_do_exec_time;
    double qm7310clite_do_exec_delaytime;  // seconds
  };
  std::vector<PULSE> running;

  PULSES() = default;
  PULSES(const PULSES&) = delete;
  PULSES& operator=(const PULSES&) = delete;
  ~PULSES() {
    for (const PULSE& pulse : running) exec_do_set(pulse.qm7310clite_do_n, 0);
  }
  void forget(int output) {
    std::erase_if(running, [&](const PULSE& p) { return p.qm7310clite_do_n == output; });
  }
};

// Each range of addresses shows inputs or outputs, one a byte or eight.
struct RANGE {
  int first;
  bool outputs;
  int together;
};
constexpr RANGE kRanges[] = {{100, false, 1}, {200, true, 1}, {300, false, 8}, {400, true, 8}};

bool ReadState(const RANGE& range, int number, BYTE& state) {
  int status = 0;
  if ((range.outputs ? get_do_value : get_di_value)(number, &status) < 0) return false;
  state = status != 0 ? 1 : 0;
  return true;
}

// False when an address shows nothing.
bool ReadLocalIo(int address, int count, int inputs, int outputs, ByteWriter& data) {
  constexpr std::size_t kMostBytes = 250;
  for (int at = 0; at < count && data.size() < kMostBytes;) {
    const auto range = std::ranges::find_if(kRanges, [&](const RANGE& r) {
      return address + at >= r.first && address + at < r.first + (r.outputs ? outputs : inputs);
    });
    if (range == std::end(kRanges)) return false;
    const int number = address + at - range->first + 1;
    const int last = range->outputs ? outputs : inputs;
    BYTE byte = 0;
    for (int bit = 0; bit < range->together && number + bit <= last && at + bit < count; ++bit) {
      BYTE state = 0;
      if (!ReadState(*range, number + bit, state)) return false;
      byte = static_cast<BYTE>(byte | state << bit);
    }
    data.u8(byte);
    at += range->together;
  }
  return true;
}

}  // namespace

void ProvModbusProcessDiData_qm7310clite(const PROVREQUEST& request) {
  int inputs = 0, outputs = 0;
  get_di_num(&inputs);
  get_do_num(&outputs);
  BYTE room[256];
  ByteWriter data(room, sizeof room);
  if (inputs < 1 || outputs < 1 ||
      !ReadLocalIo(request.address(), request.count(), inputs, outputs, data)) {
    ProvModbusMakeErrorResponse(request, PROV_TOO_MANY);
    return;
  }
  ProvAnswer answer(request);
  answer.u8(request.function()).u8(static_cast<BYTE>(data.size())).bytes(data.data(), data.size());
  answer.send();
}

void ProvModbusYkYtProcess_qm7310clite(const PROVREQUEST& request) {
  int outputs = 0;
  get_do_num(&outputs);
  ConsolePrint("this device do_num is %d\n", outputs);
  if (outputs < 1) {
    ConsolePrint("WARN(%04d): 装置不存在do输出.\n", ProcessId());
    return ProvModbusYkYtResponsion(request, NO_OUTPUT);
  }
  const PROVCONTROL control = FindProvModbusYkYtIdx(request);
  if (!control) return ProvModbusYkYtResponsion(request, NO_CONTROL);
  const int output = control.number + 1;
  if (output > outputs) {
    ConsolePrint("WARN(%04d): 所遥控的点号不是转发遥控点.\n", ProcessId());
    return ProvModbusYkYtResponsion(request, NO_OUTPUT);
  }
  ConsolePrint("commid %d set do%d %d\n", request.commid + 1, output, control.operation());
  if (exec_do_set(output, control.close ? 1 : 0) < 0)
    return ProvModbusYkYtResponsion(request, NO_OUTPUT);
  PULSES& pulses = request.target().own<PULSES>();
  pulses.forget(output);
  const int delay = control.step->pause;
  if (control.close && delay > kShortestPulse) {
    ConsolePrint("set modbus qm7310clite do clear flag.after %dms\n", delay);
    pulses.running.push_back({output, TimeEx2(), delay / 1000.0});
  }
  ProvModbusYkYtResponsion(request, 0);
}

void ProvEndPulses(MODBUSPORTPARAM& port, double now) {
  for (MODBUSDEVDEF& device : port.devices) {
    if (device.family->code != kLocalIo) continue;
    std::erase_if(device.own<PULSES>().running, [&](const PULSES::PULSE& pulse) {
      return kit::Passed(now, pulse.qm7310clite_do_exec_time,
                         pulse.qm7310clite_do_exec_delaytime) &&
             exec_do_set(pulse.qm7310clite_do_n, 0) > 0;
    });
  }
}
