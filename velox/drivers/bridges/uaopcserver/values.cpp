// Reads and writes of the variables, which go straight to the collecting points. Settings are
// those of the first group.
#include <cctype>
#include <cfloat>
#include <cmath>
#include <cstdlib>

#include "base/lock.h"
#include "base/text/textparse.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/bridges/uaopcserver/port.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace uaopcserver {
namespace {

using ua::Variant;

constexpr int kLongestId = 62;

// All from 0.
struct Address {
  bool served = false;  // it names the server's port
  int server = -1, port = 0, point = 0;
  std::optional<PNT_KIND> kind;
};

// Takes an id apart. For "005_002a0012" the line is at 3, atoi stops there and gives 5, so server
// is 4; the rest gives 'a', 2 and 12, so port is 1, point is 11 and kind is PNT_AI. Without an
// underscore the whole text is the point's name and server stays -1.
Address AddressOf(const ua::NodeId& node) {
  constexpr std::pair<char, PNT_KIND> kLetters[] = {
      {'a', PNT_AI}, {'d', PNT_DI}, {'p', PNT_PI}, {'s', PNT_SAM}, {'f', PNT_FIX}};
  const std::size_t line = node.text.find('_');
  Address address{line != std::string::npos};
  if (address.served) address.server = std::atoi(node.text.c_str()) - 1;
  char letter = 0;
  float factor = 0;
  GetPortPoint(node.text.c_str() + (address.served ? line + 1 : 0), kLongestId, &letter,
               &address.port, &address.point, &factor);
  --address.port;
  --address.point;
  // Either case of a letter will do. An unknown letter leaves kind empty, and callers must test it
  // before they use port and point.
  for (const auto& [known, kind] : kLetters)
    if (std::tolower(letter) == known) address.kind = kind;
  return address;
}

template <class Record>
std::optional<Variant> ReadMeasured(int port, int point, PNT_KIND kind) {
  // One record for each thread and type, so that servers on different threads don't write into
  // each other's.
  static thread_local Record record;
  if (GetPntMsg(port, point, &record, kind, PNT_SECOND_VALUE) == 0) return std::nullopt;
  return Variant::Float(record.EuValue);
}

ua::Status Done(bool stored) { return stored ? ua::kGood : ua::kBadNotWritable; }

ua::Status ToFloat(const Variant& value, float& result) {
  // Integers are refused here, even those a float could hold.
  if (!value.is(ua::Type::kFloat) && !value.is(ua::Type::kDouble)) return ua::kBadTypeMismatch;
  const double number = value.number().value_or(NAN);
  // Written as a negation because every comparison with NaN is false: a missing number, NaN, an
  // infinity and a double such as 1e39, which no float can hold, all end here and not in the cast.
  if (!(std::abs(number) <= FLT_MAX)) return ua::kBadOutOfRange;
  result = static_cast<float>(number);
  return ua::kGood;
}

// Builds a new record with these three fields set and the rest zero, and stores it with
// PNT_STATUS, where a setting is stored with PNT_SECOND_VALUE.
ua::Status WriteDigital(const Address& address, const Variant& value) {
  const std::optional<bool> on = value.boolean();
  if (!on) return ua::kBadTypeMismatch;
  const DAY_TIME now = LocalNow();
  DI_DEF record{};
  record.DiState = 1;
  record.Status = *on;
  record.DataValueTime = now;
  return Done(SetPntMsg(address.port, address.point, &record, PNT_DI, PNT_STATUS) != 0);
}

// A setting stays the number or the status that it is.
ua::Status WriteSetting(const Address& address, const Variant& value) {
  // The stored record is read first because its type decides what a client may write, and because
  // its other fields have to go back unchanged.
  FIX_DEF record{};
  if (GetPntMsg(address.port, address.point, &record, PNT_FIX, PNT_SECOND_VALUE) == 0)
    return ua::kBadInternalError;
  if (IsStatusSetting(record.fixdatatype)) {
    const std::optional<bool> on = value.boolean();
    if (!on) return ua::kBadTypeMismatch;
    record.fixdatavalue.bStatus = *on;
  } else {
    float number = 0;
    if (const ua::Status status = ToFloat(value, number); status != ua::kGood) return status;
    record.fixdatavalue.fValue = number;
  }
  return Done(SetPntMsg(address.port, address.point, &record, PNT_FIX, PNT_SECOND_VALUE) != 0);
}

}  // namespace

// Empty when the point has no value to give. Measured kinds come as floats, digitals as booleans,
// and a setting as whichever its type says; any kind not named before the end is read as a
// setting.
std::optional<Variant> ReadPoint(int port, int point, PNT_KIND kind) {
  if (kind == PNT_AI) return ReadMeasured<AI_DEF>(port, point, kind);
  if (kind == PNT_PI) return ReadMeasured<PI_DEF>(port, point, kind);
  if (kind == PNT_SAM) return ReadMeasured<SAM_DEF>(port, point, kind);
  if (kind == PNT_DI) {
    // Tested first, since IsOn tells on from off but not a point without a state.
    if (kit::StateOf(port, point) < 0) return std::nullopt;
    return Variant::Boolean(kit::IsOn(port, point));
  }
  FIX_DEF setting{};
  if (GetPntMsg(port, point, &setting, PNT_FIX, PNT_SECOND_VALUE) == 0) return std::nullopt;
  return IsStatusSetting(setting.fixdatatype) ? Variant::Boolean(setting.fixdatavalue.bStatus != 0)
                                              : Variant::Float(setting.fixdatavalue.fValue);
}

ua::Status readCurrentDataValue(const ua::NodeId& node, ua::DataValue& value) {
  const Address address = AddressOf(node);
  // Held from the value to its validity, so that no writer under the same lock can come between
  // the two.
  const VeloxLock lock;
  // Any read counts as traffic on the serving port, even one whose point turns out not to exist.
  if (IsPort(address.server)) {
    SioParam[address.server].Status = 1;
    SioParam[address.server].dLineCommTime = TimeEx2();
  }
  // An id that names no kind of point, or a point without a value, still gives a good status and
  // leaves `value` as it came in.
  if (!address.kind) return ua::kGood;
  const auto read = ReadPoint(address.port, address.point, *address.kind);
  if (!read) return ua::kGood;
  value.value = *read;
  // A setting has no validity of its own.
  if (*address.kind != PNT_FIX && !kit::IsValid(address.port, *address.kind, address.point))
    value.status = ua::kUncertainLastUsableValue;
  return ua::kGood;
}

ua::Status writeCurrentDataValue(const ua::NodeId& node, const ua::DataValue& value) {
  const Address address = AddressOf(node);
  // Stricter than reading: an id without the server's port in front can be read but not written.
  if (!address.served || !address.kind) return ua::kBadInternalError;
  const PNT_KIND kind = *address.kind;
  // WriteSetting reads a record, changes it and writes it back; the lock makes that one step.
  const VeloxLock lock;
  if (kind == PNT_DI) return WriteDigital(address, value.value);
  if (kind == PNT_FIX) return WriteSetting(address, value.value);
  float number = 0;
  const ua::Status status = ToFloat(value.value, number);
  return status != ua::kGood ? status
                             : Done(kit::WriteValue(address.port, kind, address.point, number));
}

}  // namespace uaopcserver
