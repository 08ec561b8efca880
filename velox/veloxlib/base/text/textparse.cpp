/*
 * Takes numbers and values out of point addresses and HTTP queries, and rewrites logical names in
 * place. GetProvPointAndPortPoint reads the part in front and leaves the rest to GetPortPoint. The
 * two HTTP functions share FindAssignment for the '=' and ValueEnd for the end of the value. The
 * two name functions first let Separate mark the parts, which already changes the buffer, and then
 * move the text around the first separator.
 */
#include "base/text/textparse.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {
int Decimal(const char* text) { return static_cast<int>(std::strtol(text, nullptr, 10)); }

// The '=' behind a key. The key as a whole word wins over the same letters inside
// another one ("no" in "phone=1&no=2").
const char* FindAssignment(const char* text, const char* key) {
  if (text == nullptr || key == nullptr || *key == 0) return nullptr;
  const char* first = std::strstr(text, key);
  const std::size_t length = std::strlen(key);
  // In "idx=1&id=2" the key "id" is first found at 0, but an 'x' follows it; the next place, 6,
  // has '&' in front and '=' behind. Testing for the text's start first keeps found[-1] inside the
  // text.
  const char* found = first;
  while (found != nullptr &&
         !((found == text || std::strchr("?& ", found[-1]) != nullptr) && found[length] == '='))
    found = std::strstr(found + 1, key);
  // Without a whole-word match the first occurrence serves, with the next '=' anywhere behind it.
  if (found == nullptr) found = first;
  return found == nullptr ? nullptr : std::strchr(found + 1, '=');
}

// A space counts only when no '&' follows. Null means that neither is there: the text reader fails
// on that, the number reader takes the rest.
const char* ValueEnd(const char* value) {
  const char* end = std::strchr(value, '&');
  return end != nullptr ? end : std::strchr(value, ' ');
}

// "IED.LD$..." names its device in front of a dot; both marks separate alike. Finds the
// first separator and turns the second into the '/' of the new name.
char* Separate(char* name, int& result) {
  // Stays 1 until a second separator turns up, and the callers return it as it is.
  result = 1;
  if (name == nullptr) return nullptr;
  // The dot counts only with a '$' behind it. "IED1.LD0$LLN0$SG1" becomes "IED1$LD0/LLN0$SG1", and
  // the '$' at 4 is returned.
  if (char* dot = std::strchr(name, '.'); dot != nullptr && std::strchr(dot, '$') != nullptr)
    *dot = '$';
  char* first = std::strchr(name, '$');
  if (first == nullptr) return nullptr;
  if (char* second = std::strchr(first + 1, '$')) {
    *second = '/';
    result = 0;
  }
  return first;
}

// The tail moves first, terminator included; copying a longer text first would overwrite it. The
// buffer needs room for the difference in length.
void Replace(char* at, std::size_t count, const char* with) {
  const std::size_t length = std::strlen(with);
  std::memmove(at + length, at + count, std::strlen(at + count) + 1);
  std::memcpy(at, with, length);
}
}  // namespace

void GetPortPoint(const char* ppid, int maxpidlen, char* ptype, int* portno, int* pntno,
                  float* ft) {
  *ptype = 0;
  *pntno = 0;
  *ft = 1;
  const std::string text(ppid, strnlen(ppid, 1023));
  // The kind and the factor's mark count only below this limit. A failed search gives npos, which
  // is never below it, so one comparison covers both cases.
  const std::size_t limit = std::min(text.size(), static_cast<std::size_t>(std::max(maxpidlen, 0)));
  *portno = Decimal(text.c_str());
  const std::size_t kind = text.find_first_not_of(" 0123456789");
  if (kind < limit) {
    *ptype = text[kind];
    *pntno = Decimal(text.c_str() + kind + 1);
  }
  // Starts at 1, so a mark in first place introduces no factor.
  const std::size_t mark = text.find_first_of(",<=>", 1);
  if (mark < limit) *ft = std::strtof(text.c_str() + mark + 1, nullptr);
  // strtof also gives 0 for text that is no number, so that too ends as factor 1.
  if (*ft == 0) *ft = 1;
}

int GetProvPointAndPortPoint(const char* ppid, int maxpidlen, int* provpntno, char* ptype,
                             int* portno, int* pntno, float* ft) {
  // Searching from the first dot on keeps a "prov" or '_' within the name itself from being taken
  // for the address.
  const char* dot = std::strchr(ppid, '.');
  const char* prov = dot != nullptr ? std::strstr(dot, "prov") : nullptr;
  if (prov == nullptr) return 1;
  *provpntno = Decimal(prov + 4);
  const char* line = std::strchr(dot, '_');
  if (line == nullptr) return 1;
  GetPortPoint(line + 1, maxpidlen, ptype, portno, pntno, ft);
  return 0;
}

int GetHttpGetRequestStringValue(const char* cpsbstring, const char* keyfield, char* keyvalue,
                                 int maxlen) {
  const char* assignment = FindAssignment(cpsbstring, keyfield);
  const char* end = assignment != nullptr ? ValueEnd(assignment + 1) : nullptr;
  if (end == nullptr || maxlen < 1) return -1;
  // A value that is too long is cut to maxlen - 1 characters and still counts as found.
  const std::size_t length = std::min(static_cast<std::size_t>(end - assignment - 1),
                                      static_cast<std::size_t>(maxlen) - 1);
  std::memcpy(keyvalue, assignment + 1, length);
  keyvalue[length] = 0;
  return 0;
}

int GetHttpGetRequestIntValue(const char* cpsbstring, const char* keyfield) {
  const char* assignment = FindAssignment(cpsbstring, keyfield);
  // A missing key gives -1, which a caller can't tell from a value of -1.
  if (assignment == nullptr) return -1;
  const char* end = ValueEnd(assignment + 1);
  const std::string value =
      end != nullptr ? std::string(assignment + 1, end) : std::string(assignment + 1);
  return Decimal(value.c_str());
}

int bstoi(const char* ps, int size) {
  DWORD value = 0;
  // The weight doubles from left to right: "1101" adds 1, 2 and 8. The remainder keeps the shift
  // within 32 bits, so a 33rd digit has the weight 1 again.
  for (int k = 0; k < size; ++k) value += static_cast<DWORD>(ps[k] - '0') << (k % 32);
  return static_cast<int>(value);
}

int getnewlogicname(char* logicname, int samedeviceidx) {
  int result = 1;
  char* separator = Separate(logicname, result);
  if (separator == nullptr) return result;
  char copy[7] = "";
  // Index 0 leaves the text empty and the separator just vanishes; index 1 is the second device
  // and gives "C2". snprintf never writes more than six characters and the terminator.
  if (samedeviceidx != 0) std::snprintf(copy, sizeof copy, "C%d", samedeviceidx + 1);
  Replace(separator, 1, copy);
  return result;
}

int getnewfixlogicname(char* fixlogicname) {
  int result = 1;
  const char* separator = Separate(fixlogicname, result);
  if (separator == nullptr) return result;
  std::memmove(fixlogicname, separator + 1, std::strlen(separator + 1) + 1);
  // Whatever stands behind the last remaining '$' goes too: "LD0/LLN0$SG1" ends as "LD0/LLN0".
  if (char* last = std::strrchr(fixlogicname, '$')) *last = 0;
  return result;
}
