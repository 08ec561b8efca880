#include "driverkit/points/shares.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "point/tables.h"
#include "records/state.h"

namespace kit {
namespace {

std::vector<StateShare> shares[kMaxPorts];

bool Has(const StateShare& device, int point) {
  return point >= device.first && point - device.first < device.count;
}

constexpr int kNobody = -1, kSeveral = -2;

// Whose each digital is, from 0.
std::vector<int> OwnersOf(std::span<const StateShare> devices, int digitals) {
  std::vector<int> owners(digitals, kNobody);
  for (int device = -1; const StateShare& run : devices) {
    if (!run.more) ++device;
    for (int point = std::max(run.first, 0); point < digitals && Has(run, point); ++point)
      owners[point] = owners[point] == kNobody || owners[point] == device ? device : kSeveral;
  }
  return owners;
}

// Where the last device's digitals begin. It has all to the port's end, also the spare ones behind
// its own.
int FirstOfLast(const std::vector<int>& owners) {
  auto end = owners.end();
  while (end != owners.begin() && end[-1] == kNobody) --end;
  const int last = end != owners.begin() ? end[-1] : kNobody;
  while (end != owners.begin() && end[-1] == last) --end;
  return static_cast<int>(end - owners.begin());
}

bool HasShares(int commid) { return commid >= 0 && commid < kMaxPorts; }

}  // namespace

void SetStateShares(int commid, std::vector<StateShare> devices) {
  if (!HasShares(commid)) return;
  LogCommonStates(commid, devices);
  shares[commid] = std::move(devices);
}

void LogCommonStates(int commid, std::span<const StateShare> devices, const char* kind) {
  if (!IsVeloxPtr(commid) || SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return;
  const auto number = [&](std::size_t run) {
    return static_cast<int>(std::ranges::count(devices.first(run + 1), false, &StateShare::more));
  };
  for (std::size_t second = 1; second < devices.size(); ++second)
    for (std::size_t first = 0; first < second; ++first) {
      const int point = std::max(devices[first].first, devices[second].first);
      if (!Has(devices[first], point) || !Has(devices[second], point)) continue;
      if (number(first) == number(second)) continue;
      VLOG("port %d: devices %d and %d share %s %d\n", commid + 1, number(first), number(second),
           kind, point + 1);
      break;
    }
}

void LogStrayControls(int commid, std::span<const StateShare> devices,
                      const std::function<int(int control)>& deviceOf) {
  if (!IsVeloxPtr(commid) || SioParam[commid].MasterPort != commid) return;
  const SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
  if (port.PortType != PORT_COLLECTING || port.DiPtr == nullptr) return;
  const std::vector<int> owners = OwnersOf(devices, port.DiNum);
  std::vector<int> controls;
  for (int control = 0; control < port.YkYtNum; ++control) controls.push_back(deviceOf(control));

  const int end = std::min<int>(FirstOfLast(owners) + 1, port.DiNum);
  int strays = 0, first = 0, atHome = kNobody;
  for (int point = 0; point < end; ++point) {
    const DI_DEF& digital = DiTable(port)[point];
    if (digital.CtrlEnable == 0 || digital.ControlNo >= controls.size()) continue;
    const int device = controls[digital.ControlNo], other = owners[point];
    if (device == other) atHome = device;
    // Hosts and the tool go by the control's number. Where a device switches nothing, nobody takes
    // the control for its own. And behind its own controls a device's inputs may show the outputs
    // of another one that has no inputs.
    const bool served = digital.Prov[0].Enable != 0;
    if (device < 0 || other < 0 || device == other || !served ||
        !std::ranges::count(controls, other) ||
        (atHome == other && !std::ranges::count(owners, device)))
      continue;
    if (strays++ == 0) first = point;
  }
  if (strays == 0) return;
  const int control = DiTable(port)[first].ControlNo;
  VLOG(
      "port %d: control %d is device %d's, but digital %d, by which masters and clouds find it, is "
      "device %d's (%d such): change it only together with the masters' lines\n",
      commid + 1, control + 1, controls[control] + 1, first + 1, owners[first] + 1, strays);
}

std::span<const StateShare> StateSharesOf(int commid) {
  return HasShares(commid) ? shares[commid] : std::span<const StateShare>{};
}

}  // namespace kit
