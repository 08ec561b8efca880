// The messages of S7 communication that a client needs, without a connection:
//
//     const s7::Buffer request = s7::ReadRequest(++reference, items);
//     const auto answer = s7::Answer::Read(message);
//     if (answer && answer->reference == reference) result = s7::TakeRead(*answer, items);
//
// A message is a head, parameters and data. No length in an answer is believed: data are taken
// only when they are as many as were asked for, and all there.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace s7 {

using Bytes = std::span<const std::uint8_t>;
using Buffer = std::vector<std::uint8_t>;

enum Area {
  S7AreaCT = 0x1C,  // counters and timers are numbered, and have two bytes each
  S7AreaTM = 0x1D,
  S7AreaPE = 0x81,
  S7AreaPA = 0x82,
  S7AreaMK = 0x83,
  S7AreaDB = 0x84,
};
enum WordLength { S7WLBit = 1, S7WLByte = 2 };

// Results are 0, one of these, or one of the last two plus the PLC's own code.
enum Result {
  kOk = 0,
  kNotConnected,
  kUnreachable,
  kConnectionLost,
  kTimedOut,
  kBadAnswer,
  kBadRequest,
  kItemRefused = 0x100,
  kRefused = 0x10000,
};
std::string Cli_ErrorText(int result);

// A variable of the PLC, and the caller's room for it.
struct TS7DataItem {
  int Area = S7AreaDB;
  int WordLen = S7WLByte;
  int Result = kNotConnected;
  int DBNumber = 0;
  int Start = 0;   // a byte; with S7WLBit, byte * 8 + bit
  int Amount = 0;  // bytes at pdata; a bit takes one
  std::uint8_t* pdata = nullptr;

  bool numbered() const { return Area == S7AreaCT || Area == S7AreaTM; }
  bool sound() const;  // a request can say it
};

inline constexpr int kReadOverhead = 18;  // of an answer with one variable

struct Answer {
  std::uint8_t kind = 0;
  std::uint16_t reference = 0;
  std::uint16_t error = 0;
  Bytes parameters, data;

  static std::optional<Answer> Read(Bytes message);
};

Buffer SetupRequest(std::uint16_t reference, int pduLength);
Buffer ReadRequest(std::uint16_t reference, std::span<const TS7DataItem> items);
Buffer WriteRequest(std::uint16_t reference, std::span<const TS7DataItem> items);
Buffer PasswordRequest(std::uint16_t reference, std::string_view password);
Buffer ClearPasswordRequest(std::uint16_t reference);
Buffer ClockRequest(std::uint16_t reference, const std::tm& time);

int TakeSetup(const Answer& answer, int& pduLength);  // never more than it was
// These two give every item its Result.
int TakeRead(const Answer& answer, std::span<TS7DataItem> items);
int TakeWrite(const Answer& answer, std::span<TS7DataItem> items);
int TakeService(const Answer& answer, Bytes request);  // password and clock

}  // namespace s7
