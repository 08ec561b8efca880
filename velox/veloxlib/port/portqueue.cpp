// What waits at a port: bytes that came in, commands that are to be polled with, and
// frames on their way out. Drivers see only these queues; the I/O pass empties and
// fills them on the other side.
#include "port/portqueue.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "port/silence.h"
#include "port/unheard.h"
#include "records/state.h"

namespace {

// Keeps byte rings and a linked list of outgoing frames for each port. PutPollCmdToBuf packs a
// command into the poll ring of its type; SendCmdFormPollCmdBuf copies the head command out, gives
// it to AddNode and leaves the entry in its ring until an answer, the last retry or its urgent
// type removes it. LastGetCmdBuf ties these steps together, as it names the ring that a repeat or
// a removal refers to, so fetching has to come before clearing. DelNode frees the frames from the
// front of the list. The history file is independent of both.
constexpr int kMaxWaitingFrames = 100;  // one more may still be queued
constexpr int kUrgent = 2;              // the poll buffer whose commands await no answer

// An entry of a poll buffer, big-endian: [4 entry length][4 peer port][2 wait][command].
// The length counts what follows the peer port, and 4 bytes more.
constexpr int kEntryHead = 8;
constexpr int kWaitBytes = 2;
// A command of 6 bytes takes 16 in the ring; its length field holds 12, to which readers add 4.
constexpr int kEntryOverhead = kEntryHead + kWaitBytes;
constexpr int kSmallestCommand = 3;

constexpr int kHistoryLimit = 250000;

// A BufSize outside 1 to kRingBytes counts as kRingBytes, so the modulo has no zero divisor and no
// index goes beyond that size.
int Capacity(const DATA_BUF& ring) {
  return ring.BufSize > 0 && ring.BufSize <= kRingBytes ? ring.BufSize : kRingBytes;
}

// Reads without consuming, in two pieces where the data wraps: with capacity 100, Front 90 and
// from 5, twenty bytes come as 5 from index 95 and 15 from index 0. The caller must see to it that
// from + len stays within MsgCnt; nothing tests it here.
void CopyOut(const DATA_BUF& ring, int from, void* to, int len) {
  const int capacity = Capacity(ring);
  const int start = (ring.Front + from) % capacity;
  const int first = std::min(len, capacity - start);
  std::memcpy(to, ring.MsgData + start, static_cast<std::size_t>(first));
  std::memcpy(static_cast<BYTE*>(to) + first, ring.MsgData, static_cast<std::size_t>(len - first));
}

void Drop(DATA_BUF& ring, int len) {
  // The unary plus makes a temporary, so std::min binds its reference to that and not to the
  // field.
  ring.MsgCnt -= std::min<int>(len, +ring.MsgCnt);
  ring.Front = (ring.Front + len) % Capacity(ring);
  if (ring.MsgCnt <= 0) ring.MsgCnt = ring.Front = ring.Rear = 0;
}

SIO_PARAM_VELOX_DEF* Velox(int commid) {
  return IsVeloxPtr(commid) ? SioParam[commid].m_psVelox : nullptr;
}

struct HeadEntry {
  int size = 0;  // with its header; 0 when the buffer has no entry
  int peer = 0;
};

// A buffer that can't hold an entry, or whose head makes no sense, is emptied.
HeadEntry LookAtHead(DATA_BUF& ring) {
  if (ring.MsgCnt >= kEntryOverhead) {
    BYTE head[kEntryHead];
    CopyOut(ring, 0, head, sizeof head);
    ByteReader in(head, sizeof head);
    const std::uint32_t length = in.u32be();
    const int peer = static_cast<int>(in.u32be());
    // The least length is 6, an entry with an empty command. The most is what the ring holds: with
    // 40 bytes held, 36 passes and 37 does not.
    if (length >= kEntryOverhead - 4 && length <= static_cast<std::uint32_t>(ring.MsgCnt - 4))
      return {static_cast<int>(length) + 4, peer};
  }
  // Entries carry no mark to find the next one by, so behind a wrong length nothing can be read.
  // Zeroing the count is enough, since PutDataToBuf then resets Front and Rear.
  ring.MsgCnt = 0;
  return {};
}

// Copies the wait and the command at the head of one buffer. A command that the caller
// has no room for could only leave in part, which no device may see: it goes, and the
// next one is looked at.
int CopyHeadCommand(int commid, int type, void* buf, int len, int* peercommid) {
  // Callers have already tested m_psVelox and the range of type.
  DATA_BUF& ring = SioParam[commid].m_psVelox->PollCmd[type];
  for (HeadEntry entry = LookAtHead(ring); entry.size != 0; entry = LookAtHead(ring)) {
    // The wait stays in front of the command and is counted: an entry of 16 bytes yields 8, two
    // for the wait and six for the command.
    const int copied = entry.size - kEntryHead;
    if (copied <= len) {
      CopyOut(ring, kEntryHead, buf, copied);
      *peercommid = entry.peer;
      return copied;
    }
    VLOG("GetCmdFormPollCmdBuf: commid=%d, a command of %d bytes is dropped, room=%d.\n",
         commid + 1, copied - kWaitBytes, len);
    Drop(ring, entry.size);
  }
  return 0;
}

// Until `use` gives true for one: where it begins, and its size.
template <class Use>
bool EachCommand(const DATA_BUF& ring, Use&& use) {
  // Here `at` counts from Front and is no index into MsgData, so it stays valid only while the
  // ring is unchanged or is overwritten in place.
  for (int at = 0; at + kEntryOverhead <= ring.MsgCnt;) {
    BYTE head[4];
    CopyOut(ring, at, head, sizeof head);
    const auto size = static_cast<int>(ByteReader(head, sizeof head).u32be()) + 4;
    // The start of the next entry depends on this size, so a senseless one ends the walk, with the
    // same false as when nothing matched.
    if (size <= kEntryOverhead || size > ring.MsgCnt - at) return false;
    if (use(at + kEntryOverhead, size - kEntryOverhead)) return true;
    at += size;
  }
  return false;
}

// A command of the single byte 0x05 gives 0x0500, as the missing byte stays zero.
WORD TagOf(const DATA_BUF& ring, int at, int size) {
  BYTE tag[2] = {};
  CopyOut(ring, at, tag, std::min<int>(size, sizeof tag));
  return ByteReader(tag, sizeof tag).u16be();
}

// True while the head of this ring has been sent or is due for a repeat. It must then be neither
// changed nor moved, because ClearCmdFormPollCmdBuf later removes whatever stands at the head.
bool IsFirstOnLine(const SIO_PARAM_VELOX_DEF& velox, int type) {
  return (velox.SendCmdFlag != 0 || velox.ReSendCmdFlag != 0) && velox.LastGetCmdBuf == type;
}

std::string HistoryFile(int commid) {
  char name[64];
  std::snprintf(name, sizeof name, paths::kHistory, commid + 1);
  return FilePath(name);
}

}  // namespace

