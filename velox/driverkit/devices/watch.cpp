#include "driverkit/devices/watch.h"

#include <climits>
#include <set>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/pairmemory.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr WORD kDeviceStates = 0x8314;
constexpr int kToolSessions = 6;

// Of all ports: each may show its devices among the points of another one.
std::set<const StatusPoints*>& AllStatusPoints() {
  static std::set<const StatusPoints*> all;
  return all;
}

// A digital that shows a device or a broker. Whoever sets one by hand does it a few times; a device
// whose input it is, too, turns it back with each reading.
struct ShownDigital {
  static constexpr int kAgainAndAgain = 20;
  static constexpr double kLongestPause = 3600;  // seconds

  int state = -1;  // as it was left
  int turns = 0;   // by others than those that show something there
  double turned = 0;

  // True once, when that is known.
  bool turnsAgain(int now) {
    if (state < 0 || now == state || turns == kAgainAndAgain) return false;
    if (Passed(TimeEx2(), std::exchange(turned, TimeEx2()), kLongestPause)) turns = 0;
    return ++turns == kAgainAndAgain;
  }
};

}  // namespace

bool DeviceWatch::expired(double now, double limit) {
  if (!believed) return false;
  const double silence = now - heard;
  if (silence > 2 * limit) {
    hear(now);
    return false;
  }
  if (silence <= limit) return false;
  believed = false;
  if (state == kOnline) {
    state = kSilent;
    silentSince = now;
  }
  return true;
}

bool DeviceWatch::retry(double now, double rest) {
  if (state != kSilent || !Passed(now, silentSince, rest)) return false;
  state = kUntried;
  silentSince = now;
  gone = true;
  return true;
}

void DeviceWatch::hear(double now) {
  constexpr double kLong = 60, kShortReturn = 60;         // seconds
  const double since = heard != 0 ? heard : longSilence;  // which began with the start
  if (now - since >= kLong) {
    if (since - longSilenceEnded > kShortReturn) longSilence = since;
    longSilenceEnded = now;
  }
  heard = now;
}

std::pair<double, double> DeviceWatch::lastSilence(double now) const {
  DeviceWatch then = *this;
  then.hear(now);  // the first word behind it may be in hand
  return {now - then.longSilence, now - then.longSilenceEnded};
}

StatusPoints::StatusPoints(int port, int first) : port(port), first(first) {
  AllStatusPoints().insert(this);
}

StatusPoints::~StatusPoints() { AllStatusPoints().erase(this); }

int StatusPoints::NextOn(int port, int from) {
  const int main = SioParam[port].MasterPort;
  int next = INT_MAX;
  for (const StatusPoints* points : AllStatusPoints())
    if (points->used() && IsVeloxPtr(points->port) && SioParam[points->port].MasterPort == main &&
        points->first >= from)
      next = std::min(next, points->first);
  return next;
}

StatusPoints StatusPoints::Read(Items& items) {
  StatusPoints points;
  points.port = items.next().number() - 1;
  points.first = items.next().number() - 1;
  return points;
}

bool StatusPoints::isKnown(int device) const {
  return !used() || IsValid(port, PNT_DI, first + device);
}

void StatusPoints::show(int device, bool online) const {
  if (!used()) return;
  const int at = first + device, before = isKnown(device) ? StateOf(port, at) : -1;
  if (before >= 0 && before == ShownStatus(port, at, online ? 1 : 0)) return;
  static thread_local DI_DEF point;
  point.DiState = 1;
  point.Status = online ? 1 : 0;
  const DAY_TIME now = LocalNow();
  point.DataValueTime = now;
  if (SetPntMsgSilent(port, at, &point, PNT_DI, PNT_STATUS) == 0) return;
  ShownDigital& shown = OfPair<ShownDigital>(port, at);
  if (before >= 0 && shown.turnsAgain(before))
    VLOG(
        "port %d: digital %d shows who is online (\"%d,%d\" in protocolbegin), but a device writes "
        "it, too\n",
        port + 1, at + 1, port + 1, first + 1);
  shown.state = StateOf(port, at);
}

void StateReport::Send(int commid, const BYTE* states, int count) {
  if (count == 0) return;
  for (int session = 0; session < kToolSessions; ++session)
    FillUdpSetBuf(static_cast<BYTE>(commid), kDeviceStates, states, count, session, 0);
  FillUdpSetBuf(static_cast<BYTE>(commid), kDeviceStates, states, count, 0, 1);
}

}  // namespace kit
