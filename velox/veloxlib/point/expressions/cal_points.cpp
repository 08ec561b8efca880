/*
 * Answers what expressions ask about points. A reference such as '2A5' is split into port, letter
 * and point, turned into 0-based numbers and checked against the collecting port; only then is a
 * table indexed. The checks return RTDB codes, which the expression functions reduce to true or
 * false, and false ends the whole evaluation. A point that exists but isn't valid is no failure:
 * its value goes on with a mark. PNTCHG also notes in env.told the points whose change it has
 * told.
 */
#include "point/expressions/cal_points.h"

#include <algorithm>
#include <charconv>

#include "base/log.h"
#include "point/expressions/cal_functions.h"
#include "point/pointimage_writes.h"
#include "point/tables.h"

namespace {
constexpr int kAnalog = 0, kDigital = 1, kCounter = 3, kOutput = 4;
constexpr std::size_t kLongestReference = 15;
// Consulted only for kinds 2 and 4; the others take their count from the port.
constexpr int kMostPoints[] = {2048, 4096, 1024, 1024, 2048};  // by kind

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// 0-based; an empty text is no number and gives -1.
int NumberFrom(std::string_view digits) {
  long long value = 0;  // at most 14 digits
  std::from_chars(digits.data(), digits.data() + digits.size(), value);
  // Text counts from 1: 12 becomes 11, and 0 becomes -1, which the later range checks refuse. The
  // cap keeps 14 digits from overflowing an int.
  return static_cast<int>(std::min(value, 1LL << 30)) - 1;
}

// The protocol block of a collecting port; the points of a pair are its main port's.
const SIO_PARAM_VELOX_DEF* Collecting(const proc_stndef_t* handle, int port) {
  // The range check must come before the array is indexed. The type asked is that of the port
  // named, the block returned that of its owner.
  if (port < 0 || port >= kMaxPorts) return nullptr;
  const SIO_PARAM_VELOX_DEF* velox = handle->calAllPortParam[port].m_psVelox;
  if (velox == nullptr || velox->PortType != PORT_COLLECTING) return nullptr;
  const int owner = MasterOf(port);
  return owner < 0 ? nullptr : handle->calAllPortParam[owner].m_psVelox;
}

// Filled only on RTDB_OK, so its fields may be read only after Resolve has given true.
struct REFERENCE {
  int port, point, kind;
};

bool Resolve(CCalEnv& env, const e4parm_t& arg, REFERENCE& to) {
  return rtdb_check_pid_2(env.prtdb_handle, TextOf(arg), &to.port, &to.point, &to.kind) == RTDB_OK;
}
}  // namespace

int pnttype_2_serial(char letter) {
  // Clearing this bit turns a small letter into its capital.
  switch (letter & ~0x20) {
    case 'A':
      return kAnalog;
    case 'D':
      return kDigital;
    case 'N':
      return 2;
    case 'P':
    case 'Y':
      return kCounter;
    case 'O':
    case 'X':
      return kOutput;
    default:
      return -1;
  }
}

int rtdb_extract_pid_str(std::string_view text, int* port, int* point, char* letter) {
  if (text.data() == nullptr || !port || !point || !letter) return RTDB_MISSING_ARGUMENT;
  if (text.size() > kLongestReference) return RTDB_TOO_LONG;
  const auto at =
      static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin());
  // At least one digit must follow the letter, but none need precede it: A5 passes with port -1,
  // and rtdb_check_pid then refuses the port.
  if (at + 1 >= text.size() || !std::all_of(text.begin() + at + 1, text.end(), IsDigit))
    return RTDB_MALFORMED;
  const char upper = static_cast<char>(text[at] & ~0x20);
  if (upper < 'A' || upper > 'Z') return RTDB_MALFORMED;
  *port = NumberFrom(text.substr(0, at));
  *point = NumberFrom(text.substr(at + 1));
  *letter = upper;
  return RTDB_OK;
}

int rtdb_check_pid(const proc_stndef_t* handle, int port, int point, int kind) {
  if (handle == nullptr || handle->calAllPortParam == nullptr) return RTDB_TOO_LONG;
  const SIO_PARAM_VELOX_DEF* velox = Collecting(handle, port);
  if (velox == nullptr) return RTDB_BAD_PORT;
  if (kind > kOutput) return RTDB_BAD_KIND;
  // The point hasn't been checked in this case, so RTDB_OK alone doesn't allow indexing a table;
  // the kind must be known too.
  if (kind < 0) return RTDB_OK;  // an unknown letter has no points, and no value either
  const bool hasTable = kind == kAnalog    ? velox->AiPtr != nullptr
                        : kind == kDigital ? velox->DiPtr != nullptr
                        : kind == kCounter ? velox->PiPtr != nullptr
                                           : true;
  if (!hasTable) return RTDB_BAD_PORT;
  const int count = kind == kAnalog    ? velox->AiNum
                    : kind == kDigital ? velox->DiNum
                    : kind == kCounter ? velox->PiNum
                                       : kMostPoints[kind];
  return point >= 0 && point < count ? RTDB_OK : RTDB_BAD_POINT;
}