// Takes a message whole or not at all, so a ring is not left with part of an entry; 0 means
// refused.
int PutDataToBuf(DATA_BUF* buf, const void* msg, int len) {
  if (buf == nullptr || msg == nullptr || len <= 0) return 0;
  const int capacity = Capacity(*buf);
  if (buf->MsgCnt <= 0) buf->MsgCnt = buf->Front = buf->Rear = 0;
  if (capacity - buf->MsgCnt < len) {
    ConsolePrint("TIP_(%04d): PutDataToBuf %d-%d<%d.\n", ProcessId(), capacity, buf->MsgCnt, len);
    return 0;
  }
  // A write that ends exactly at the end leaves Rear equal to the capacity: 10 bytes from index 90
  // of 100 give Rear 100, which is index 0 for the next write.
  const int start = buf->Rear >= capacity ? 0 : buf->Rear;
  const int first = std::min(len, capacity - start);
  std::memcpy(buf->MsgData + start, msg, static_cast<std::size_t>(first));
  std::memcpy(buf->MsgData, static_cast<const BYTE*>(msg) + first,
              static_cast<std::size_t>(len - first));
  buf->Rear = first < len ? len - first : start + len;
  buf->MsgCnt += len;
  return len;
}

// With clrflag 0 the bytes stay and the next call returns them again. Asking for 20 when 8 are
// held returns 8.
int GetDataFormBuf(DATA_BUF* databuf, void* buf, int len, int clrflag) {
  if (databuf == nullptr || buf == nullptr || len <= 0) return 0;
  *static_cast<BYTE*>(buf) = 0;
  if (databuf->MsgCnt <= 0) return 0;
  if (databuf->MsgCnt < len) {
    ConsolePrint("TIP_(%04d): GetDataFormBuf %d data, but reallen=%d\n", ProcessId(), len,
                 databuf->MsgCnt);
    len = databuf->MsgCnt;
  }
  CopyOut(*databuf, 0, buf, len);
  if (clrflag) Drop(*databuf, len);
  return len;
}

