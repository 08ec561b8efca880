// CHARGINGPILE: answers the ISO 8583 requests of charging piles for electric vehicles.
//
// The piles' configuration, and their frames.
#include <cctype>

#include "base/random.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/schedule.h"
#include "drivers/site/piles/port.h"
#include "records/drivertable.h"

const char* const gpStrChargingPileConfigInfo[12] =
    SITE_DEVICE_HELP("*******CHARGINGPILE规约开始*******", "*******CHARGINGPILE规约结束*******");

using namespace piles;

namespace {

constexpr std::size_t kLongestFrame = 510, kTypeBytes = 4;
constexpr kit::SenderRules kRules{.shortest = 4};

struct Field {
  std::string Pile::*text;
  std::size_t width;
  char pad = '0';  // in front of a shorter item; 0: none
};

// clang-format off
constexpr Field kFields[] = {
    {&Pile::cpSerial, 12},     {&Pile::iplist, 80},          {&Pile::appurl, 50, 0},
    {&Pile::tip_up_time, 8},   {&Pile::avgpower, 4},         {&Pile::maxpower, 4},
    {&Pile::blackver, 5},      {&Pile::feever, 5},           {&Pile::appver, 5},
    {&Pile::cpver, 5},         {&Pile::rawkey, 39, 0},       {&Pile::feetype, 2},
    {&Pile::servicefee, 8},    {&Pile::notchargeprice, 4},   {&Pile::chargeprice, 16},
    {&Pile::hourtnum, 2},      {&Pile::hourtnumandprice, 60}, {&Pile::parkprice, 8},
    {&Pile::parkfree, 2},      {&Pile::parkfreetime, 8},     {&Pile::fsservice, 16},
    {&Pile::showallprice, 2},  {&Pile::electrosetprice, 2},  {&Pile::electrovalidtime, 14, ' '},
    {&Pile::blacklist, 480, 0},
};
// clang-format on

std::string GenerateStr() {
  constexpr std::pair<char, unsigned> kKinds[] = {{'a', 26}, {'A', 26}, {'0', 10}};
  std::string text(32, 0);
  for (char& c : text) {
    const auto [first, count] = kKinds[Random(3)];
    c = static_cast<char>(first + Random(count));
  }
  return text;
}

Pile CHARGINGPILEParseDevParam(int commid, kit::Items& items) {
  Pile pile{.randstr = GenerateStr(), .workkey = RandomDigits(8)};
  for (const Field& field : kFields) {
    const kit::Item item = items.next();
    if (!item || (item.empty() && field.pad != '0')) continue;
    std::string& text = pile.*field.text = item.cut(field.width);
    if (field.pad != 0) text.insert(0, field.width - text.size(), field.pad);
    if (field.text == &Pile::blacklist && item.text.size() > field.width)
      VLOG("port %d: the black list of %s is cut to %zu characters\n", commid + 1,
           pile.cpSerial.c_str(), field.width);
  }
  return pile;
}

std::string_view TypeOf(kit::Bytes frame) {
  return {reinterpret_cast<const char*>(&frame[kHead]), kTypeBytes};
}

// Frames have no check. After noise, only a type that piles send is taken for a start.
int FrameLength(const Port& port, kit::Bytes held) {
  if (held.size() < kHead + kTypeBytes) return kit::kMore;
  const WORD length = ByteReader(held).u16be();
  if (length < kHead + kTypeBytes) return kit::kNoStart;
  if (IsRequestType(TypeOf(held))) return length;
  const bool digits = std::ranges::all_of(TypeOf(held), [](char c) { return std::isdigit(c); });
  return digits && length <= kLongestFrame && !port.finder.hunting() ? length : kit::kNoStart;
}

}  // namespace

std::string piles::RandomDigits(int count) {
  std::string text(count, 0);
  for (char& c : text) c = static_cast<char>('0' + Random(10));
  return text;
}

void CHARGINGPILEReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  items.skip(4);  // status points and offline times: piles aren't watched
  for (int left = items.next().number(); left > 0 && items.more(); --left)
    port->piles.push_back(CHARGINGPILEParseDevParam(commid, items));
}

void CHARGINGPILERecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const auto count = [&](kit::Bytes frame) {
    kit::CountBadFrame(commid, static_cast<int>(frame.size()));
  };
  port->finder.forgetEnded(commid);
  port->finder.feed(
      buf, len, [&](kit::Bytes held) { return FrameLength(*port, held); },
      [](kit::Bytes frame) {
        return IsRequestType(TypeOf(frame)) ? kit::Check::kGood : kit::Check::kUnchecked;
      },
      [&](kit::Bytes frame) {
        if (frame.size() > kLongestFrame) return count(frame);
        kit::CountGoodFrame(commid, frame);
        CHARGINGPILEPortDataProcess(commid, *port, frame.subspan(kHead));
      },
      count);
}

void CHARGINGPILETimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->finder.forgetEnded(commid);
  kit::SendNext(commid, TimeEx2(), kRules, kit::AsQueued);
}

void CHARGINGPILEYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void CHARGINGPILEExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL CHARGINGPILEDriver = {
    .Account = "CHARGINGPILE protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrChargingPileConfigInfo,
    .ReadProtocolConfig = CHARGINGPILEReadProtocolConfig,
    .RecvData = CHARGINGPILERecvData,
    .Timer = CHARGINGPILETimer,
    .YkYtProcess = CHARGINGPILEYkYtProcess,
    .ProtocolExit = CHARGINGPILEExit,
    .Listens = true,
};
