#include "drivers/environment/reportline.h"

#include "base/debugtext.h"
#include "driverkit/line/passed.h"
#include "driverkit/setup/block.h"
#include "port/portqueue.h"

namespace environment {

using kit::Collector;

void ReportLine::receive(int commid, const BYTE* buf, int len,
                         const std::function<void(kit::Bytes frame)>& use) {
  if (connection_.forgetEnded(commid, collector_)) restart();
  const auto judge = [&](kit::Bytes frame) {
    const int size = static_cast<int>(frame.size());
    if (!framing_.sound(frame)) {
      if (counted_ == 0) {
        WatchDataPutDispBuf(commid, kWatchReceived, frame.data(), size);
        kit::CountBadFrame(commid, size);
      }
      counted_ = std::max(counted_, frame.size()) - 1;
      return Collector::kBad;
    }
    counted_ -= std::min(counted_, frame.size());
    kit::CountGoodFrame(commid, frame);
    kit::Answered(commid);
    if (use) use(frame);
    return Collector::kGood;
  };
  collector_.feed(
      buf, len, [&](kit::Bytes held) { return measure(commid, held); }, judge);
}

int ReportLine::measure(int commid, kit::Bytes held) {
  if (held[0] == framing_.first) {
    countNoise(commid);
    const int length = framing_.measure(held);
    if (length == Collector::kMore && held.size() < framing_.longest) return length;
    if (length > 0 && static_cast<std::size_t>(length) <= framing_.longest) return length;
  }
  if (counted_ > 0)
    --counted_;
  else if (framing_.mostNoise > 0)
    noise_.push_back(held[0]);
  if (noise_.size() > framing_.mostNoise) countNoise(commid);
  return Collector::kNoStart;
}

void ReportLine::countNoise(int commid) {
  if (noise_.empty()) return;
  const int size = static_cast<int>(noise_.size());
  WatchDataPutDispBuf(commid, kWatchReceived, noise_.data(), size);
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + size;
  noise_.clear();
}

void ReportLine::restart() {
  collector_.reset();
  noise_.clear();
  counted_ = 0;
}

void ReportLine::tick(int commid) {
  if (connection_.forgetEnded(commid, collector_)) restart();
}

void ReportLine::send(int commid, double now, const kit::SenderRules& rules) {
  kit::SendNext(commid, now, rules, [&](kit::Command& command, ByteWriter& line) {
    restart();
    line.bytes(command.frame);
  });
}

bool ReportCycle::due(double now) {
  if (!kit::Passed(now, last, seconds)) return false;
  last = now;
  return true;
}

bool MayReport(int commid) {
  return kit::Forwards(commid) && SioParam[commid].OpenFlag == kPortOpen && GetFendTxdFlag() > 0 &&
         CheckPollCmdBufEmpty(commid);
}

}  // namespace environment
