// Which request a response answers. Behind a link that has been silent for longer than the port
// waits all comes at once: the answer, those to the request's copies, and to what was given up. If
// each let the next request leave, every confirmation would follow the next read, and the
// outstation would tell its events anew. So new requests wait until the last one is answered.
#include <algorithm>
#include <utility>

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
  device.m_iAwaited = sequence;
  if (device.m_bOwnSequence) return;
  if (!command.repeat) command.waits = std::max(command.waits, 1) + MoreWaits(commid, device);
  if (device.m_open.size() == device.m_requested.size()) device.m_open.pop_front();
  device.m_open.push_back({sequence, TimeEx2()});
}

bool Dnp30IsLate(int commid, DNP30DEVPARAM& device, BYTE sequence) {
  auto& open = device.m_open;
  const double now = TimeEx2(), longest = kLongest * AnswerTime(commid);
  const double before = std::exchange(device.m_dAnswered, now);
  const auto its = std::ranges::find(open, sequence, &DNP30DEVPARAM::OPEN::sequence);
  const bool known = its != open.end();
  const bool late = sequence != device.m_iAwaited;
  // The outstation counts by itself: nobody has asked with that one. Or it was open when the last
  // answer came, and nothing has followed that for so long: a link that had been silent would have
  // brought both at once.
  if (late && device.m_iAwaited >= 0 &&
      (!known || (its->left < before && now - before > longest))) {
    device.m_bOwnSequence = true;
    device.m_dTakes = 0;
    open.clear();
    return false;
  }
  if (!late) {
    device.m_iAwaited = -1;
    device.m_bOwnSequence = false;
  }
  if (!known) return false;
  const double took = now - its->left;
  open.erase(open.begin(), its + 1);  // it has answered all before, or never will
  // With copies open nobody knows which one it has answered.
  if (took <= longest && (late || open.empty())) device.m_dTakes = took;
  return late;
}

void Dnp30AwaitAnswers(int commid, DNP30PORTPARAM& port, const DNP30DEVPARAM& device) {
  const DNP30DEVPARAM& asked = port.m_pDevParam[port.m_iAsked];
  // What outstations report by themselves doesn't prolong the wait: some never stop.
  double until = 0;
  if (asked.m_iAwaited >= 0 && !asked.m_open.empty())
    until = std::max({asked.m_open.back().left, asked.m_dAnswered, device.m_dAnswered}) +
            AnswerTime(commid) * (1 + MoreWaits(commid, asked));
  else if (!device.m_open.empty())  // copies, which may have been lost
    until = device.m_dAnswered + std::min(AnswerTime(commid), 2 * device.m_dTakes);
  const int ticks = static_cast<int>(kit::Period::TicksOf(until - TimeEx2()));
  port.m_iALWaiting = std::max(port.m_iALWaiting, ticks);
}
