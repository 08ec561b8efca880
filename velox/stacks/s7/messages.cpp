#include "stacks/s7/messages.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "base/bytes.h"

namespace s7 {
namespace {

constexpr std::uint8_t kProtocol = 0x32, kSuccess = 0xFF;
constexpr std::size_t kRequestHead = 10;
constexpr int kLeastPdu = 64;

enum Kind : std::uint8_t { kJob = 1, kAck = 2, kAckData = 3, kUserData = 7 };
enum Function : std::uint8_t { kRead = 4, kWrite = 5, kSetup = 0xF0 };
enum Group : std::uint8_t { kSecurity = 5, kClock = 7 };
// How data are told: their length counts bits with kBytes and kInteger, else bytes.
enum Transport : std::uint8_t { kBit = 3, kBytes = 4, kInteger = 5, kOctets = 9 };

constexpr struct {
  int result;
  const char* text;
} kTexts[] = {
    {kOk, "OK"},
    {kNotConnected, "not connected"},
    {kUnreachable, "the PLC can't be reached"},
    {kConnectionLost, "the PLC has refused or ended the connection"},
    {kTimedOut, "the PLC doesn't answer"},
    {kBadAnswer, "the answer doesn't fit the request"},
    {kBadRequest, "no request can say that"},
    {kItemRefused + 0x03, "access is not allowed"},
    {kItemRefused + 0x05, "the address is out of range"},
    {kItemRefused + 0x0A, "there is no such block"},
    {kRefused + 0xD241, "a password is needed"},
    {kRefused + 0xD602, "the password is wrong"},
};

void Put(Buffer& to, std::size_t value, int width) {
  while (width-- > 0) to.push_back(static_cast<std::uint8_t>(value >> (8 * width)));
}

Buffer Message(Kind kind, std::uint16_t reference, const Buffer& parameters, Bytes data = {}) {
  Buffer message{kProtocol, kind, 0, 0};
  Put(message, reference, 2);
  Put(message, parameters.size(), 2);
  Put(message, data.size(), 2);
  for (const Bytes part : {Bytes(parameters), data})
    for (const std::uint8_t byte : part) message.push_back(byte);
  return message;
}

// Half a counter can't be asked for.
std::size_t SizeOnLine(const TS7DataItem& item) {
  return item.Amount + (item.numbered() ? item.Amount % 2 : 0);
}

Buffer Variables(Function function, std::span<const TS7DataItem> items) {
  Buffer parameters{function, static_cast<std::uint8_t>(items.size())};
  for (const TS7DataItem& item : items) {
    Put(parameters, 0x120A10, 3);  // an address of ten bytes, in the form of an ANY pointer
    Put(parameters, item.numbered() ? item.Area : item.WordLen, 1);
    Put(parameters, item.numbered() ? SizeOnLine(item) / 2 : item.Amount, 2);
    Put(parameters, item.Area == S7AreaDB ? item.DBNumber : 0, 2);
    Put(parameters, item.Area, 1);
    Put(parameters, item.numbered() || item.WordLen == S7WLBit ? item.Start : item.Start * 8, 3);
  }
  return parameters;
}

Buffer Service(std::uint16_t reference, Group group, std::uint8_t function, Bytes value) {
  Buffer data;
  Put(data, value.empty() ? 0x0A00 : kSuccess << 8 | kOctets, 2);
  Put(data, value.size(), 2);
  for (const std::uint8_t byte : value) data.push_back(byte);
  const auto request = static_cast<std::uint8_t>(0x40 | group);
  return Message(kUserData, reference, {0, 1, 0x12, 4, 0x11, request, function, 0}, data);
}

int Acknowledges(const Answer& answer, Function function, std::size_t count) {
  if (answer.error != 0) return kRefused + answer.error;
  ByteReader in(answer.parameters);
  const bool fits = answer.kind == kAckData && in.u8() == function && in.u8() == count;
  return fits && in.ok() ? kOk : kBadAnswer;
}

int ItemResult(std::uint8_t code) { return code == kSuccess ? kOk : kItemRefused + code; }

std::uint8_t Bcd(int value) { return static_cast<std::uint8_t>(value / 10 % 10 << 4 | value % 10); }

}  // namespace

std::string Cli_ErrorText(int result) {
  for (const auto& known : kTexts)
    if (known.result == result) return known.text;
  char text[48];
  std::snprintf(text, sizeof text, "the PLC refuses with code 0x%X",
                result - (result >= kRefused ? kRefused : kItemRefused));
  return text;
}

bool TS7DataItem::sound() const {
  const bool bit = WordLen == S7WLBit && Amount == 1 && !numbered();
  return (bit || WordLen == S7WLByte) && pdata != nullptr && Amount > 0 && Amount <= 0xFFFF &&
         Area >= 0 && Area <= 0xFF && DBNumber >= 0 && DBNumber <= 0xFFFF && Start >= 0 &&
         Start < 1 << (bit ? 24 : 21);
}

std::optional<Answer> Answer::Read(Bytes message) {
  ByteReader in(message);
  if (in.u8() != kProtocol) return std::nullopt;
  Answer answer{.kind = in.u8()};
  in.skip(2);
  answer.reference = in.u16be();
  const std::size_t parameters = in.u16be(), data = in.u16be();
  if (answer.kind == kAck || answer.kind == kAckData)
    answer.error = in.u16be();
  else if (answer.kind != kUserData)
    return std::nullopt;
  answer.parameters = in.bytes(parameters);
  answer.data = in.bytes(data);
  return in.ok() ? std::optional(answer) : std::nullopt;
}

Buffer SetupRequest(std::uint16_t reference, int pduLength) {
  Buffer parameters{kSetup, 0, 0, 1, 0, 1};  // one job at a time, either way
  Put(parameters, pduLength, 2);
  return Message(kJob, reference, parameters);
}

Buffer ReadRequest(std::uint16_t reference, std::span<const TS7DataItem> items) {
  return Message(kJob, reference, Variables(kRead, items));
}

Buffer WriteRequest(std::uint16_t reference, std::span<const TS7DataItem> items) {
  Buffer data;
  for (const TS7DataItem& item : items) {
    if (data.size() % 2 != 0) data.push_back(0);
    const Transport transport = item.numbered() ? kOctets : item.WordLen == S7WLBit ? kBit : kBytes;
    Put(data, transport, 2);
    Put(data, transport == kBytes ? item.Amount * 8 : item.Amount, 2);
    for (int i = 0; i < item.Amount; ++i) data.push_back(item.pdata[i]);
  }
  return Message(kJob, reference, Variables(kWrite, items), data);
}

// Eight characters, each folded into the one two places before it.
Buffer PasswordRequest(std::uint16_t reference, std::string_view password) {
  std::array<std::uint8_t, 8> folded{};
  for (std::size_t i = 0; i < folded.size(); ++i)
    folded[i] = (i < password.size() ? password[i] : ' ') ^ 0x55 ^ (i >= 2 ? folded[i - 2] : 0);
  return Service(reference, kSecurity, 1, folded);
}

Buffer ClearPasswordRequest(std::uint16_t reference) {
  return Service(reference, kSecurity, 2, {});
}

// The PLC takes the century from the year: the byte before it is always 19. Sunday is day 1.
Buffer ClockRequest(std::uint16_t reference, const std::tm& time) {
  Buffer value{0, 0x19};
  for (const int part : {time.tm_year, time.tm_mon + 1, time.tm_mday, time.tm_hour, time.tm_min,
                         time.tm_sec, 0, time.tm_wday + 1})
    value.push_back(Bcd(part));
  return Service(reference, kClock, 2, value);
}

int TakeSetup(const Answer& answer, int& pduLength) {
  if (answer.error != 0) return kRefused + answer.error;
  ByteReader in(answer.parameters);
  const bool fits = answer.kind == kAckData && in.u8() == kSetup;
  in.skip(5);
  const int offered = in.u16be();
  if (!fits || offered < kLeastPdu) return kBadAnswer;
  pduLength = std::min(pduLength, offered);
  return kOk;
}

int TakeRead(const Answer& answer, std::span<TS7DataItem> items) {
  if (const int result = Acknowledges(answer, kRead, items.size())) return result;
  ByteReader in(answer.data);
  for (TS7DataItem& item : items) {
    in.skip(in.pos() % 2);
    const int result = ItemResult(in.u8());
    const std::uint8_t transport = in.u8();
    const std::size_t length = in.u16be();
    if (result == kOk) {
      const std::size_t size = SizeOnLine(item);
      const Bytes data = in.bytes(size);
      if (!in.ok() || length != (transport == kBytes || transport == kInteger ? size * 8 : size))
        return kBadAnswer;
      std::copy_n(data.begin(), item.Amount, item.pdata);
    }
    if (!in.ok()) return kBadAnswer;
    item.Result = result;
  }
  return kOk;
}

int TakeWrite(const Answer& answer, std::span<TS7DataItem> items) {
  if (const int result = Acknowledges(answer, kWrite, items.size())) return result;
  if (answer.data.size() < items.size()) return kBadAnswer;
  for (std::size_t i = 0; i < items.size(); ++i) items[i].Result = ItemResult(answer.data[i]);
  return kOk;
}

int TakeService(const Answer& answer, Bytes request) {
  if (answer.error != 0) return kRefused + answer.error;
  ByteReader asked(request), in(answer.parameters);
  asked.skip(kRequestHead + 5);
  in.skip(5);
  // The same group and function, marked as an answer.
  const bool fits = answer.kind == kUserData && (in.u16be() ^ asked.u16be()) == 0xC000;
  in.skip(3);
  const int error = in.u16be();
  if (!fits || !in.ok()) return kBadAnswer;
  return error != 0 ? kRefused + error : kOk;
}

}  // namespace s7