// The peer number is stored with the command and handed back when it is fetched. The wait is how
// long sending pauses after this command.
BOOL PutPollCmdToBuf(int commid, int type, WORD wait, const void* buf, int len, int peercommid) {
  if (!IsPort(commid)) {
    ConsolePrint("TIP_(%04d): commid=%d, PutPollCmdToBuf is fail().\n", ProcessId(), commid + 1);
    return FALSE;
  }
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || buf == nullptr || len <= 0 || type < 0 || type > kUrgent) return FALSE;

  BYTE entry[kRingBytes + kEntryOverhead];
  len = std::min(len, kRingBytes);  // the ring refuses what is longer than it can hold
  ByteWriter out(entry, sizeof entry);
  out.u32be(static_cast<DWORD>(len + kEntryOverhead - 4)).u32be(static_cast<DWORD>(peercommid));
  out.u16be(wait).bytes(buf, static_cast<std::size_t>(len));
  if (PutDataToBuf(&velox->PollCmd[type], entry, len + kEntryOverhead) == 0) {
    VLOG("PutPollCmdToBuf: commid=%d, PutPollCmdToBuf is fail.\n", commid + 1);
    return FALSE;
  }
  return TRUE;
}

// Overwrites in place the first command of equal length that agrees in its first `key` bytes, so
// it keeps its turn, peer and wait. With key 4 and len 8, the last 4 bytes may differ. False means
// that nothing was changed.
bool ReplaceWaitingCmd(int commid, int type, const void* buf, int len, int key) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || buf == nullptr || type < 0 || type > kUrgent) return false;
  DATA_BUF& ring = velox->PollCmd[type];
  bool onLine = IsFirstOnLine(*velox, type);
  BYTE held[kRingBytes];
  return EachCommand(ring, [&](int at, int size) {
    // The exchange lets the flag count for the first entry alone: the command on the line is
    // passed over, those behind it are compared.
    if (std::exchange(onLine, false) || size != len) return false;
    CopyOut(ring, at, held, len);
    if (std::memcmp(held, buf, static_cast<std::size_t>(std::min(key, len))) != 0) return false;
    const int capacity = Capacity(ring);
    for (int i = 0; i < len; ++i)
      ring.MsgData[(ring.Front + at + i) % capacity] = static_cast<const BYTE*>(buf)[i];
    return true;
  });
}

// Lists tags in queue order, repeated ones too, and includes a head that is already on the line.
std::vector<WORD> TagsOfCmds(int commid, int type) {
  std::vector<WORD> tags;
  const SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || type < 0 || type > kUrgent) return tags;
  const DATA_BUF& ring = velox->PollCmd[type];
  EachCommand(ring, [&](int at, int size) {
    tags.push_back(TagOf(ring, at, size));
    return false;
  });
  return tags;
}

// The span points into a local buffer that the next entry overwrites, so isSuch must not keep it.
bool HoldsCmd(int commid, int type, const std::function<bool(std::span<const BYTE> cmd)>& isSuch) {
  const SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || type < 0 || type > kUrgent) return false;
  const DATA_BUF& ring = velox->PollCmd[type];
  BYTE held[kRingBytes];
  return EachCommand(ring, [&](int at, int size) {
    CopyOut(ring, at, held, size);
    return isSuch({held, static_cast<std::size_t>(size)});
  });
}

// Moves the commands with this tag behind the others and keeps the order within both groups. Tags
// A B A C become B C A A for tag A, or A B C A if the first A is on the line.
void PutCmdsLast(int commid, int type, WORD tag) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || type < 0 || type > kUrgent) return;
  DATA_BUF& ring = velox->PollCmd[type];
  bool onLine = IsFirstOnLine(*velox, type);
  std::vector<BYTE> all, last;
  EachCommand(ring, [&](int at, int size) {
    const bool moves = !std::exchange(onLine, false) && TagOf(ring, at, size) == tag;
    std::vector<BYTE>& part = moves ? last : all;
    const std::size_t held = part.size();
    part.resize(held + static_cast<std::size_t>(kEntryOverhead + size));
    CopyOut(ring, at - kEntryOverhead, part.data() + held, kEntryOverhead + size);
    return false;
  });
  all.insert(all.end(), last.begin(), last.end());
  // A smaller total means that the walk stopped at a bad entry; writing back would then lose the
  // bytes behind it.
  if (last.empty() || std::ssize(all) != ring.MsgCnt) return;
  ring.MsgCnt = 0;
  PutDataToBuf(&ring, all.data(), static_cast<int>(all.size()));
}

