#include "driverkit/line/frame.h"
#include "laws.h"
#include "unit/drivers/modbus/line.h"

namespace {

// Reads of registers and bits, and written coils, of devices 1 to 3.
Frame Answer(const Frame& request, int says) {
  std::string reply = ToHex(request.data(), 2);
  const int count = request[4] << 8 | request[5];
  const BYTE value[] = {0, static_cast<BYTE>(says)};
  if (request[1] == 5) return request;
  const BYTE bytes = static_cast<BYTE>(2 * count);
  reply += " " + ToHex(&bytes, 1);
  for (int i = 0; i < count; ++i) reply += " " + ToHex(value, 2);
  return FromHex(Rtu(reply));
}
Frame Refusal(const Frame& request) {
  constexpr BYTE kNoSuchRegister = 2;
  const BYTE reply[] = {request[0], static_cast<BYTE>(request[1] | 0x80), kNoSuchRegister};
  return FromHex(Rtu(ToHex(reply, 3)));
}
int Addressee(const Frame& request) { return request[0] <= kMostDevices ? request[0] : 0; }
bool Operates(const Frame& request) { return request[1] == 5; }

constexpr char kMeter[] =
    "1,YCCMD,3,0,2,3,16,2\r\n1,YAOXINCMD,2,16,2\r\n"
    "1,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n";

const std::string kThree = MeterLine{}.text() + "," +
                           MeterLine{.address = 2, .file = "bare"}.text() + "," +
                           MeterLine{.address = 3}.text();

// --- many relays, also behind a gateway ----------------------------------------------------------

constexpr std::size_t kHead = 6;  // on TCP, in place of the check sum

Frame Inside(const Frame& request) {
  Frame frame(request.begin() + kHead, request.end());
  frame.insert(frame.end(), {0, 0});
  return frame;
}
Frame OnTcp(const Frame& request, const Frame& reply) {
  const std::size_t size = reply.size() - 2;
  Frame frame(kHead + size);
  std::copy_n(request.begin(), 2, frame.begin());  // its number
  frame[kHead - 1] = static_cast<BYTE>(size);
  std::copy_n(reply.begin(), size, frame.begin() + kHead);
  return frame;
}
Frame NobodyAnswers(const Frame& request) {
  constexpr BYTE kNoAnswer = 11;
  Frame frame(request.begin(), request.begin() + kHead + 3);
  frame[kHead - 1] = 3;
  frame[kHead + 1] |= 0x80;
  frame[kHead + 2] = kNoAnswer;
  return frame;
}

LawRow Relays(int devices, bool gateway) {
  LawRow row = LawRowOf("MODBUS");
  row.settings =
      "1,31,a,1,0,3,10,0," + std::string(gateway ? "1," : "0,") + std::to_string(devices);
  row.shows = row.controls = "";
  for (int i = 1; i <= devices; ++i) {
    row.settings += "," + MeterLine{.address = i}.text();
    row.shows += std::string(4, static_cast<char>('0' + i));
    row.controls += static_cast<char>('0' + i);
  }
  row.settings += ",end";
  if (!gateway) return row;
  row.link = "502,127.0.0.1,3,0,0.0.0.0,0";
  row.addressee = [](const Frame& request) { return Addressee(Inside(request)); };
  row.answer = [](const Frame& request, int says) {
    return OnTcp(request, Answer(Inside(request), says));
  };
  row.refusal = [](const Frame& request) { return OnTcp(request, Refusal(Inside(request))); };
  row.operates = [](const Frame& request) { return Operates(Inside(request)); };
  row.silence = NobodyAnswers;
  row.asksFor = [](const Frame& request) {
    Frame what = request;
    what[0] = what[1] = 0;  // each has a number of its own
    return what;
  };
  row.what += kHead;
  return row;
}

const bool added = AddLawRows({
    {.protocol = "MODBUS",
     .settings = "1,31,a,1,0,3,10,0,0,3," + kThree + ",end",
     .four = "1,31,a,1,0,3,10,0,0,4," + kThree + "," + MeterLine{.address = 4}.text() + ",end",
     .files = {{"inf/meter.inf", kMeter}, {"inf/bare.inf", "1,YKCMD,5,1,0,16,0,0,1,16,65280,0"}},
     .shows = "11113333....",
     .controls = "123",
     .addressee = Addressee,
     .answer = Answer,
     .refusal = Refusal,
     .operates = Operates,
     .attempt = 1.5,
     .with = Relays,
     .most = 16},
    {.protocol = "QZMODBUS",
     .settings = "1,31,a,10,10,0,0,3,1,2,3,1,meter,end",
     .four = "1,31,a,10,10,0,0,4,1,2,3,4,1,meter,end",
     .files = {{"inf/meter.inf", kMeter}},
     .shows = "111122223333....",
     .controls = "123",
     .addressee = Addressee,
     .answer = Answer,
     .refusal = Refusal,
     .operates = Operates,
     .attempt = 1.5},
});

}  // namespace
