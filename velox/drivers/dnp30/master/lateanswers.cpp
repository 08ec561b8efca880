// Which request a response answers. Behind a link that has been silent for longer than the port
// waits all comes at once: the answer, those to the request's copies, and to what was given up. If
// each let the next request leave, every confirmation would follow the next read, and the
// outstation would tell its events anew. So new requests wait until the last one is answered.
#include <algorithm>

#include "base/time/xtime.h"
#include "drivers/dnp30/master/master.h"
#include "records/state.h"

namespace {

constexpr double kLongest = 6;  // answer times of the port that an answer takes at most

double AnswerTime(int commid) { return SioParam[commid].m_psVelox->RetryTime; }

// Answer times that a slow outstation has besides the usual one.
int MoreWaits(int commid, const DNP30DEVPARAM& device) {
  return 2 * static_cast<int>(std::min(kLongest / 2, device.m_dTakes / AnswerTime(commid)));
}

}  // namespace

void Dnp30Asked(int commid, DNP30DEVPARAM& device, BYTE sequence, kit::Command& command) {
  if (device.m_bOwnSequence) return;
  if (!command.repeat) command.waits = std::max(command.waits, 1) + MoreWaits(commid, device);
  device.m_iAwaited = sequence;
  if (device.m_open.size() == device.m_requested.size()) device.m_open.pop_front();
  device.m_open.push_back({sequence, TimeEx2()});
}

bool Dnp30IsLate(int commid, DNP30DEVPARAM& device, BYTE sequence) {
  auto& open = device.m_open;
  const auto its = std::ranges::find(open, sequence, &DNP30DEVPARAM::OPEN::sequence);
  const bool known = its != open.end();
  const double took = known ? TimeEx2() - its->left : 0;
  const bool possible = known && took <= kLongest * AnswerTime(commid);
  const bool late = sequence != device.m_iAwaited;
  // Nobody has asked with that one, or so long ago that it can't be the answer.
  if (late && !possible && device.m_iAwaited >= 0) {
    device.m_bOwnSequence = true;
    device.m_iAwaited = -1;
    device.m_dTakes = 0;
    open.clear();
  }
  if (!known || device.m_bOwnSequence) return false;
  open.erase(open.begin(), its + 1);  // it has answered all before, or never will
  if (!late) device.m_iAwaited = -1;
  // With copies open nobody knows which one it has answered.
  if (possible && (late || open.empty())) device.m_dTakes = took;
  return late;
}

void Dnp30AwaitAnswers(int commid, DNP30PORTPARAM& port, const DNP30DEVPARAM& device) {
  double seconds = 0;
  if (device.m_iAwaited >= 0)
    seconds = AnswerTime(commid) * (1 + MoreWaits(commid, device));
  else if (!device.m_open.empty())  // copies, which may have been lost
    seconds = std::min(AnswerTime(commid), 2 * device.m_dTakes);
  port.m_iALWaiting = std::max(port.m_iALWaiting, static_cast<int>(kit::Period::TicksOf(seconds)));
}
