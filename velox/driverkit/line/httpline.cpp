/*
 * Passes a port's bytes through an HTTP reader, hands on each message and books what was lost.
 * Both receive() and tick() first look for an ended connection, so that its last message is
 * finished and the reader emptied before new bytes go in. On a quiet line that stays open, only
 * tick() ends a message without a length.
 */
#include "driverkit/line/httpline.h"

#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/frame.h"
#include "driverkit/line/passed.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr double kQuiet = 0.5;  // seconds without a byte

}  // namespace

void HttpLine::receive(const BYTE* buf, int len) {
  forgetEnded();
  heard_ = TimeEx2();
  reader_.receive(Bytes(buf, len));
  while (const auto message = reader_.next()) deliver(*message);
  countLoss();
}

void HttpLine::tick(double now) {
  forgetEnded();
  if (reader_.openEnded() && Passed(now, heard_, kQuiet)) finish();
}

void HttpLine::forgetEnded() {
  const unsigned ended = EndedConnections(commid_);
  const bool another = std::exchange(ended_, ended) != ended;
  const bool wasOpen = std::exchange(open_, IsOpen(commid_));
  // The count of ended connections also shows one that closed and was replaced between two calls.
  // The first call only notes the state, as open_ starts false.
  if (!wasOpen || (open_ && !another)) return;
  // Before the reset, which would lose a message that only the end completes. The commands are
  // cleared last, so those that use_ may queue on this port for that message go too.
  finish();
  reader_.reset();
  ClearAllCmdFromPollCmdBuf(commid_);
  hasEnded_ = true;
}

void HttpLine::finish() {
  if (const auto message = reader_.finish()) deliver(*message);
  countLoss();
}

void HttpLine::deliver(const http::Message& message) {
  CountGoodFrame(commid_, BytesOf(message.raw));
  use_(message);
  Answered(commid_);
  // With DoubleChannelFlag set, a second port, numbered by SendHostPort less the offset, is marked
  // as alive too.
  const int shown = SioParam[commid_].SendHostPort - DsDedurizuvu.FendMsg.iPortOffset;
  if (SioParam[commid_].DoubleChannelFlag == 0 || !IsPort(shown)) return;
  SioParam[shown].Status = 1;
  SioParam[shown].dLineCommTime = TimeEx2();
}

void HttpLine::countLoss() {
  const http::Loss loss = reader_.takeLoss();
  SIO_PARAM_DEF& port = SioParam[commid_];
  port.ErrMsgNum = port.ErrMsgNum + loss.bytes;
  port.LostSyncCnt = port.LostSyncCnt + loss.syncs;
  if (!loss.shown.empty())
    WatchDataPutDispBuf(commid_, kWatchReceived, loss.shown.data(),
                        static_cast<int>(loss.shown.size()));
  if (loss.oversized > 0) Answered(commid_);
}

}  // namespace kit