// Makes several puts succeed or fail as one: if `put` gives false, what it appended to this ring
// is cut off again. It must only append there, since bytes it took out would not come back.
bool PutTogether(int commid, int type, const std::function<bool()>& put) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || type < 0 || type > kUrgent) return false;
  DATA_BUF& ring = velox->PollCmd[type];
  const int held = std::max<int>(+ring.MsgCnt, 0);
  if (put()) return true;
  ring.MsgCnt = held;
  // With Front 90, 30 bytes held and capacity 100, Rear returns to 20.
  ring.Rear = (ring.Front + held) % Capacity(ring);
  return false;
}

// Higher types go first, and `highest` can shut out the upper ones: 1 leaves the urgent ring
// alone. The entry remains in its ring until it is cleared.
int GetCmdFormPollCmdBuf(int commid, void* buf, int len, int* peercommid, int highest) {
  int nobody;
  if (peercommid == nullptr) peercommid = &nobody;
  *peercommid = 0;
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || buf == nullptr) return 0;
  for (int type = std::min(highest, kUrgent); type >= 0; --type) {
    if (const int copied = CopyHeadCommand(commid, type, buf, len, peercommid)) {
      velox->LastGetCmdBuf = static_cast<BYTE>(type);
      return copied;
    }
  }
  return 0;
}

// Returns to the ring of the last fetch, so that a more urgent command queued meanwhile isn't
// taken for the one to repeat.
int ReGetCmdFormPollCmdBuf(int commid, void* buf, int len, int* peercommid) {
  int nobody;
  if (peercommid == nullptr) peercommid = &nobody;
  *peercommid = 0;
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || buf == nullptr || velox->LastGetCmdBuf > kUrgent) return 0;
  SioParam[commid].LostSyncCnt += 1;
  return CopyHeadCommand(commid, velox->LastGetCmdBuf, buf, len, peercommid);
}

bool HasSeveralCmds(int commid, int type) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr || type < 0 || type > kUrgent) return false;
  DATA_BUF& ring = velox->PollCmd[type];
  const HeadEntry entry = LookAtHead(ring);
  return entry.size != 0 && ring.MsgCnt > entry.size;
}

// Call it once for each fetched command. The reset sets LastGetCmdBuf to 0, so a second call would
// remove the head of ring 0.
void ClearCmdFormPollCmdBuf(int commid) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr) return;
  if (velox->LastGetCmdBuf <= kUrgent) {
    DATA_BUF& ring = velox->PollCmd[velox->LastGetCmdBuf];
    if (const HeadEntry entry = LookAtHead(ring); entry.size != 0) Drop(ring, entry.size);
  }
  ClearCmdAllFlag(commid);
}

void ClearCmdFormPollCmdBufEx(int commid, const char*, int) { ClearCmdFormPollCmdBuf(commid); }

// Back to idle, so the next pass fetches afresh instead of repeating. It also ends a running
// forced pause.
void ClearCmdAllFlag(int commid) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr) return;
  velox->RetryCnt = 0;
  velox->RetryTimeCnt = TimeEx2();
  velox->ForceWaitFlag = 0;
  velox->ReSendCmdFlag = 0;
  velox->SendCmdFlag = 0;
  velox->RevCmdFlag = 0;
  velox->LastGetCmdBuf = 0;
}

void ClearAllCmdFromPollCmdBuf(int commid) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr) return;
  for (DATA_BUF& ring : velox->PollCmd) ring.MsgCnt = 0;
  ClearCmdAllFlag(commid);
}

// A port without poll rings gives FALSE, although its data length is 0.
BOOL CheckPollCmdBufEmpty(int commid) {
  return Velox(commid) != nullptr && GetPollCmdBufDataLen(commid) == 0;
}

// Counts bytes with entry overhead, not commands: one command of 6 bytes adds 16, also while it is
// on the line.
int GetPollCmdBufDataLen(int commid) {
  const SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr) return 0;
  int held = 0;
  for (const DATA_BUF& ring : velox->PollCmd) held += std::max<int>(+ring.MsgCnt, 0);
  return held;
}

