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
int Addressee(const Frame& request) { return request[0] <= 4 ? request[0] : 0; }
bool Operates(const Frame& request) { return request[1] == 5; }

constexpr char kMeter[] =
    "1,YCCMD,3,0,2,3,16,2\r\n1,YAOXINCMD,2,16,2\r\n"
    "1,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n";

const std::string kThree = MeterLine{}.text() + "," +
                           MeterLine{.address = 2, .file = "bare"}.text() + "," +
                           MeterLine{.address = 3}.text();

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
     .cyclic = true,
     .attempt = 1.5},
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
     .cyclic = true,
     .attempt = 1.5},
});

}  // namespace
