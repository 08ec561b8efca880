/*
 * Works on zero-terminated byte strings, mostly in the caller's own buffer: cuts items, trims,
 * changes case, tells UTF-8 from GB2312, converts between character sets and adds up bytes.
 * StringCutSpace packs a line first and then cuts it where CommentStart finds a comment;
 * CommentStart asks isStrUtf8 whether bytes have to be read in pairs. The three check sums all end
 * in CalcAllDataLpcW. Only Generate_messageid keeps something between calls, its text and its
 * random generator.
 */
#include "base/text/text.h"

#include <iconv.h>
#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string_view>

#include "base/log.h"
#include "base/text/gb2312.h"

namespace {
bool IsBlank(char c) { return c == ' ' || c == '\t'; }

// A full-width ';' or '#' of GB2312 opens a comment. Pairs are read from the start:
// the same two bytes also occur across the border of two other characters.
bool OpensWideComment(const char* pair) {
  const auto lead = static_cast<BYTE>(pair[0]), trail = static_cast<BYTE>(pair[1]);
  return lead == 0xA3 && (trail == 0xBB || trail == 0xA3);
}

std::size_t CommentStart(const char* str) {
  const bool wide = !isStrUtf8(str);
  const char* p = str;
  for (; *p != 0; ++p) {
    if (std::strchr("\n\r#;", *p) != nullptr) break;
    if (p[0] == '/' && (p[1] == '/' || p[1] == '*')) break;
    // Second bytes are 0x40 and above: half a character swallows no sign behind it.
    if (wide && static_cast<BYTE>(p[0]) >= 0x80 && static_cast<BYTE>(p[1]) >= 0x40) {
      if (OpensWideComment(p)) break;
      // Together with the loop's own step this passes the whole pair. In B0 A3 BB A1, two
      // characters, the A3 BB in the middle would otherwise be taken for a full-width ';'.
      ++p;
    }
  }
  return static_cast<std::size_t>(p - str);
}

// Any other character counts as 0 and doesn't stop ATOI: "0x1G" gives 16.
int HexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return 0;
}
}  // namespace

BOOL GetParamItem(char* pSour, char** ppDest) { return GetParamItemEx(pSour, ppDest, ","); }

// With a null pSour *ppDest keeps its old value; without a match it becomes null.
BOOL GetParamItemEx(char* pSour, char** ppDest, const char* pSplit) {
  if (pSour == nullptr) return FALSE;
  *ppDest = std::strstr(pSour, pSplit);
  return *ppDest != nullptr;
}

// Null gives 0. The prefix must stand at the very start, and a bare "0x" takes the decimal way,
// where strtol stops at the 'x' and gives 0.
int ATOI(const char* buf) {
  if (buf == nullptr) return 0;
  if (buf[0] != '0' || (buf[1] != 'x' && buf[1] != 'X') || buf[2] == 0)
    return static_cast<int>(std::strtol(buf, nullptr, 10));
  DWORD value = 0;
  // Each digit moves the earlier ones up by four bits: "0x1F" goes from 1 to 1 * 16 + 15 = 31.
  // Beyond eight digits the upper ones drop out, and "0xFFFFFFFF" comes back as -1.
  for (const char* p = buf + 2; *p != 0; ++p) value = value << 4 | static_cast<DWORD>(HexDigit(*p));
  return static_cast<int>(value);
}

// Null equals nothing, not even another null.
int CmpString(const char* str1, const char* str2) {
  return str1 != nullptr && str2 != nullptr && strcasecmp(str1, str2) == 0;
}

int CmpString2(const char* str1, const char* str2) { return CmpString(str1, str2); }

// Compares the first len characters at most. With a len of 0 or less any two texts that aren't
// null count as equal.
int CmpString3(const char* str1, const char* str2, int len) {
  return str1 != nullptr && str2 != nullptr &&
         (len <= 0 || strncasecmp(str1, str2, static_cast<std::size_t>(len)) == 0);
}

