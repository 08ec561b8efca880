#include "drivers/protection/lrworksprotect/recordskept.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "driverkit/line/passed.h"
#include "driverkit/messages/protectmsg.h"

namespace {

constexpr std::size_t kMostBytes = 16 << 20;  // a long record has some of them
constexpr double kQuietSeconds = 1200;        // no relay pauses for so long

struct Part {
  explicit Part(const RTUMSG& message) {
    constexpr BYTE kContent = 1, kNames = 17;
    constexpr std::size_t kHeads = sizeof(PROTECTMSGHEAD) + sizeof(PROTECTCONTENTHEAD);
    const std::size_t size = std::min<std::size_t>(message.MsgLen, sizeof message.MsgData);
    if (size < kHeads) return;
    PROTECTCONTENTHEAD head;
    std::memcpy(&head, message.MsgData + sizeof(PROTECTMSGHEAD), sizeof head);
    if (head.uFuncCode != PROTECT_RECORD) return;
    relay = head.uAddr;
    ByteReader body(message.MsgData + kHeads, size - kHeads);
    const BYTE kind = body.u8();
    const BYTE place = body.u8();
    first = (place & kit::ProtectMessage::kFirst) != 0;
    last = (place & kit::ProtectMessage::kLast) != 0;
    body.skip(kind == kNames ? 2 : 1);  // a number, and how many names follow
    const kit::Bytes text = body.bytes(body.u8());
    if (!body.ok() || text.empty()) return;
    const std::string whole(text.begin(), text.end() - 1);
    const std::size_t dot = whole.rfind('.');
    const std::string type = dot != whole.npos ? whole.substr(dot) : "";
    config = type == ".cfg" || type == ".CFG";
    if (kind == kContent) file = whole;
    // Only the two files of a record that follows are announced by their types.
    if (kind == kContent || (kind == kNames && config)) name = whole.substr(0, dot);
  }

  DWORD relay = 0;
  std::string name, file;
  bool first = false, last = false, config = false;
};

}  // namespace

bool RecordsKept::isPart(const RTUMSG& message) { return !Part(message).name.empty(); }

bool RecordsKept::take(const RTUMSG& message, bool there) {
  const Part part(message);
  if (part.name.empty()) return false;
  DWORD port;
  std::memcpy(&port, message.MsgData + offsetof(PROTECTMSGHEAD, PortNumber), sizeof port);
  auto record = records_.end();  // the relay's last one
  for (auto one = records_.begin(); one != records_.end(); ++one)
    if (one->port == port && one->relay == part.relay) record = one;
  // The relay reads the same out once more: its files are announced again, or the first one begins.
  // A configuration of one frame has only a last one.
  const auto begins = [&] {
    if (record->ended || record->name != part.name) return true;
    if (part.file.empty()) return !record->firstFile.empty();
    return part.file == record->firstFile &&
           (part.first || (part.config && part.file != record->file));
  };
  if (record == records_.end() || begins()) {
    // Frames don't say where in their file they belong, so two of one name mustn't mix.
    const bool behind = record != records_.end() && record->ended && !record->hasLeft();
    if (record != records_.end() && !record->ended) records_.erase(record);  // it never will
    record = records_.insert(
        records_.end(), {.port = port, .relay = part.relay, .name = part.name, .again = behind});
  }
  if (record->firstFile.empty()) record->firstFile = part.file;
  record->file = part.file;
  record->ended = part.last && !part.config;
  record->moved = TimeEx2();
  const bool whole = record->bytes == 0 || !record->frames.empty();
  const auto* bytes = reinterpret_cast<const BYTE*>(&message);
  const std::size_t size = offsetof(RTUMSG, MsgData) + message.MsgLen;
  if (whole) record->frames.emplace_back(bytes, bytes + size);
  record->bytes += size;
  record->again |= !there;
  const bool again = record->again;
  makeRoom();
  return again;
}

void RecordsKept::take(RecordsKept& others) {
  others.beginAnew();
  records_.splice(records_.end(), others.records_);
}

void RecordsKept::beginAnew() {
  for (Record& record : records_) {
    record.again = true;
    record.sent = 0;
    record.end = 0;
  }
}

const std::vector<BYTE>* RecordsKept::next() {
  for (Record& record : records_) {
    if (!record.again || record.frames.empty()) continue;
    if (record.sent < record.frames.size()) return &record.frames[record.sent++];
    record.again = false;
  }
  return nullptr;
}

void RecordsKept::haveLeft(std::uint64_t given) {
  for (Record& record : records_)
    if (record.ended && record.end == 0 && record.hasLeft()) record.end = given;
}

void RecordsKept::forget(std::uint64_t heard) {
  std::erase_if(records_, [heard, now = TimeEx2()](const Record& record) {
    if (record.ended) return record.end != 0 && record.end <= heard;
    return record.hasLeft() && kit::Passed(now, record.moved, kQuietSeconds);
  });
}

// The oldest go. One that is still coming leaves like any other message from then on, but only on
// this connection.
void RecordsKept::makeRoom() {
  std::size_t all = 0;
  for (const Record& record : records_) all += record.frames.empty() ? 0 : record.bytes;
  for (auto record = records_.begin(); all > kMostBytes;) {
    all -= record->frames.empty() ? 0 : record->bytes;
    record->frames = {};
    record = record->ended ? records_.erase(record) : std::next(record);
  }
}