int rtdb_check_pid_2(const proc_stndef_t* handle, std::string_view text, int* port, int* point,
                     int* kind) {
  // Works on locals, so the caller's numbers change only on success; any of the three pointers may
  // be null.
  int atPort = 0;
  int atPoint = 0;
  char letter = 0;
  int code = rtdb_extract_pid_str(text, &atPort, &atPoint, &letter);
  if (code != RTDB_OK) return code;
  const int atKind = pnttype_2_serial(letter);
  code = rtdb_check_pid(handle, atPort, atPoint, atKind);
  if (code != RTDB_OK) return code;
  if (port) *port = atPort;
  if (point) *point = atPoint;
  if (kind) *kind = atKind;
  return RTDB_OK;
}

int rtdb_attr_read(const proc_stndef_t* handle, int port, int point, int kind, float* value,
                   bool* valid) {
  const int code = rtdb_check_pid(handle, port, point, kind);
  if (code != RTDB_OK) return code;
  // Can't be null here: rtdb_check_pid has just found the same block.
  const SIO_PARAM_VELOX_DEF& velox = *Collecting(handle, port);
  const auto give = [&](float read, BYTE state) {
    *value = read;
    if (valid != nullptr) *valid = state != 0;
    return RTDB_OK;
  };
  switch (kind) {
    case kAnalog:
      return give(AiTable(velox)[point].EuValue, AiTable(velox)[point].AiState);
    case kDigital:
      return give(DiTable(velox)[point].Status, DiTable(velox)[point].DiState);
    case kCounter:
      return give(PiTable(velox)[point].EuValue, PiTable(velox)[point].PiState);
    default:
      // Kinds 2 and 4 and unknown letters end here, with *value and *valid untouched.
      return RTDB_NO_VALUE;
  }
}

// Copies one field by its offset and size. On entry *length is the room in dest, on success the
// size of the field; with a null dest only the size is told. When the room is too small, *length
// stays as it was.
int read_attr(const void* src, const attrattr_t* table, int attr_no, void* dest, int* length) {
  const attrattr_t& attr = table[attr_no];
  if (length == nullptr) return RTDB_MISSING_ARGUMENT;
  if (dest != nullptr) {
    if (*length < attr.size) return RTDB_NO_ROOM;
    std::memcpy(dest, static_cast<const BYTE*>(src) + attr.offset,
                static_cast<std::size_t>(attr.size));
  }
  *length = attr.size;
  return RTDB_OK;
}

bool e4getval(CCalEnv& env, e4parm_t* args) {
  REFERENCE at;
  float value = 0;
  bool valid = true;
  // The reference is read fully before YieldNumber writes over its text.
  if (!Resolve(env, args[0], at) ||
      rtdb_attr_read(env.prtdb_handle, at.port, at.point, at.kind, &value, &valid) != RTDB_OK)
    return false;
  args[0].invalid = !valid;
  // The float is widened, not rounded: a point holding 0.1 gives about 0.1000000015, so comparing
  // it with = 0.1 fails.
  return YieldNumber(args, value);
}

// The change mark is shared, so it ends with the pass: each expression that asks finds it.
bool e4chgval(CCalEnv& env, e4parm_t* args) {
  REFERENCE at;
  if (!Resolve(env, args[0], at)) return false;
  if (at.kind != kDigital && at.kind != kOutput) return e4getval(env, args);
  // An output is looked up in the digital table, too. Resolve has checked its number only against
  // the fixed 2048, so it must be checked again against DiNum before indexing.
  if (rtdb_check_pid(env.prtdb_handle, at.port, at.point, kDigital) != RTDB_OK) return false;
  DI_DEF& point = DiTable(*Collecting(env.prtdb_handle, at.port))[at.point];
  args[0].invalid = point.DiState == 0;
  // Three answers: -1 without a change, otherwise 1 or 0. IIF(PNTCHG('1D1') = 1 : 5 : 1000) thus
  // gives 1000 both for no change and for a change to 0.
  if (point.Alter < kChanged) return YieldNumber(args, -1);
  // Alter stays as it is here; a point asked about twice is in the set once.
  env.told.insert(&point);
  ConsolePrint("pntchg Alter equal 1 : stn_no %d pnt_no %d status:%d\n", at.port, at.point,
               point.Status);
  return YieldNumber(args, point.Status == 1 || point.Alter == kWasOn);
}

bool e4setdiclose(CCalEnv& env, e4parm_t* args) {
  REFERENCE at;
  return Resolve(env, args[0], at) && YieldNumber(args, 1);
}

bool e4setval(CCalEnv& env, e4parm_t* args) {
  REFERENCE at;
  // Rounded to float, the precision in which PNTVAL reads a point.
  return Resolve(env, args[0], at) && YieldNumber(args, static_cast<float>(NumberOf(args[1])));
}