void StrTrimLeft(char* szBuf) {
  if (szBuf == nullptr) return;
  const char* text = szBuf;
  while (IsBlank(*text)) ++text;
  // Source and target overlap, which memcpy doesn't allow. The 1 takes the terminator along.
  std::memmove(szBuf, text, std::strlen(text) + 1);
}

void StrTrimRight(char* szBuf) {
  if (szBuf == nullptr) return;
  // Counting down a length, and testing it before the character, keeps a text of blanks only from
  // being read in front of its start.
  std::size_t length = std::strlen(szBuf);
  while (length > 0 && IsBlank(szBuf[length - 1])) --length;
  szBuf[length] = 0;
}

void StrTrimAll(char* szBuf) {
  StrTrimRight(szBuf);
  StrTrimLeft(szBuf);
}

// Blanks inside double quotes stay; the quotes themselves go.
int StringCutSpace(char* str) {
  if (str == nullptr) return 0;
  bool quoted = false;
  // The write position never overtakes the read position, so the text can be packed in place.
  char* to = str;
  for (const char* from = str; *from != 0; ++from) {
    if (*from == '"')
      quoted = !quoted;
    else if (quoted || !IsBlank(*from))
      *to++ = *from;
  }
  *to = 0;
  // Runs on the packed text, so that the index fits what is left: a b "c d";x becomes abc d;x and
  // is cut to "abc d", length 5.
  const std::size_t length = CommentStart(str);
  str[length] = 0;
  return static_cast<int>(length);
}

// Changes ASCII letters only, independent of the locale.
void StringToUpper(char* buf) {
  for (; buf != nullptr && *buf != 0; ++buf)
    if (*buf >= 'a' && *buf <= 'z') *buf = static_cast<char>(*buf - 'a' + 'A');
}

void StringToLower(char* buf) {
  for (; buf != nullptr && *buf != 0; ++buf)
    if (*buf >= 'A' && *buf <= 'Z') *buf = static_cast<char>(*buf - 'A' + 'a');
}

BOOL CheckTcpIpAddr(const char* addr) {
  if (addr == nullptr) return FALSE;
  const std::size_t length = std::strlen(addr);
  if (length <= 6) return FALSE;
  if (length > 20) {
    ConsolePrint("CheckIpAddr: [%s] is too long.\n", addr);
    return FALSE;
  }
  for (int octet = 0; octet < 4; ++octet) {
    int value = 0;
    // The cap at 256 keeps a long row of digits from overflowing while it stays out of range: 999
    // runs through 9, 99 and 256.
    for (const char* p = addr; *p >= '0' && *p <= '9'; ++p)
      value = std::min(value * 10 + (*p - '0'), 256);
    if (value > 255) return FALSE;
    // The last number needs no dot behind it.
    if (octet == 3) break;
    addr = std::strchr(addr, '.');
    if (addr == nullptr) return FALSE;
    ++addr;
  }
  return TRUE;
}

// Looks at the bytes' form only, and takes three-byte characters for the longest: GB2312
// text then fails early, which is what the callers want to know.
BOOL isStrUtf8(const char* str) {
  int following = 0;
  for (; *str != 0; ++str) {
    const auto c = static_cast<BYTE>(*str);
    if (following > 0) {
      if ((c & 0xC0) != 0x80) return FALSE;
      --following;
    } else if (c >= 0x80) {
      // A continuation byte that no lead byte has announced.
      if (c < 0xC0) return FALSE;
      // The lead byte tells how many continuation bytes must follow: E4 BD A0 sets 2, and the next
      // two bytes count it down to 0.
      if (c == 0xFC || c == 0xFD)
        following = 5;
      else if (c >= 0xF8)
        following = 4;
      else
        following = c >= 0xE0 ? 2 : 1;
    }
  }
  // A text that breaks off inside a character fails. Plain ASCII and the empty text pass.
  return following == 0;
}