// One step of polling, which gives out at most one command per call. A command stays current while
// SendCmdFlag is 1, until RevCmdFlag reports an answer or its retries run out.
void SendCmdFormPollCmdBuf(int commid, int) {
  SIO_PARAM_VELOX_DEF* velox = Velox(commid);
  if (velox == nullptr) return;
  const double now = TimeEx2();
  const auto within = [now](double since, double length) { return now - since < length; };

  // The pause holds back everything, even the clearing of a command that has been answered.
  if (velox->ForceWaitFlag == 1 && within(velox->ForceWaitCnt, velox->ForceWaittime)) return;
  velox->ForceWaitFlag = 0;

  if (velox->SendCmdFlag == 1) {
    if (velox->RevCmdFlag == 1) {
      ClearCmdFormPollCmdBuf(commid);
    } else {
      if (within(velox->RetryTimeCnt, velox->RetryTime)) return;
      velox->RetryCnt += 1;
      velox->RetryTimeCnt = now;
      SioParam[commid].LostSyncCnt += 1;
      // With Retry 2 a command goes out three times: the first and second timeouts repeat it, the
      // third drops it.
      if (velox->RetryCnt > velox->Retry) {
        ClearCmdFormPollCmdBuf(commid);
      } else {
        velox->SendCmdFlag = 0;
        velox->RevCmdFlag = 0;
        // Raised as SendCmdFlag falls, so IsFirstOnLine stays true and the head can't be altered
        // if WaitTime delays the repeat to a later call.
        velox->ReSendCmdFlag = 1;
      }
    }
  }

  // Spaces repeats as well as new commands; a value up to 0.001 means no spacing.
  if (velox->WaitTime > 0.001 && within(velox->WaitTimeCnt, velox->WaitTime)) return;
  velox->WaitTimeCnt = now;

  BYTE command[kRingBytes];
  int peer = 0;
  const int got = velox->ReSendCmdFlag
                      ? ReGetCmdFormPollCmdBuf(commid, command, sizeof command, &peer)
                      : GetCmdFormPollCmdBuf(commid, command, sizeof command, &peer);
  // Empty rings come this way too, with got 0; then only the flags are reset.
  if (got < kWaitBytes + kSmallestCommand) {
    ClearCmdFormPollCmdBuf(commid);  // what can't be sent would stay at the head for ever
    return;
  }
  // A refused frame counts as sent: a control must not leave minutes later, when the
  // line is back or sending is allowed again.
  AddNode(commid, command + kWaitBytes, got - kWaitBytes);

  const int wait = ByteReader(command, kWaitBytes).u16be();
  velox->ReSendCmdFlag = 0;
  velox->SendCmdFlag = 1;
  velox->RevCmdFlag = 0;
  velox->RetryTimeCnt = TimeEx2();
  // The pause runs from the start of this pass; a wait of 250 becomes 0.25.
  velox->ForceWaitCnt = now;
  velox->ForceWaittime = wait / 1000.0;
  if (velox->LastGetCmdBuf == kUrgent) ClearCmdFormPollCmdBuf(commid);
  // Must follow the clearing of an urgent command, which resets this flag and would cancel the
  // pause.
  if (wait != 0) velox->ForceWaitFlag = 1;
}

int SendDataToPort(int commid, const void* buf, int len) {
  if (!IsPort(commid) || !IsSendDatatoPort(commid)) return 0;
  const int taken = AddNode(commid, buf, len);
  const SIO_PARAM_VELOX_DEF* velox = SioParam[commid].m_psVelox;
  // Noted only while a polled command still lacks its answer. Polled commands themselves go
  // straight to AddNode and skip this function.
  if (taken != 0 && velox != nullptr && velox->SendCmdFlag != 0 && velox->RevCmdFlag == 0)
    NoteRequest(commid);
  return taken;
}

