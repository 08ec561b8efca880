// Where the numbers stand in protection messages. The link speaks big-endian, everything
// behind it the machine's own order.
#include <algorithm>
#include <bit>
#include <cstring>

#include "driverkit/messages/protectmsg.h"

namespace {

// How a message continues behind its content head. A letter of `fields` or `items` is one
// field: 1, 2 and 4 are its bytes, k is the kind of what follows, t a text behind a length
// byte, T one behind a 2-byte length, v a value behind its tag, w the same with a spare byte
// between. Items repeat up to the end.
struct LAYOUT {
  DWORD type;
  DWORD function;
  std::string_view fields;
  std::string_view items;
  std::string_view kinds;  // the kinds whose items look so
  bool onlyKnown;          // a kind that is neither of these nor a text spoils the message
};
constexpr std::string_view kValues = "\1\2\3\5\6";
constexpr std::string_view kTexts = "\11\12";
constexpr LAYOUT kLayouts[] = {
    {PROTECT_DATA, PROTECT_SETTINGS, "k4", "v", kValues, false},
    {PROTECT_DATA, PROTECT_ONE_SETTING, "k4", "v", kValues, false},
    {PROTECT_DATA, PROTECT_ANALOGS, "k4", "14", kValues, true},
    {PROTECT_DATA, PROTECT_DIGITALS, "k4", "11", "\1\2", true},
    {PROTECT_DATA, PROTECT_EVENT, "2222224", "2t", "", false},
    {PROTECT_DATA, 20, "", "T", "", false},
    {PROTECT_DATA, 34, "k", "2v", kValues, false},
    {PROTECT_COMMAND, 21, "4", "w", "", false},
    {PROTECT_COMMAND, 22, "", "4w", "", false},
};

// Turns numbers in place and never passes the end: what is cut off stays as it is.
class Turner {
 public:
  Turner(std::span<BYTE> bytes, bool toNet) : at_(bytes.data()), left_(bytes.size()), net_(toNet) {}

  bool done() const { return left_ == 0; }
  void skip(std::size_t count) {
    count = std::min(count, left_);
    at_ += count;
    left_ -= count;
  }
  BYTE byte() {
    const BYTE value = left_ != 0 ? *at_ : BYTE{0};
    skip(1);
    return value;
  }
  // The number as the machine reads it.
  template <class Int>
  Int number() {
    if (left_ < sizeof(Int)) {
      skip(left_);
      return 0;
    }
    Int before;
    std::memcpy(&before, at_, sizeof before);
    Int after = before;
    if constexpr (std::endian::native == std::endian::little)
      std::reverse(reinterpret_cast<BYTE*>(&after), reinterpret_cast<BYTE*>(&after + 1));
    std::memcpy(at_, &after, sizeof after);
    skip(sizeof after);
    return net_ ? before : after;
  }

  // False when a value has a tag that nobody knows.
  bool field(char what, BYTE& kind) {
    switch (what) {
      case '1':
        skip(1);
        return true;
      case '2':
        number<WORD>();
        return true;
      case '4':
        number<DWORD>();
        return true;
      case 'k':
        kind = byte();
        return true;
      case 't':
        skip(byte());
        return true;
      case 'T':
        skip(number<WORD>());
        return true;
      default:
        return value(what == 'w');
    }
  }

 private:
  bool value(bool spare) {
    if (done()) return true;
    const BYTE tag = byte() & 0x7F;
    if (tag == 3) {
      skip(byte());
      return true;
    }
    skip(spare ? 1 : 0);
    number<DWORD>();
    return tag <= 1;
  }

  BYTE* at_;
  std::size_t left_;
  bool net_;
};

bool TurnContent(Turner& turn, DWORD type) {
  turn.number<DWORD>();
  turn.number<DWORD>();
  turn.skip(2);
  const DWORD function = turn.number<DWORD>();
  turn.number<DWORD>();

  const auto layout = std::ranges::find_if(
      kLayouts, [&](const LAYOUT& l) { return l.type == type && l.function == function; });
  if (layout == std::end(kLayouts) || turn.done()) return true;
  BYTE kind = 0;
  for (char field : layout->fields) turn.field(field, kind);
  if (!layout->kinds.empty() && layout->kinds.find(static_cast<char>(kind)) == std::string::npos)
    return !layout->onlyKnown || kTexts.find(static_cast<char>(kind)) != std::string::npos;
  while (!turn.done())
    for (char field : layout->items)
      if (!turn.field(field, kind)) return false;
  return true;
}

bool Turn(std::span<BYTE> message, bool toNet) {
  if (message.size() < sizeof(PROTECTMSGHEAD)) return false;
  Turner head(message.first(sizeof(PROTECTMSGHEAD)), toNet);
  const DWORD type = head.number<DWORD>();
  head.number<DWORD>();
  const std::size_t length = head.number<DWORD>();
  const std::span<BYTE> data = message.subspan(sizeof(PROTECTMSGHEAD));
  if (length > data.size()) return false;
  Turner content(data.first(length), toNet);
  if (type == PROTECT_STATUS) {
    content.number<DWORD>();
    content.number<DWORD>();
  }
  return (type != PROTECT_COMMAND && type != PROTECT_DATA) || TurnContent(content, type);
}

void Turn(PROTECTMSG* pmsg, bool toNet) {
  if (pmsg != nullptr && !Turn({reinterpret_cast<BYTE*>(pmsg), sizeof *pmsg}, toNet))
    pmsg->MsgLen = 0;
}

}  // namespace

void AllNetToHostByteSequence(PROTECTMSG* pmsg) { Turn(pmsg, false); }
void AllHostToNetByteSequence(PROTECTMSG* pmsg) { Turn(pmsg, true); }

namespace kit {

bool ProtectToNet(std::span<BYTE> message) { return Turn(message, true); }
bool ProtectToHost(std::span<BYTE> message) { return Turn(message, false); }

}  // namespace kit
