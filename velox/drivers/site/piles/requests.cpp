// What a pile may ask, and what it is told. A pile that isn't configured learns nothing but that.
#include <algorithm>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "crypt/des.h"
#include "driverkit/points/image.h"
#include "drivers/site/piles/port.h"
#include "stacks/iso8583/dl_iso8583_defs_chargingpile.h"

namespace piles {
namespace {

using Message = DL_ISO8583_MSG;
using Layout = DL_ISO8583_HANDLER;

constexpr int kStatusData = 35, kCode = 39, kKey = 40, kSerial = 41, kMac = 63;
constexpr std::size_t kUnsigned = 12;  // the type and the bitmap

std::vector<BYTE> Enciphered(kit::Bytes bytes, std::string_view keyText) {
  DES_KEY key{};
  std::ranges::copy(keyText.substr(0, key.size()), key.begin());
  return DES_Encrypt(bytes, key);
}

std::string MAC_Calc(kit::Bytes data, std::string_view key) {
  const auto digest = site::Md5(data);
  BYTE even[8];
  for (std::size_t i = 0; i < sizeof even; ++i) even[i] = digest[2 * i];
  const std::vector<BYTE> cipher = Enciphered(even, key);
  std::string mac = site::Hex(cipher, "%02X");
  ConsolePrint("Mac_calc:(len=%zu)\n%smd5str:", data.size(), site::Hex(data, "%02x ").c_str());
  for (std::size_t i = 0; i < digest.size(); i += 2)
    ConsolePrint("%02x%02x ", digest[i], digest[i + 1]);
  ConsolePrint("\nencrypt:%smac to stream:%s\n", site::Hex(cipher, "%02x ").c_str(), mac.c_str());
  return mac;
}

std::string Now() {
  const DAY_TIME t = LocalNow();
  return Format("%d%02d%02d%02d%02d%02d", t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec);
}

void SetIfAny(Message& reply, int field, const std::string& text) {
  if (!text.empty()) reply.set(field, text);
}

void MakeHeartbeat_response(const Pile& pile, Message& reply) {
  reply.set(44, pile.avgpower + pile.maxpower).set(53, "00").set(61, Now());
  reply.set(52, pile.cpver + pile.appver + pile.feever + pile.blackver);
}

void MakeCheckIn_response(const Pile& pile, Message& reply) {
  reply.set(4, pile.randstr).set(5, pile.iplist);
  SetIfAny(reply, 6, pile.appurl);
  SetIfAny(reply, 7, pile.tip_up_time);
}

void MakeKey_response(const Pile& pile, Message& reply) {
  reply.set(kKey, site::Hex(Enciphered(kit::BytesOf(pile.workkey), pile.rawkey), "%02X"));
  reply.set(61, Now());
}

void MakeBlackList_response(const Pile& pile, Message& reply) {
  reply.set(23, "001").set(41, "001");  // the first packet of one
  SetIfAny(reply, 61, pile.blacklist);
}

void MakeEprice_response(const Pile& pile, Message& reply) {
  reply.set(4, pile.feetype).set(5, pile.servicefee).set(6, pile.notchargeprice);
  reply.set(7, pile.chargeprice).set(8, pile.hourtnum).set(9, pile.hourtnumandprice);
  reply.set(11, pile.parkprice).set(12, pile.parkfree).set(13, pile.parkfreetime);
  reply.set(14, pile.fsservice).set(15, pile.showallprice).set(16, pile.electrosetprice);
  SetIfAny(reply, 17, pile.electrovalidtime);
}

void MakeAlarm_response(const Pile&, Message&) {}
void MakeBusiness_response(const Pile&, Message& reply) { reply.set(11, RandomDigits(20)); }

struct RequestKind {
  std::string_view type;
  const Layout& layout;
  std::string_view replyType;
  const Layout& replyLayout;
  BYTE header;  // six times
  bool hasMac;
  const char* refusal;                  // the code for an unknown pile; null: no reply
  void (*fill)(const Pile&, Message&);  // null: a known pile gets no reply
};

using namespace iso8583;
// clang-format off
constexpr RequestKind kKinds[] = {
    {"1020", kHeartBeat, "1021", kResponse,  0,   true,  "03",    MakeHeartbeat_response},
    {"2020", kCheckIn,   "2021", kResponse,  0,   false, "01",    MakeCheckIn_response},
    {"2030", kWorkKey,   "2031", kResponse,  0,   false, "01",    MakeKey_response},
    {"1030", kBlackList, "1031", kBlackList, '0', true,  "03",    MakeBlackList_response},
    {"1040", kEPrice,    "1041", kEPrice,    '0', true,  "03",    MakeEprice_response},
    {"4040", kAlarm,     "2011", kAlarm,     '0', true,  nullptr, MakeAlarm_response},
    {"2010", kBusiness,  "2011", kBusiness,  '0', true,  "01",    MakeBusiness_response},
};
constexpr RequestKind kOther{"", kCheckIn, "2021", kResponse, 0, false, "01", nullptr};
// clang-format on

const RequestKind& KindOf(std::string_view type) {
  const auto* found = std::ranges::find(kKinds, type, &RequestKind::type);
  return found != std::end(kKinds) ? *found : kOther;
}

void Send(int commid, const Layout& layout, BYTE header, Message reply) {
  const auto packed = DL_ISO8583_MSG_Pack(layout, reply);
  if (!packed) return;
  std::vector<BYTE> frame(kHead + packed->size());
  ByteWriter(frame).u16be(static_cast<WORD>(frame.size())).fill(header, 6).bytes(*packed);
  kit::Queue(commid, kit::kAtOnce, {}, frame);  // nobody answers it
  if (reply.field[kKey]) reply.set(kKey, "***");
  ConsolePrint("%s", DL_ISO8583_MSG_Dump(reply).c_str());
}

// Only capitals are digits beyond 9.
std::vector<BYTE> hex2data(std::string_view text) {
  const auto digit = [](char c) { return c >= '0' && c <= '9' ? c - '0' : c - 55; };
  std::vector<BYTE> bytes;
  for (std::size_t at = 0; at + 1 < text.size(); at += 2)
    bytes.push_back(static_cast<BYTE>(16 * digit(text[at]) + digit(text[at + 1])));
  return bytes;
}

// All piles of a port write the same points.
void StoreStatus(int commid, std::string_view text) {
  // Bytes of each analog; 0 is a digital of one byte, and so is all that follows.
  constexpr std::size_t kWidths[] = {0, 1, 0, 0, 0, 2, 2, 0, 4, 2};
  ConsolePrint("field len = %zu\n", text.size());
  std::vector<BYTE> bytes = hex2data(text);
  const std::size_t size = bytes.size();
  bytes.resize(size + 3);  // a value that is cut ends in zeros
  ByteReader in(bytes);
  int analog = 0, digital = 0;
  for (std::size_t i = 0; in.pos() < size; ++i) {
    if (const std::size_t width = i < std::size(kWidths) ? kWidths[i] : 0)
      kit::WriteRaw(commid, PNT_AI, analog++, static_cast<DWORD>(in.number(width, true)));
    else
      kit::WriteState(commid, digital++, in.u8() == 0);
  }
}

}  // namespace

bool IsRequestType(std::string_view type) { return &KindOf(type) != &kOther; }

void CHARGINGPILEPortDataProcess(int commid, const Port& port, kit::Bytes message) {
  if (port.piles.empty()) return;
  const std::string type(message.begin(), message.begin() + 4);
  const RequestKind& kind = KindOf(type);
  if (&kind == &kOther) ConsolePrint("msgType:%s not working for now.\n", type.c_str());
  Message request;
  DL_ISO8583_MSG_Unpack(kind.layout, message, request);  // as far as it can be read
  ConsolePrint("%s", DL_ISO8583_MSG_Dump(request).c_str());

  Message reply;
  reply.set(0, kind.replyType);
  const auto& serial = request.field[kSerial];
  const auto pile = std::ranges::find(port.piles, serial.value_or(""), &Pile::cpSerial);
  if (pile == port.piles.end()) {
    ConsolePrint("No such chargingpile:%s\n", serial.value_or("").c_str());
    if (kind.refusal != nullptr)
      Send(commid, kind.replyLayout, kind.header, reply.set(kCode, kind.refusal));
    return;
  }
  if (const auto& data = request.field[kStatusData]; data && type == "1020")
    StoreStatus(commid, *data);
  if (kind.fill == nullptr) return;
  kind.fill(*pile, reply.set(kCode, "00"));
  if (kind.hasMac) {
    const auto packed = DL_ISO8583_MSG_Pack(kind.replyLayout, reply);
    if (packed) reply.set(kMac, MAC_Calc(kit::Bytes(*packed).subspan(kUnsigned), pile->workkey));
  }
  Send(commid, kind.replyLayout, kind.header, reply);
}

void MakeServer_response(int commid, int code) {
  Send(commid, kResponse, 0, Message().set(0, "9091").set(kCode, Format("%02d", code)));
}

}  // namespace piles