// Copies the bytes into a frame at the end of the list, so the caller keeps its buffer. Returns
// len, or 0 if the frame was refused.
int AddNode(int commid, const void* buf, int len) {
  if (!IsPort(commid)) return 0;
  SIO_PARAM_DEF& port = SioParam[commid];
  if (StopSend != 0 || port.OpenFlag != kPortOpen || port.iWriteDataNo > kMaxWaitingFrames)
    return 0;
  if (buf == nullptr || len <= 0) {
    ConsolePrint("TIP_(%04d): AddNode (commid = %d) buf is empty or invalid(len=%d)\n", ProcessId(),
                 commid, len);
    return 0;
  }
  WatchDataPutDispBuf(commid, kWatchSent, buf, len);

  WR_DATA* last = port.WriteData;
  while (last != nullptr && last->Next != nullptr) last = last->Next;
  const std::size_t total = offsetof(WR_DATA, MsgData) + static_cast<std::size_t>(len);
  // Header and bytes share one block, so a single free releases both. The block is at least a
  // whole WR_DATA, however short the frame.
  auto* frame = static_cast<WR_DATA*>(std::malloc(std::max(total, sizeof(WR_DATA))));
  if (frame == nullptr) {
    ConsolePrint("TIP_(%04d): AddNode (commid = %d) memory malloc error%d(len=%d, totallen=%d)\n",
                 ProcessId(), commid, last == nullptr ? 1 : 3, len, static_cast<int>(total));
    return 0;
  }
  frame->MsgLen = static_cast<DWORD>(len);
  frame->PLen = 0;
  frame->Next = nullptr;
  std::memcpy(frame->MsgData, buf, static_cast<std::size_t>(len));
  if (last == nullptr)
    port.WriteData = frame;
  else
    last->Next = frame;
  port.SendCharNum += static_cast<std::uint64_t>(len);
  port.iWriteDataNo += 1;
  NoteGiven(commid, len);
  return len;
}

void DelNode(int commid) {
  if (commid < 0 || commid >= kMaxPorts) return;
  SIO_PARAM_DEF& port = SioParam[commid];
  WR_DATA* head = port.WriteData;
  if (head == nullptr) return;
  port.WriteData = head->Next;
  port.iWriteDataNo -= 1;
  std::free(head);
}

// Tests the range itself because the loop condition indexes SioParam before DelNode can check.
void PortWriteDataFree(int commid) {
  if (commid < 0 || commid >= kMaxPorts) return;
  while (SioParam[commid].WriteData != nullptr) DelNode(commid);
}

int PutDataToFile(int commid, const void* msg, int len) {
  if (msg == nullptr || len <= 0) return 0;
  const std::string name = HistoryFile(commid);
  File file(std::fopen(name.c_str(), "ab"));
  if (file == nullptr) {
    ::mkdir(name.substr(0, name.rfind('/')).c_str(), 0755);
    file.reset(std::fopen(name.c_str(), "ab"));
  }
  if (file == nullptr) {
    VLOG("PutDataToFile: open szFileName = %s failure, errstring = %s\n", name.c_str(),
         std::strerror(errno));
    return 0;
  }
  // A file opened for appending need not report its end as the position before the first write.
  std::fseek(file.get(), 0, SEEK_END);
  // Tested before writing, so a file of 249999 bytes still takes a whole record and may end above
  // the limit.
  if (std::ftell(file.get()) >= kHistoryLimit) return 0;
  std::size_t written = std::fwrite(msg, 1, static_cast<std::size_t>(len), file.get());
  written += std::fputc('\n', file.get()) == '\n' ? 1 : 0;
  if (std::fflush(file.get()) != 0 || written != static_cast<std::size_t>(len) + 1)
    VLOG("PutDataToFile: fwrite szFileName = %s failure, errstring = %s, iRealLen = %d, len = %d",
         name.c_str(), std::strerror(errno), static_cast<int>(written), len);
  // Counts the added newline: 10 bytes written in full return 11.
  return static_cast<int>(written);
}

int GetDataFormFile(int commid, void* buf, int maxlen, int startpos) {
  if (buf == nullptr || maxlen <= 0 || startpos < 0) return 0;
  const std::string name = HistoryFile(commid);
  File file(std::fopen(name.c_str(), "rb"));
  if (file == nullptr) return 0;
  std::fseek(file.get(), 0, SEEK_END);
  const long size = std::ftell(file.get());
  std::fseek(file.get(), startpos, SEEK_SET);
  const std::size_t got = std::fread(buf, 1, static_cast<std::size_t>(maxlen), file.get());
  // Reading up to the end deletes the file. With 1000 bytes and maxlen 400, starts at 0, 400 and
  // 800 return 400, 400 and 200, and the third call removes it. A start beyond the end returns 0
  // and removes it too, so read forward and keep each part.
  if (startpos + static_cast<long>(got) >= size && std::remove(name.c_str()) != 0)
    ConsolePrint("GetDataFormFile: remove file %s failed\n", name.c_str());
  return static_cast<int>(got);
}
