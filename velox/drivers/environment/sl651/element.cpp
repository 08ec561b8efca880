#include "drivers/environment/sl651/element.h"

#include <algorithm>
#include <cmath>

#include "base/debugtext.h"
#include "driverkit/line/values.h"
#include "driverkit/setup/items.h"
#include "drivers/environment/bcd.h"

namespace sl651 {
namespace {

constexpr int kMostDigits = 14;
constexpr int kMostDecimals = 7;  // they have three bits
constexpr BYTE kMinus = 0xFF;     // stands before the digits, and counts as a byte of the value

// The item up to the next comma, unless that stands between brackets.
std::string_view TakeFormat(std::string_view& text) {
  const std::size_t close = text.find('(') < text.find(',') ? text.find(')') : text.npos;
  const std::string_view format = text.substr(0, text.find(',', close == text.npos ? 0 : close));
  text.remove_prefix(std::min(format.size() + 1, text.size()));
  return format;
}

}  // namespace

SL651CODENUM::SL651CODENUM(std::string_view entry) {
  kit::Items items(entry);
  m_chCodeNum = items.next().cut(31);
  const int identifier = std::max(items.next().number(), 0);
  m_bFunCode = static_cast<BYTE>(identifier / 10 % 10 << 4 | identifier % 10);
  std::string_view rest = items.rest();
  m_chDataFormat = TakeFormat(rest).substr(0, 9);
  const kit::Item count = kit::Items(rest).next();
  values = count ? static_cast<BYTE>(count.number()) : identifier;
  if (m_chDataFormat.size() < 3 || m_chDataFormat[0] != 'N') return;
  // Any one character parts the two numbers: templates have N(5.2) as well as N(5,2).
  const std::string_view numbers = std::string_view(m_chDataFormat).substr(2);
  const std::size_t mark = numbers.find_first_not_of("0123456789");
  digits = std::clamp(kit::Item{numbers}.digits(), 0, kMostDigits);
  if (mark != numbers.npos)
    decimals = std::clamp(kit::Item{numbers.substr(mark + 1)}.digits(), 0, kMostDecimals);
}

void SL651CODENUM::put(ByteWriter& body, float value) const {
  if (digits == 0 || !std::isfinite(value)) return;
  const std::uint64_t number = environment::DigitsOf(std::fabs(value), decimals, digits);
  const bool negative = value < 0 && number != 0;
  const int printed = std::max(static_cast<int>(std::to_string(number).size()), decimals + 1);
  const int width = (digits + 1) / 2, used = std::min((printed + 1) / 2, width);
  const auto definition = static_cast<BYTE>((width + (negative ? 1 : 0)) * 8 + decimals);
  BYTE bcd[kMostDigits / 2]{};
  ByteWriter packed(bcd, sizeof bcd);
  kit::PutBcd(packed, number, used);

  body.u8(m_bFunCode).u8(definition);
  if (negative) body.u8(kMinus);
  body.fill(0, width - used).bytes(bcd, used);

  UdpSendDebugF(kDebugProtocol,
                "MakeProvSl651Command::fvalue=%f,bcd_buffer[0]=%02x,bcd_buffer[1]=%02x,"
                "bcd_buffer[2]=%02x,bcd_buffer[3]=%02x\n",
                static_cast<double>(value), bcd[0], bcd[1], bcd[2], bcd[3]);
  UdpSendDebugF(kDebugProtocol,
                "CodeNum=%s,DataFormat=%s,bFunCode=%02x,len_final=%d,decimallen=%d,needsendlen=%d,"
                "weishu=%d\n",
                m_chCodeNum.c_str(), m_chDataFormat.c_str(), m_bFunCode, used, decimals, width,
                definition);
}

}  // namespace sl651