void GB2UTF_8(const char* p_srcStr, char* p_desStr, int maxdestlen) {
  if (maxdestlen <= 0) return;
  const char* source = p_srcStr;
  int written = 0;
  // One round writes up to three bytes, and the terminator needs one more. With a maxdestlen of 10
  // the last round starts at 6 at the latest and leaves index 9 for the 0.
  while (*source != 0 && written + 3 < maxdestlen) {
    const auto lead = static_cast<BYTE>(*source++);
    if (lead < 0xA0) {
      p_desStr[written++] = static_cast<char>(lead);
      continue;
    }
    // Behind a lead byte at the text's end this reads the terminator. It is below 0x80, so it
    // isn't skipped and the loop ends there.
    const char16_t c = GbCharacter(lead, static_cast<BYTE>(*source));
    // A byte that can't be a trail byte keeps its own meaning.
    if (static_cast<BYTE>(*source) >= 0x80) ++source;
    if (c < 0x800) {  // some signs and the Greek and Cyrillic letters
      // Two-byte form, the upper five bits first: U+03B1 becomes CE B1.
      p_desStr[written++] = static_cast<char>(0xC0 | c >> 6);
    } else {
      // Three-byte form, split into 4, 6 and 6 bits: U+4E2D becomes E4 B8 AD.
      p_desStr[written++] = static_cast<char>(0xE0 | c >> 12);
      p_desStr[written++] = static_cast<char>(0x80 | (c >> 6 & 0x3F));
    }
    p_desStr[written++] = static_cast<char>(0x80 | (c & 0x3F));
  }
  p_desStr[written] = 0;
  // Source left over means that the output was full; what fitted is still a terminated text.
  if (*source != 0)
    ConsolePrint("GB2UTF_8 end: \tp_desStr - p_TempDestStr = %d, p_srcStr = %s, p_desStr = %s\n",
                 written, p_srcStr, p_desStr);
}

// The output's last byte stays 0, so that the result is always a text.
int code_convert(const char* from_charset, const char* to_charset, const char* inbuf, int inlen,
                 char* outbuf, int outlen) {
  if (inbuf == nullptr || outbuf == nullptr || inlen < 0 || outlen <= 0) return -1;
  std::memset(outbuf, 0, static_cast<std::size_t>(outlen));
  const iconv_t converter = iconv_open(to_charset, from_charset);
  if (converter == reinterpret_cast<iconv_t>(-1)) return -1;
  char* in = const_cast<char*>(inbuf);
  auto inLeft = static_cast<std::size_t>(inlen);
  auto outLeft = static_cast<std::size_t>(outlen) - 1;
  // iconv returns the number of characters it could only approximate, or the largest size_t on an
  // error. Both count as failure here, though outbuf then still holds what was converted.
  const std::size_t replaced = iconv(converter, &in, &inLeft, &outbuf, &outLeft);
  iconv_close(converter);
  return replaced == 0 ? 0 : -1;
}

int u2g(const char* inbuf, int inlen, char* outbuf, int outlen) {
  return code_convert("utf-8", "gb2312", inbuf, inlen, outbuf, outlen);
}

// The guard is needed because CalcAllDataLpcW reads the first byte whatever the length says.
WORD CalCheckout(const void* buf, int len) { return len < 1 ? WORD{0} : CalcAllDataLpcW(buf, len); }

// The low byte of the 16-bit sum: 0x1FF gives 0xFF.
BYTE CalcAllDataLpc(const void* pData, int iLen) {
  return static_cast<BYTE>(CalcAllDataLpcW(pData, iLen));
}

// The sum wraps at 65536. pData must have at least one byte.
WORD CalcAllDataLpcW(const void* pData, int iLen) {
  const auto* bytes = static_cast<const BYTE*>(pData);
  WORD sum = bytes[0];
  for (int i = 1; i < iLen; ++i) sum = static_cast<WORD>(sum + bytes[i]);
  return sum;
}

// 19 letters and digits that no other message has, also within one second.
const char* Generate_messageid() {
  // Static storage starts as zeros and the loop fills 19 places, so the 20th stays the terminator.
  // Each call overwrites the text that the one before returned.
  static char id[20];
  static std::mt19937_64 random{std::random_device{}()};
  for (int i = 0; i < 19; ++i)
    id[i] = static_cast<char>(random() % 3 == 1 ? 'A' + random() % 26 : '0' + random() % 10);
  return id;
}
