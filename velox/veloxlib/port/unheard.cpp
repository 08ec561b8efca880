#include "port/unheard.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/events.h"
#include "records/state.h"

namespace {

bool HasStream(int commid) {
  if (!IsPort(commid) || SioParam[commid].CommSock < 0) return false;
  const auto type = SioParam[commid].NetType;
  return type == NET_TCP_CLIENT || IsServer(type);
}

constexpr std::size_t kMostTogether = 16384;

struct KEPT_FRAME {
  std::vector<BYTE> bytes;
  std::uint64_t end = 0;
};
struct STREAM {
  std::deque<KEPT_FRAME> kept;
  std::uint64_t given = 0;  // bytes, since the connection began
  bool overrun = false;     // told, until nothing has been kept again
};
std::array<STREAM, kMaxPorts> Streams;

void ForgetHeardFrames(int commid) {
  STREAM& stream = Streams[commid];
  if (!stream.kept.empty() && UnheardBytes(SioParam[commid].CommSock) >= 0)
    ForgetHeard(stream.kept, HeardBytes(commid));
}

}  // namespace

int UnheardBytes(int sock) {
  int unheard = 0;
  return ::ioctl(sock, SIOCOUTQ, &unheard) == 0 ? unheard : -1;
}

// An orderly end would wait for the network, too.
void ResetWhenClosed(int commid, bool on) {
  const linger drop{.l_onoff = on, .l_linger = 0};
  if (HasStream(commid))
    ::setsockopt(SioParam[commid].CommSock, SOL_SOCKET, SO_LINGER, &drop, sizeof drop);
}

std::uint64_t GivenBytes(int commid) { return Streams[commid].given; }

std::uint64_t HeardBytes(int commid) {
  std::uint64_t heard = Streams[commid].given;
  for (const WR_DATA* frame = SioParam[commid].WriteData; frame != nullptr; frame = frame->Next)
    heard -= frame->MsgLen - static_cast<DWORD>(frame->PLen);
  return heard - static_cast<unsigned>(std::max(UnheardBytes(SioParam[commid].CommSock), 0));
}

bool HasUnheard(int commid) {
  return HasStream(commid) && UnheardBytes(SioParam[commid].CommSock) > 0;
}

bool DropUnheard(int commid) {
  if (!HasUnheard(commid)) return false;
  ResetWhenClosed(commid, true);
  CloseNetPort(commid, 0, 0, 0, "unheard", __LINE__);
  return true;
}

void KeepUntilHeard(int commid) {
  if (!HasStream(commid)) return;
  const WR_DATA* last = SioParam[commid].WriteData;
  while (last != nullptr && last->Next != nullptr) last = last->Next;
  STREAM& stream = Streams[commid];
  if (last != nullptr)
    stream.kept.push_back({{last->MsgData, last->MsgData + last->MsgLen}, stream.given});
}

bool SendLostAgain(int commid) {
  if (!IsPort(commid)) return false;
  ForgetHeardFrames(commid);
  STREAM& stream = Streams[commid];
  auto next = std::ranges::find(stream.kept, 0U, &KEPT_FRAME::end);
  if (next == stream.kept.end()) return false;
  // A pass writes one piece, and the peer's answers wait behind them all.
  std::vector<BYTE> piece;
  auto last = next;
  do {
    piece.insert(piece.end(), last->bytes.begin(), last->bytes.end());
    ++last;
  } while (last != stream.kept.end() && piece.size() + last->bytes.size() <= kMostTogether);
  std::uint64_t end = stream.given;
  if (SendDataToPort(commid, piece.data(), static_cast<int>(piece.size())) == 0) return false;
  for (; next != last; ++next) next->end = end += next->bytes.size();
  if (!HasStream(commid)) stream.kept.erase(stream.kept.begin(), last);  // nobody acknowledges them
  return true;
}

void KeepForNext(int commid, std::vector<BYTE> frame) {
  if (!IsPort(commid) || frame.empty()) return;
  STREAM& stream = Streams[commid];
  if (stream.kept.empty()) stream.overrun = false;
  if (stream.kept.size() >= kProvQueueSoes) {
    stream.kept.pop_front();
    if (!std::exchange(stream.overrun, true))
      VLOG("WARN(%04d): port%02d: nobody has taken %d messages, the oldest are lost.\n",
           ProcessId(), commid + 1, kProvQueueSoes);
  }
  stream.kept.push_back({std::move(frame)});
}

void ForgetKept(int commid) {
  if (IsPort(commid)) Streams[commid].kept.clear();
}

void MoveKept(int from, int to) {
  if (!IsPort(from) || !IsPort(to)) return;
  ForgetHeardFrames(from);
  for (KEPT_FRAME& frame : std::exchange(Streams[from].kept, {}))
    Streams[to].kept.push_back({std::move(frame.bytes)});
}

void NoteGiven(int commid, int bytes) { Streams[commid].given += static_cast<unsigned>(bytes); }

void NoteConnectionEnds(int commid) {
  ForgetHeardFrames(commid);
  Streams[commid].given = 0;
  for (KEPT_FRAME& frame : Streams[commid].kept) frame.end = 0;
}
